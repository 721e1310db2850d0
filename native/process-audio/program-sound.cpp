#include "program-sound.h"

#include <algorithm>

#include "application.h"
#include "node/background.h"
#include "sound-server.h"

namespace lyr {
namespace {

/** Among the taps, which are otherwise known by the streams they record. */
constexpr uint32_t kOutput = PA_INVALID_INDEX;

}  // namespace

ProgramSound::ProgramSound(const std::set<int>& processes, bool early, bool suppressed) : processes_(processes) {
  SoundServer& server = SoundServer::shared();
  SoundServer::Hold hold;
  const bool there = server.ready();
  const auto plays = [&](const auto& entry) { return isOurs(entry.second.process); };
  if (!there || (!early && std::ranges::none_of(server.playbacks(), plays)))
    throw CodedError("AUDIO_PROCESS_NOT_READY", "Приложение ещё не создало звуковой выход.");
  if (suppressed) suppress();
  server.follow(this, [this] { follow(); });
  follow();
}

ProgramSound::~ProgramSound() {
  SoundServer::Hold hold;
  SoundServer::shared().forget(this);
  taps_.clear();
  release();
  // The process may end next, and its output must not stay.
  SoundServer::shared().settle();
}

void ProgramSound::check() {
  if (lost_) throw CodedError("SOUND_SERVER_LOST", "Звуковой сервер перезапущен.");
}

void ProgramSound::setProcesses(const std::set<int>& processes) {
  SoundServer::Hold hold;
  processes_ = processes;
  follow();
}

void ProgramSound::setSuppressed(bool suppressed) {
  SoundServer::Hold hold;
  if (suppressed == (output_ != PA_INVALID_INDEX)) return;
  taps_.clear();
  suppressed ? suppress() : release();
  follow();
}

void ProgramSound::suppress() {
  SoundServer& server = SoundServer::shared();
  name_ = newOutputName();
  output_ = server.makeOutput(name_, "ЛИР: звук приложения");
  if (output_ == PA_INVALID_INDEX) throw CodedError("SOUND_OUTPUT_FAILED", "Звуковой сервер не дал отдельного выхода.");
  taps_.addOutput(kOutput, server.context(), name_);
}

/** The programs go on where they played before. */
void ProgramSound::release() {
  SoundServer& server = SoundServer::shared();
  if (output_ == PA_INVALID_INDEX) return;
  for (const auto& [playback, what] : server.playbacks())
    if (what.output == output_) server.move(playback, homes_.contains(playback) ? homes_[playback] : PA_INVALID_INDEX);
  server.removeOutput(name_);
  output_ = PA_INVALID_INDEX;
  homes_.clear();
}

bool ProgramSound::isOurs(int process) const {
  if (processes_.contains(process)) return true;
  return std::ranges::any_of(ancestorsOf(process), [this](int ancestor) { return processes_.contains(ancestor); });
}

/** Takes new streams, and lets go of those that have ended or are no longer wanted. */
void ProgramSound::follow() {
  SoundServer& server = SoundServer::shared();
  if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(server.context()))) {
    lost_ = true;
    // By that number the next server knows another output.
    output_ = PA_INVALID_INDEX;
    return;
  }
  for (const auto& [playback, what] : server.playbacks()) {
    const bool ours = isOurs(what.process);
    const auto output = server.outputs().find(what.output);
    // It must stay silent also when this process ends.
    const bool stays = output != server.outputs().end() && isSilentElsewhere(output->second);
    if (output_ == PA_INVALID_INDEX || stays) {
      if (ours && !taps_.has(playback)) taps_.addPlayback(playback, server.context());
      if (!ours) taps_.remove(playback);
    } else if (ours && what.output != output_) {
      homes_.try_emplace(playback, what.output);
      server.move(playback, output_);
    } else if (!ours && what.output == output_) {
      server.move(playback, homes_.contains(playback) ? homes_[playback] : PA_INVALID_INDEX);
      homes_.erase(playback);
    }
  }
  std::erase_if(homes_, [&](const auto& home) { return !server.playbacks().contains(home.first); });
}

}  // namespace lyr
