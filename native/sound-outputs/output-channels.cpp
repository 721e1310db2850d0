#include "output-channels.h"

#include <algorithm>
#include <map>

#include "node/coded-error.h"
#include "process-audio/sound-server.h"

namespace lyr {
namespace {

/** On which device each plays. Under a hold. Never ended: the server's thread may be at work while the process exits. */
auto& opened = *new std::map<std::string, std::string>();

/** The server would let it play on another device, where nobody wants to hear it. */
void endWithDevices() {
  SoundServer& server = SoundServer::shared();
  if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(server.context()))) opened.clear();
  if (!server.known()) return;
  std::erase_if(opened, [&](const auto& one) {
    const auto& [name, device] = one;
    if (std::ranges::any_of(server.outputs(), [&](const auto& output) { return output.second.name == device; })) return false;
    server.removeOutput(name);
    return true;
  });
}

}  // namespace

ChannelOutput openChannels(const std::string& device, uint32_t twin, const std::vector<uint32_t>& channels) {
  SoundServer& server = SoundServer::shared();
  SoundServer::Hold hold;
  if (!server.ready()) throw CodedError("SOUND_SERVER_MISSING", "Звуковой сервер не отвечает.");
  const Output found = server.findOutput(device, twin);
  if (channels.empty() || std::ranges::any_of(channels, [&](uint32_t one) { return one < 1 || one > found.map.channels; }))
    throw CodedError("SOUND_OUTPUT_CHANNELS", "На выбранном устройстве недостаточно выходных каналов.");
  if (found.map.channels <= 2) return {};

  std::string places;
  for (const uint32_t channel : channels)
    places += (places.empty() ? "" : ",") + std::string(pa_channel_position_to_string(found.map.map[channel - 1]));
  const std::string name = newOutputName();
  const std::string title = "ЛИР: " + name;
  const std::string own = channels.size() == 1 ? "channels=1 channel_map=mono" : "channels=2 channel_map=front-left,front-right";
  const std::string arguments = "sink_name=" + name + " master=" + found.name + ' ' + own + " master_channel_map=" + places +
                                " remix=no sink_properties='device.description=\"" + title + "\"'";
  if (server.loadOutput(name, "module-remap-sink", arguments, 5) == PA_INVALID_INDEX)
    throw CodedError("SOUND_OUTPUT_FAILED", "Звуковой сервер не дал отдельного выхода.");
  opened[name] = found.name;
  server.follow(&opened, endWithDevices);
  return {name, title};
}

UsualOutput usualOutput() {
  SoundServer& server = SoundServer::shared();
  SoundServer::Hold hold;
  if (!server.ready()) return {};
  std::map<std::string, uint32_t> twins;
  for (const auto& [index, output] : server.outputs()) {
    uint32_t& twin = twins[output.title];
    if (output.name == server.usualOutput()) return {output.title, twin};
    ++twin;
  }
  return {};
}

void closeChannels(const std::string& name) {
  SoundServer::Hold hold;
  if (opened.erase(name)) SoundServer::shared().removeOutput(name);
}

}  // namespace lyr
