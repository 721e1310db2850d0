#include "sound-server.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "begin.h"
#include "node/coded-error.h"
#include "sound/process.h"

namespace lyr {
namespace {

constexpr char kPrefix[] = "lyr-sound-";
/** The output where the programs belong that play on a silent one. */
constexpr char kHome[] = "lyr.home";
constexpr pa_usec_t kPatience = 1'000'000;

/** The process of the studio that made an output; 0 when none did. */
int makerOf(const std::string& name) {
  return name.starts_with(kPrefix) ? std::atoi(name.c_str() + sizeof kPrefix - 1) : 0;
}

/** Whether a process of the studio made that output and ended without removing it. */
bool isLeftOver(const std::string& name) {
  if (!name.starts_with(kPrefix)) return false;
  char* end = nullptr;
  const int process = int(std::strtol(name.c_str() + sizeof kPrefix - 1, &end, 10));
  return *end == '-' && startOf(process) != std::strtoull(end + 1, nullptr, 10);
}

std::string wordAfter(const std::string& key, const std::string& arguments) {
  const size_t at = arguments.find(key);
  return at == std::string::npos ? "" : arguments.substr(at + key.size(), arguments.find(' ', at) - at - key.size());
}

std::string outputOf(const pa_module_info& module) {
  return module.argument ? wordAfter("sink_name=", module.argument) : "";
}

/** Servers may write the arguments down in their own way. */
bool makes(const pa_module_info& module, const MadeDevice& device) {
  if (!module.argument || device.module != module.name) return false;
  const auto nameIn = [](const std::string& arguments) {
    return wordAfter("sink_name=", arguments) + ' ' + wordAfter("source_name=", arguments);
  };
  return nameIn(module.argument) == nameIn(device.arguments);
}

struct Answer {
  SoundServer& server;
  uint32_t value = PA_INVALID_INDEX;
  bool there = false;

  void give(uint32_t given) {
    value = given;
    there = true;
    server.signal();
  }
};

/** Waits for the one number that the server answers. */
template <class Ask>
uint32_t answerOf(SoundServer& server, Ask ask, int seconds = 1) {
  Answer answer{server};
  pa_operation* operation = ask(&answer);
  if (!operation) return PA_INVALID_INDEX;
  const auto isOver = [&] { return answer.there || pa_operation_get_state(operation) != PA_OPERATION_RUNNING; };
  while (!server.wait(isOver) && --seconds > 0) continue;
  // Too late from here on: there is nobody to take the answer.
  pa_operation_cancel(operation);
  pa_operation_unref(operation);
  return answer.value;
}

}  // namespace

bool isSilent(const std::string& output) { return makerOf(output) != 0 && !isLeftOver(output); }

std::string newOutputName() {
  static unsigned count = 0;
  return kPrefix + std::to_string(getpid()) + '-' + std::to_string(startOf(getpid())) + '-' + std::to_string(++count);
}

SoundServer& SoundServer::shared() {
  // Never ended: its thread may be at work while the process exits.
  static auto* server = new SoundServer();
  return *server;
}

SoundServer::SoundServer() : loop_(pa_threaded_mainloop_new()) {
  pa_threaded_mainloop_set_name(loop_, "sound server");
  connect();
  pa_threaded_mainloop_start(loop_);
}

bool SoundServer::ready() {
  wait([this] { return known_ || !PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)); });
  return known_;
}

const Output& SoundServer::findOutput(const std::string& title, uint32_t twin) const {
  const auto found = std::ranges::find_if(outputs_, [&](const auto& one) {
    return title.empty() ? one.second.name == usualOutput_ : one.second.title == title && twin-- == 0;
  });
  if (found == outputs_.end()) throw CodedError("SOUND_OUTPUT_MISSING", "Звуковое устройство отключено.");
  return found->second;
}

