#pragma once

#include <pulse/pulseaudio.h>

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <vector>

namespace lyr {

/** What a program plays on the sound server. */
struct Playback {
  uint32_t output = PA_INVALID_INDEX;
  int process = 0;
  std::string name;
  bool muted = false;
  pa_cvolume volume{};
  /** The output that it has asked for by name, as far as the server tells. */
  std::string wish;
};

/** Something that programs play on. */
struct Output {
  std::string name;
  /** As lists of outputs name it. */
  std::string title;
  pa_channel_map map{};
  /** It is heard, and each sound there has a volume of its own. Some servers move that of the device along. */
  bool hasVolumes = false;

  bool operator==(const Output& other) const { return name == other.name; }
};

/** A device that exists in the sound server alone, as a module of the server makes it. */
struct MadeDevice {
  std::string module;
  std::string arguments;
};

/**
 * The connection to the sound server, and what is being played there. It lives on a thread of its own: whoever comes from
 * another one keeps a `Hold` meanwhile, and callbacks run under one. Where there is no server it looks again every second.
 */
class SoundServer {
 public:
  /** As whom the studio's processes play, beside the browser. */
  static constexpr const char* kProgram = "ЛИР Студия";

  static SoundServer& shared();

  /** One at a time: nobody could wait within two. */
  class Hold {
   public:
    Hold() { pa_threaded_mainloop_lock(shared().loop_); }
    ~Hold() { pa_threaded_mainloop_unlock(shared().loop_); }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;
  };

  /** There is a server, and it has said what plays. Waits for it as long as one is answering. */
  bool ready();
  bool known() const { return known_; }
  pa_context* context() const { return context_; }
  pa_mainloop_api* api() const { return pa_threaded_mainloop_get_api(loop_); }
  const std::map<uint32_t, Playback>& playbacks() const { return playbacks_; }
  /** By their numbers. */
  const std::map<uint32_t, Output>& outputs() const { return outputs_; }
  /** By its title, or the usual one. `twin` counts those of the same title from 0. Throws when it is not there. */
  const Output& findOutput(const std::string& title, uint32_t twin) const;
  /** The output that programs get by themselves. */
  const std::string& usualOutput() const { return usualOutput_; }

  /** Calls after every change of what plays and of the outputs, and when the server comes or goes. */
  void follow(const void* owner, std::function<void()> listener) { listeners_[owner] = std::move(listener); }
  void forget(const void* owner) { listeners_.erase(owner); }
  /** Calls whenever something about devices that record or about recordings may have changed. For one alone. */
  void followInputs(std::function<void(bool isNewServer)> listener);

  /** Makes these devices unless they are there, also when the server comes back without them. They outlast the studio. */
  void keep(std::vector<MadeDevice> devices);

  /**
   * Makes an output that nobody hears. Answers its number, or PA_INVALID_INDEX when there is no server or it refuses. One that is
   * `lasting` comes with every server from then on. Whatever is left there when this process has been killed goes to `home`.
   */
  uint32_t makeOutput(const std::string& name, const std::string& description, const std::string& home = "", bool lasting = false);
  /** The same for any module of the server that makes an output, which may take so many seconds. */
  uint32_t loadOutput(const std::string& name, const char* module, const std::string& arguments, int seconds);
  /** What still plays there goes on where the server thinks best. */
  void removeOutput(const std::string& name);
  void move(uint32_t playback, uint32_t output);
  /** The output where it plays. PipeWire tells of it before it plays anywhere: then the one that it has asked for, or none. */
  std::string placeOf(const Playback& what) const;
  /** The output that its program has chosen, also while it plays on a silent one. Empty: the usual one, whichever that is. */
  std::string homeOf(uint32_t playback) const;
  /** To an output that nobody hears, until it is brought home. */
  void sendAway(uint32_t playback, uint32_t output);
  void bringHome(uint32_t playback);
  void mute(uint32_t playback, bool muted);
  void setVolume(uint32_t playback, pa_volume_t volume);
  /** The processes that record from a device now. */
  std::set<int> recordersOf(const std::string& device);

  /** Sleeps until `done`, for a second at most. */
  bool wait(const std::function<bool()>& done);
  /** Waits until the server has got everything. */
  void settle();
  /** Something that `wait` may wait for has happened. */
  void signal() { pa_threaded_mainloop_signal(loop_, 0); }

 private:
  SoundServer();
  void connect();
  void subscribe();
  void arrive();
  void hear(pa_subscription_event_type_t event, uint32_t index);
  void learn(const pa_sink_input_info& info);
  void learn(const pa_sink_info& info);
  void askForUsualOutput();
  void tell();
  void sweep();
  void makeMissing();

  pa_threaded_mainloop* loop_;
  pa_context* context_ = nullptr;
  bool known_ = false;
  /** It will look again in a moment. */
  bool returning_ = false;
  std::map<uint32_t, Playback> playbacks_;
  /** Of what was sent away. */
  std::map<uint32_t, std::string> homes_;
  std::map<uint32_t, Output> outputs_;
  /** What silent outputs say of the programs that play there, by their names. */
  std::map<std::string, std::string> homesBehind_;
  std::string usualOutput_;
  std::map<std::string, uint32_t> modules_;
  /** Asked for, and given up before the server had made them. */
  std::set<std::string> unwanted_;
  /** How to make the lasting outputs again, by their names. */
  std::map<std::string, std::string> lasting_;
  std::map<const void*, std::function<void()>> listeners_;
  std::function<void(bool)> inputListener_;
  std::vector<MadeDevice> kept_;
  std::vector<MadeDevice> missing_;
};

/** Whether a process of the studio made that output to keep programs silent, and still runs. */
bool isSilent(const std::string& output);

/** A name that no output ever had: servers remember where a program played last, by the name. */
std::string newOutputName();

}  // namespace lyr
