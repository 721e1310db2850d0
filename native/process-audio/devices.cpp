#include "devices.h"

#include <algorithm>

#include "begin.h"
#include "node/coded-error.h"

namespace lyr {

std::vector<Device> listDevices() {
  const auto question = std::make_shared<Question<std::vector<Device>>>();
  const auto take = [](pa_context*, const pa_sink_info* info, int end, void* given) {
    auto* kept = static_cast<std::shared_ptr<Question<std::vector<Device>>>*>(given);
    if (info) (*kept)->answer.push_back({info->name, info->description ? info->description : "", info->channel_map});
    if (!end) return;
    (*kept)->there = true;
    delete kept;
    SoundServer::shared().signal();
  };
  begin(pa_context_get_sink_info_list(SoundServer::shared().context(), take, new std::shared_ptr(question)));
  return waitFor(question) ? question->answer : std::vector<Device>();
}

Device findDevice(const std::string& title, uint32_t twin) {
  const std::vector<Device> devices = listDevices();
  const auto found = std::ranges::find_if(devices, [&](const Device& one) {
    return title.empty() ? one.name == SoundServer::shared().usualOutput() : one.title == title && twin-- == 0;
  });
  if (found == devices.end()) throw CodedError("SOUND_OUTPUT_MISSING", "Звуковое устройство отключено.");
  return *found;
}

}  // namespace lyr
