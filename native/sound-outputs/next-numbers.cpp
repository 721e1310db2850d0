#include "next-numbers.h"

#include <algorithm>
#include <mutex>

#include "process-audio/begin.h"
#include "process-audio/sound-server.h"

namespace lyr {
namespace {

/** An answer may come when nobody waits for it any more. */
NextNumbers told;

}  // namespace

NextNumbers nextNumbers() {
  static std::mutex turn;
  const std::lock_guard mine(turn);
  SoundServer& server = SoundServer::shared();
  SoundServer::Hold hold;
  told = {};
  const auto takePlayback = [](pa_context*, const pa_sink_input_info* info, int, void*) {
    if (info) told.playback = std::max(told.playback, info->index + 1);
  };
  begin(pa_context_get_sink_input_info_list(server.context(), takePlayback, nullptr));
  const auto takeRecording = [](pa_context*, const pa_source_output_info* info, int, void*) {
    if (info) told.recording = std::max(told.recording, info->index + 1);
  };
  begin(pa_context_get_source_output_info_list(server.context(), takeRecording, nullptr));
  server.settle();
  return told;
}

}  // namespace lyr
