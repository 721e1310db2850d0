#include "program-sound.h"

#include <algorithm>
#include <utility>

#include "application.h"
#include "node/coded-error.h"
#include "sound-server.h"

namespace lyr {
namespace {

/** Among the taps, which are otherwise known by the streams they record. */
constexpr uint32_t kOutput = PA_INVALID_INDEX;

/** All who keep programs silent now. One program may be wanted by several. Under a hold. */
std::set<ProgramSound*>& suppressors() {
  static auto* all = new std::set<ProgramSound*>();
  return *all;
}

}  // namespace

bool Programs::contain(int process) const {
  const auto isNamed = [this](int one) { return processes.contains(one); };
  return (isNamed(process) || std::ranges::any_of(ancestorsOf(process), isNamed)) != others;
}

ProgramSound::ProgramSound(Programs programs, bool early, bool suppressed) : programs_(std::move(programs)) {
  SoundServer& server = SoundServer::shared();
  SoundServer::Hold hold;
  const bool there = server.ready();
  const auto plays = [this](const auto& entry) { return programs_.contain(entry.second.process); };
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
  programs_.processes = processes;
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
  std::string home;
  for (const auto& [playback, what] : server.playbacks())
    if (home.empty() && programs_.contain(what.process)) home = server.homeOf(playback);
  name_ = newOutputName();
  output_ = server.makeOutput(name_, "ЛИР: звук приложения", home);
  if (output_ == PA_INVALID_INDEX) throw CodedError("SOUND_OUTPUT_FAILED", "Звуковой сервер не дал отдельного выхода.");
  suppressors().insert(this);
  taps_.addOutput(kOutput, server.context(), name_);
}

void ProgramSound::release() {
  SoundServer& server = SoundServer::shared();
  suppressors().erase(this);
  const uint32_t output = std::exchange(output_, PA_INVALID_INDEX);
  if (output == PA_INVALID_INDEX) return;
  for (const auto& [playback, what] : server.playbacks())
    if (what.output == output) letGo(playback, what.process);
  server.removeOutput(name_);
}

/** It goes on where it played before, unless somebody else wants it silent: then it must not be heard in between. */
void ProgramSound::letGo(uint32_t playback, int process) {
  SoundServer& server = SoundServer::shared();
  const auto heir = std::ranges::find_if(suppressors(), [&](const ProgramSound* other) {
    return other != this && other->programs_.contain(process);
  });
  if (heir == suppressors().end()) server.bringHome(playback);
  else server.sendAway(playback, (*heir)->output_);
}

/** Takes new streams, and lets go of those that have ended or are no longer wanted. */
void ProgramSound::follow() {
  SoundServer& server = SoundServer::shared();
  if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(server.context()))) {
    lost_ = true;
    // By that number the next server knows another output.
    output_ = PA_INVALID_INDEX;
    suppressors().erase(this);
    return;
  }
  for (const auto& [playback, what] : server.playbacks()) {
    const bool ours = programs_.contain(what.process);
    const bool isHere = what.output == output_;
    // Whoever keeps it silent goes on doing so, also when this process ends.
    const bool stays = output_ == PA_INVALID_INDEX || isSilent(server.placeOf(what));
    if (ours && !isHere && stays) {
      if (!taps_.has(playback)) taps_.addPlayback(playback, server.context());
      continue;
    }
    taps_.remove(playback);
    if (ours && !isHere) server.sendAway(playback, output_);
    // On PipeWire a program that begins plays nowhere for a moment. Without a silent output that must not pass for being here.
    if (!ours && isHere && output_ != PA_INVALID_INDEX) letGo(playback, what.process);
  }
}

}  // namespace lyr
