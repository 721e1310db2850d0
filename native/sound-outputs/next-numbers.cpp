#include "next-numbers.h"

#include <algorithm>
#include <mutex>

#include "process-audio/begin.h"
#include "process-audio/sound-server.h"

namespace lyr {
namespace {

/** An answer may come when nobody waits for it any more. */
NextNumbers counted, told;

}  // namespace

NextNumbers nextNumbers() {
  static std::mutex turn;
  const std::lock_guard mine(turn);
  SoundServer& server = SoundServer::shared();
  SoundServer::Hold hold;
  counted = {0, 0};
  told = {};
  const auto takePlayback = [](pa_context*, const pa_sink_input_info* info, int end, void*) {
    if (info) counted.playback = std::max(counted.playback, info->index + 1);
    if (end > 0) told.playback = counted.playback;
  };
  begin(pa_context_get_sink_input_info_list(server.context(), takePlayback, nullptr));
  const auto takeRecording = [](pa_context*, const pa_source_output_info* info, int end, void*) {
    if (info) counted.recording = std::max(counted.recording, info->index + 1);
    if (end > 0) told.recording = counted.recording;
  };
  begin(pa_context_get_source_output_info_list(server.context(), takeRecording, nullptr));
  server.settle();
  return told;
}

}  // namespace lyr