void SoundServer::connect() {
  if (context_) pa_context_unref(context_);
  context_ = pa_context_new(pa_threaded_mainloop_get_api(loop_), kProgram);
  pa_context_set_state_callback(context_, [](pa_context*, void* self) { static_cast<SoundServer*>(self)->arrive(); }, this);
  const auto hear = [](pa_context*, pa_subscription_event_type_t event, uint32_t index, void* self) {
    static_cast<SoundServer*>(self)->hear(event, index);
  };
  pa_context_set_subscribe_callback(context_, hear, this);
  if (pa_context_connect(context_, nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0) arrive();
}

void SoundServer::subscribe() {
  const int always = PA_SUBSCRIPTION_MASK_SINK_INPUT | PA_SUBSCRIPTION_MASK_SINK | PA_SUBSCRIPTION_MASK_SERVER;
  const int inputs = inputListener_ ? PA_SUBSCRIPTION_MASK_SOURCE | PA_SUBSCRIPTION_MASK_SOURCE_OUTPUT : 0;
  begin(pa_context_subscribe(context_, pa_subscription_mask_t(always | inputs), nullptr, nullptr));
  if (inputListener_) inputListener_(true);
}

void SoundServer::followInputs(std::function<void(bool)> listener) {
  inputListener_ = std::move(listener);
  if (pa_context_get_state(context_) == PA_CONTEXT_READY) subscribe();
}

void SoundServer::hear(pa_subscription_event_type_t event, uint32_t index) {
  const bool gone = (event & PA_SUBSCRIPTION_EVENT_TYPE_MASK) == PA_SUBSCRIPTION_EVENT_REMOVE;
  const auto what = event & PA_SUBSCRIPTION_EVENT_FACILITY_MASK;
  if (what == PA_SUBSCRIPTION_EVENT_SOURCE || what == PA_SUBSCRIPTION_EVENT_SOURCE_OUTPUT) return inputListener_(false);
  if (what == PA_SUBSCRIPTION_EVENT_SERVER) return askForUsualOutput();
  if (gone) {
    if (what == PA_SUBSCRIPTION_EVENT_SINK) {
      homesBehind_.erase(outputs_[index].name);
      outputs_.erase(index);
    } else {
      homes_.erase(index);
      playbacks_.erase(index);
    }
    return tell();
  }
  if (what == PA_SUBSCRIPTION_EVENT_SINK) {
    // It also tells of every change of a volume.
    if (outputs_.contains(index)) return;
    const auto learn = [](pa_context*, const pa_sink_info* info, int, void* given) {
      if (!info) return;
      auto& self = *static_cast<SoundServer*>(given);
      self.learn(*info);
      self.tell();
    };
    return begin(pa_context_get_sink_info_by_index(context_, index, learn, this));
  }
  // What has just begun may have been taken along to another output already, before the server tells that it has chosen that one: without
  // asking, it would seem to have been sent there.
  const auto known = playbacks_.find(index);
  if (known == playbacks_.end() || !outputs_.contains(known->second.output)) askForUsualOutput();
  const auto learn = [](pa_context*, const pa_sink_input_info* info, int, void* self) {
    if (info) static_cast<SoundServer*>(self)->learn(*info);
  };
  begin(pa_context_get_sink_input_info(context_, index, learn, this));
}

void SoundServer::askForUsualOutput() {
  const auto learn = [](pa_context*, const pa_server_info* info, void* given) {
    if (!info) return;
    auto& self = *static_cast<SoundServer*>(given);
    self.usualOutput_ = info->default_sink_name ? info->default_sink_name : "";
    self.tell();
  };
  begin(pa_context_get_server_info(context_, learn, this));
}

void SoundServer::arrive() {
  const pa_context_state_t state = pa_context_get_state(context_);
  known_ = false;
  if (state == PA_CONTEXT_READY) {
    subscribe();
    askForUsualOutput();
    makeMissing();
    const auto learnOutput = [](pa_context* context, const pa_sink_info* info, int end, void* given) {
      auto& self = *static_cast<SoundServer*>(given);
      if (info) self.learn(*info);
      if (!end) return;
      for (const auto& [name, arguments] : self.lasting_)
        if (!self.modules_.contains(name))
          begin(pa_context_load_module(context, "module-null-sink", arguments.c_str(), nullptr, nullptr));
    };
    begin(pa_context_get_sink_info_list(context_, learnOutput, this));
    const auto learn = [](pa_context*, const pa_sink_input_info* info, int end, void* given) {
      auto& self = *static_cast<SoundServer*>(given);
      if (info) self.learn(*info);
      if (!end) return;
      self.known_ = true;
      self.tell();
      self.sweep();
    };
    begin(pa_context_get_sink_input_info_list(context_, learn, this));
  }
  if (PA_CONTEXT_IS_GOOD(state)) return signal();
  playbacks_.clear();
  homes_.clear();
  outputs_.clear();
  homesBehind_.clear();
  modules_.clear();
  unwanted_.clear();
  tell();
  // One failure may be told twice.
  if (returning_) return;
  returning_ = true;
  const auto again = [](pa_mainloop_api* api, pa_time_event* event, const timeval*, void* self) {
    api->time_free(event);
    static_cast<SoundServer*>(self)->returning_ = false;
    static_cast<SoundServer*>(self)->connect();
  };
  pa_context_rttime_new(context_, pa_rtclock_now() + kPatience, again, this);
}

void SoundServer::learn(const pa_sink_info& info) {
  if (unwanted_.erase(info.name)) return begin(pa_context_unload_module(context_, info.owner_module, nullptr, nullptr));
  const char* home = pa_proplist_gets(info.proplist, kHome);
  const bool hasVolumes = !home && !(info.flags & PA_SINK_FLAT_VOLUME);
  outputs_[info.index] = {info.name, info.description ? info.description : "", info.channel_map, hasVolumes};
  if (home) homesBehind_[info.name] = home;
  if (lasting_.contains(info.name)) modules_[info.name] = info.owner_module;
}

void SoundServer::learn(const pa_sink_input_info& info) {
  const char* process = pa_proplist_gets(info.proplist, PA_PROP_APPLICATION_PROCESS_ID);
  if (!process) return;
  const char* name = pa_proplist_gets(info.proplist, PA_PROP_APPLICATION_NAME);
  const char* wish = pa_proplist_gets(info.proplist, "target.object");
  playbacks_[info.index] = {info.sink, std::atoi(process), name ? name : "", info.mute != 0, info.volume, wish ? wish : ""};
  tell();
}

void SoundServer::tell() {
  // A listener may end itself or others.
  std::vector<const void*> owners;
  for (const auto& [owner, listener] : listeners_) owners.push_back(owner);
  for (const void* owner : owners)
    if (const auto found = listeners_.find(owner); found != listeners_.end()) std::function(found->second)();
  signal();
}

/** A studio that was killed left its outputs, and programs that nobody hears any more. */
void SoundServer::sweep() {
  const auto look = [](pa_context* context, const pa_module_info* module, int, void* given) {
    if (!module) return;
    const std::string name = outputOf(*module);
    if (!isLeftOver(name)) return;
    static_cast<SoundServer*>(given)->modules_[name] = module->index;
    const auto clear = [](pa_context*, const pa_sink_info* output, int, void* given) {
      auto& self = *static_cast<SoundServer*>(given);
      if (!output) return;
      for (const auto& [playback, what] : self.playbacks_)
        if (what.output == output->index) self.bringHome(playback);
      self.removeOutput(output->name);
    };
    begin(pa_context_get_sink_info_by_name(context, name.c_str(), clear, given));
  };
  begin(pa_context_get_module_info_list(context_, look, this));
}

void SoundServer::keep(std::vector<MadeDevice> devices) {
  kept_ = std::move(devices);
  makeMissing();
}

void SoundServer::makeMissing() {
  if (kept_.empty() || pa_context_get_state(context_) != PA_CONTEXT_READY) return;
  missing_ = kept_;
  const auto look = [](pa_context* context, const pa_module_info* module, int end, void* given) {
    auto& missing = static_cast<SoundServer*>(given)->missing_;
    if (module) std::erase_if(missing, [&](const MadeDevice& device) { return makes(*module, device); });
    if (!end) return;
    for (const auto& [name, arguments] : missing)
      begin(pa_context_load_module(context, name.c_str(), arguments.c_str(), nullptr, nullptr));
    missing.clear();
  };
  begin(pa_context_get_module_info_list(context_, look, this));
}

uint32_t SoundServer::makeOutput(const std::string& name, const std::string& description, const std::string& home, bool lasting) {
  const auto quoted = [](std::string text) {
    std::erase_if(text, [](char letter) { return letter == '"' || letter == '\'' || letter == '\\'; });
    return '"' + text + '"';
  };
  // With rewinds the first two seconds would come late, all at once.
  const std::string arguments = "sink_name=" + name + " rate=48000 channels=2 channel_map=stereo norewinds=1 " +
                                "sink_properties='device.description=" + quoted(description) + ' ' + kHome + '=' + quoted(home) + "'";
  if (lasting) lasting_[name] = arguments;
  return loadOutput(name, "module-null-sink", arguments, 1);
}

uint32_t SoundServer::loadOutput(const std::string& name, const char* maker, const std::string& arguments, int seconds) {
  const auto load = [&](Answer* answer) {
    const auto take = [](pa_context*, uint32_t index, void* answer) { static_cast<Answer*>(answer)->give(index); };
    return pa_context_load_module(context_, maker, arguments.c_str(), take, answer);
  };
  const uint32_t module = answerOf(*this, load, seconds);
  if (module != PA_INVALID_INDEX) modules_[name] = module;
  // Some servers answer a moment before the output is there.
  const auto find = [&] { return std::ranges::find(outputs_, name, [](const auto& one) { return one.second.name; }); };
  if (module != PA_INVALID_INDEX && wait([&] { return find() != outputs_.end(); })) return find()->first;
  if (!lasting_.contains(name)) removeOutput(name);
  return PA_INVALID_INDEX;
}

void SoundServer::removeOutput(const std::string& name) {
  lasting_.erase(name);
  const auto module = modules_.find(name);
  if (module == modules_.end()) {
    // The server was asked for it, and may still make it.
    unwanted_.insert(name);
    return;
  }
  begin(pa_context_unload_module(context_, module->second, nullptr, nullptr));
  modules_.erase(module);
}

void SoundServer::move(uint32_t playback, uint32_t output) {
  begin(pa_context_move_sink_input_by_index(context_, playback, output, nullptr, nullptr));
}

std::string SoundServer::placeOf(const Playback& what) const {
  const auto output = outputs_.find(what.output);
  return output == outputs_.end() ? what.wish : output->second.name;
}

std::string SoundServer::homeOf(uint32_t playback) const {
  const auto sentAway = homes_.find(playback);
  if (sentAway != homes_.end()) return sentAway->second;
  const auto what = playbacks_.find(playback);
  if (what == playbacks_.end()) return "";
  const std::string output = placeOf(what->second);
  // A process that ended while it kept the program silent wrote this down.
  const auto described = homesBehind_.find(output);
  const std::string& home = described == homesBehind_.end() ? output : described->second;
  // Whoever plays on the usual output goes wherever that is.
  return home == usualOutput_ ? "" : home;
}

void SoundServer::sendAway(uint32_t playback, uint32_t output) {
  homes_[playback] = homeOf(playback);
  playbacks_[playback].output = output;
  move(playback, output);
}

void SoundServer::bringHome(uint32_t playback) {
  const auto find = [this](const std::string& name) {
    return std::ranges::find_if(outputs_, [&](const auto& one) { return one.second.name == name; });
  };
  const std::string home = homeOf(playback);
  homes_.erase(playback);
  const auto own = find(home);
  const auto output = own == outputs_.end() ? find(usualOutput_) : own;
  if (output == outputs_.end()) return;
  playbacks_[playback].output = output->first;
  // Which one is usual may have changed a moment ago: only the server knows.
  const char* name = own == outputs_.end() ? "@DEFAULT_SINK@" : home.c_str();
  begin(pa_context_move_sink_input_by_name(context_, playback, name, nullptr, nullptr));
}

void SoundServer::mute(uint32_t playback, bool muted) {
  begin(pa_context_set_sink_input_mute(context_, playback, muted, nullptr, nullptr));
}

void SoundServer::setVolume(uint32_t playback, pa_volume_t volume) {
  pa_cvolume& all = playbacks_[playback].volume;
  pa_cvolume_set(&all, all.channels, volume);
  begin(pa_context_set_sink_input_volume(context_, playback, &all, nullptr, nullptr));
}

std::set<int> SoundServer::recordersOf(const std::string& device) {
  const uint32_t source = answerOf(*this, [&](Answer* answer) {
    const auto take = [](pa_context*, const pa_source_info* source, int, void* answer) {
      if (source) static_cast<Answer*>(answer)->give(source->index);
      else SoundServer::shared().signal();
    };
    return pa_context_get_source_info_by_name(context_, device.c_str(), take, answer);
  });
  std::pair<uint32_t, std::set<int>> found{source, {}};
  if (source == PA_INVALID_INDEX) return found.second;
  answerOf(*this, [&](Answer*) {
    const auto take = [](pa_context*, const pa_source_output_info* recording, int, void* given) {
      if (!recording) return SoundServer::shared().signal();
      auto& [source, processes] = *static_cast<std::pair<uint32_t, std::set<int>>*>(given);
      const char* process = pa_proplist_gets(recording->proplist, PA_PROP_APPLICATION_PROCESS_ID);
      if (process && recording->source == source) processes.insert(std::atoi(process));
    };
    return pa_context_get_source_output_info_list(context_, take, &found);
  });
  return found.second;
}

void SoundServer::settle() {
  // It answers one request after another. The library's own drain can't be given up: it aborts when its end comes later.
  answerOf(*this, [&](Answer* answer) {
    const auto take = [](pa_context*, const pa_server_info*, void* answer) { static_cast<Answer*>(answer)->give(0); };
    return pa_context_get_server_info(context_, take, answer);
  });
}

bool SoundServer::wait(const std::function<bool()>& done) {
  const pa_usec_t deadline = pa_rtclock_now() + kPatience;
  const auto wake = [](pa_mainloop_api*, pa_time_event*, const timeval*, void* self) { static_cast<SoundServer*>(self)->signal(); };
  pa_time_event* alarm = pa_context_rttime_new(context_, deadline, wake, this);
  while (!done() && pa_rtclock_now() < deadline) pa_threaded_mainloop_wait(loop_);
  pa_threaded_mainloop_get_api(loop_)->time_free(alarm);
  return done();
}

}  // namespace lyr
