#include "output-channels.h"

#include <algorithm>
#include <map>
#include <memory>

#include "node/coded-error.h"
#include "process-audio/begin.h"
#include "process-audio/devices.h"
#include "process-audio/sound-server.h"

namespace lyr {
namespace {

struct Open {
  uint32_t module;
  /** The device it plays on. */
  std::string device;
};

/** By their names. Under a hold, as everything here. Never ended: the server's thread may be at work while the process exits. */
auto& opened = *new std::map<std::string, Open>();

uint32_t load(const std::string& arguments) {
  const auto question = std::make_shared<Question<uint32_t>>();
  const auto take = [](pa_context* context, uint32_t module, void* given) {
    auto* kept = static_cast<std::shared_ptr<Question<uint32_t>>*>(given);
    if ((*kept)->givenUp && module != PA_INVALID_INDEX) begin(pa_context_unload_module(context, module, nullptr, nullptr));
    (*kept)->answer = module;
    (*kept)->there = true;
    delete kept;
    SoundServer::shared().signal();
  };
  SoundServer& server = SoundServer::shared();
  begin(pa_context_load_module(server.context(), "module-remap-sink", arguments.c_str(), take, new std::shared_ptr(question)));
  return waitFor(question) ? question->answer : PA_INVALID_INDEX;
}

/** The server would let it play on another device, where nobody wants to hear it. */
void endWithDevices() {
  SoundServer& server = SoundServer::shared();
  if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(server.context()))) opened.clear();
  if (!server.known()) return;
  std::erase_if(opened, [&](const auto& one) {
    const auto& [module, device] = one.second;
    if (std::ranges::any_of(server.outputs(), [&](const auto& output) { return output.second == device; })) return false;
    begin(pa_context_unload_module(server.context(), module, nullptr, nullptr));
    return true;
  });
}

}  // namespace

ChannelOutput openChannels(const std::string& device, uint32_t twin, const std::vector<uint32_t>& channels) {
  SoundServer& server = SoundServer::shared();
  SoundServer::Hold hold;
  if (!server.ready()) throw CodedError("SOUND_SERVER_MISSING", "Звуковой сервер не отвечает.");
  const Device found = findDevice(device, twin);
  if (channels.empty() || std::ranges::any_of(channels, [&](uint32_t one) { return one < 1 || one > found.map.channels; }))
    throw CodedError("SOUND_OUTPUT_CHANNELS", "На выбранном устройстве недостаточно выходных каналов.");
  if (found.map.channels <= 2) return {};

  std::string places;
  for (const uint32_t channel : channels)
    places += (places.empty() ? "" : ",") + std::string(pa_channel_position_to_string(found.map.map[channel - 1]));
  const std::string name = newOutputName();
  const std::string title = "ЛИР: " + name;
  const std::string own = channels.size() == 1 ? "channels=1 channel_map=mono" : "channels=2 channel_map=front-left,front-right";
  const uint32_t module = load("sink_name=" + name + " master=" + found.name + ' ' + own + " master_channel_map=" + places +
                               " remix=no sink_properties='device.description=\"" + title + "\"'");
  if (module == PA_INVALID_INDEX) throw CodedError("SOUND_OUTPUT_FAILED", "Звуковой сервер не дал отдельного выхода.");
  opened[name] = {module, found.name};
  server.follow(&opened, endWithDevices);
  return {name, title};
}

std::string usualDevice() {
  SoundServer& server = SoundServer::shared();
  SoundServer::Hold hold;
  if (!server.ready()) return "";
  const std::vector<Device> devices = listDevices();
  const auto found = std::ranges::find(devices, server.usualOutput(), &Device::name);
  return found == devices.end() ? "" : found->title;
}

void closeChannels(const std::string& name) {
  SoundServer::Hold hold;
  const auto found = opened.find(name);
  if (found == opened.end()) return;
  begin(pa_context_unload_module(SoundServer::shared().context(), found->second.module, nullptr, nullptr));
  opened.erase(found);
}

}  // namespace lyr
