#include "input-keeper.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "leave-no-trace.h"
#include "process-audio/application.h"
#include "process-audio/begin.h"

namespace lyr {
namespace {

bool isOurs(const pa_source_output_info& info) {
  const char* process = pa_proplist_gets(info.proplist, PA_PROP_APPLICATION_PROCESS_ID);
  return process && std::ranges::count(ancestorsOf(std::atoi(process)), getpid()) > 0;
}

}  // namespace

InputKeeper::InputKeeper(Listener listener) : listener_(std::move(listener)) {
  SoundServer::Hold hold;
  SoundServer::shared().followInputs([this](bool isNewServer) {
    if (isNewServer) {
      looking_ = lookAgain_ = false;
      recordings_.clear();
      byName_.clear();
      leaveNoTrace(context());
    }
    look();
  });
}

/** Asks for everything anew: devices first, so that a recording is never seen on one that is not known yet. */
void InputKeeper::look() {
  if (std::exchange(looking_, true)) {
    lookAgain_ = true;
    return;
  }
  toldDevices_.clear();
  told_.clear();
  const auto takeUsual = [](pa_context*, const pa_server_info* info, void* self) {
    if (info) static_cast<InputKeeper*>(self)->toldUsual_ = info->default_source_name ? info->default_source_name : "";
  };
  begin(pa_context_get_server_info(context(), takeUsual, this));
  const auto takeDevice = [](pa_context*, const pa_source_info* info, int, void* self) {
    // What an output plays can be recorded, too, but is no device.
    if (info && info->monitor_of_sink == PA_INVALID_INDEX) static_cast<InputKeeper*>(self)->toldDevices_[info->index] = info->name;
  };
  begin(pa_context_get_source_info_list(context(), takeDevice, this));
  const auto takeRecording = [](pa_context*, const pa_source_output_info* info, int end, void* given) {
    auto& self = *static_cast<InputKeeper*>(given);
    if (info && (self.recordings_.contains(info->index) || isOurs(*info)))
      self.told_[info->index] = {info->source, info->mute != 0};
    if (!end) return;
    self.looking_ = false;
    if (end > 0) self.compare();
    if (std::exchange(self.lookAgain_, false)) self.look();
  };
  begin(pa_context_get_source_output_info_list(context(), takeRecording, this));
}

void InputKeeper::compare() {
  const bool changed = std::exchange(devices_, toldDevices_) != toldDevices_;
  std::erase_if(recordings_, [&](const auto& recording) { return !told_.contains(recording.first); });
  std::erase_if(byName_, [&](uint32_t recording) { return !told_.contains(recording); });
  usual_.learn(toldUsual_);
  // One that has begun meanwhile is told next time.
  if (firstByName_ && !lookAgain_) {
    for (auto one = told_.lower_bound(*firstByName_); one != told_.end(); ++one) markByName(one->first);
    firstByName_.reset();
  }
  for (const auto& [recording, what] : told_) {
    // The monitor of an output may be all that is left to record.
    if (devices_.contains(what.device) || recordings_.contains(recording)) keep(recording, what);
  }
  if (changed) listener_(News::Changed);
}

void InputKeeper::markByName(uint32_t recording) {
  const auto found = recordings_.find(recording);
  if (!byName_.insert(recording).second || found == recordings_.end()) return;
  Recording& known = found->second;
  if (known.home == known.began) return;
  // The system has chosen another device while it was opened. Where its own has gone, it has yet to fall silent.
  known.home = known.began;
  known.away = std::ranges::any_of(devices_, [&](const auto& one) { return one.second == known.home; });
}

void InputKeeper::stay(uint32_t first) {
  firstByName_ = std::min(first, firstByName_.value_or(first));
  // While it still connects, nothing would answer.
  if (pa_context_get_state(context()) == PA_CONTEXT_READY) look();
}

void InputKeeper::keep(uint32_t recording, const Told& what) {
  const auto found = devices_.find(what.device);
  const std::string device = found == devices_.end() ? "" : found->second;
  const auto [entry, isNew] = recordings_.try_emplace(recording, Recording{device});
  Recording& known = entry->second;
  const auto mute = [&](bool muted) { begin(pa_context_set_source_output_mute(context(), recording, muted, nullptr, nullptr)); };
  // The server begins it as silent as it remembers one that was away, and may do so a moment after it has told of it.
  if (what.muted && !known.away && isRecent(known.since)) mute(false);
  if (isNew) return;
  const auto home = std::ranges::find_if(devices_, [&](const auto& one) { return one.second == known.home; });
  if (device == known.home) {
    if (!std::exchange(known.away, false)) return;
    mute(false);
    known.back = pa_rtclock_now();
  } else if (home == devices_.end()) {
    if (std::exchange(known.away, true)) return;
    mute(true);
    listener_(News::Silenced);
  } else if (known.away || (byName_.contains(recording) && (isRecent(known.back) || usual_.tookAlong(known.home, device)))) {
    begin(pa_context_move_source_output_by_index(context(), recording, home->first, nullptr, nullptr));
  } else {
    // Somebody wants it to record that one.
    known.home = device;
  }
}

}  // namespace lyr
