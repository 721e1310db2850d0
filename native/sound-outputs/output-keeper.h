#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <set>
#include <string>
#include <utility>

#include "process-audio/sound-server.h"
#include "usual-device.h"

namespace lyr {

/**
 * Keeps the studio's own sound on the outputs it was sent to. When one of them goes away the sound server plays on somewhere
 * else, where nobody should hear it: such sound falls silent, and goes back as soon as its output returns.
 */
class OutputKeeper {
 public:
  enum class News {
    /** A process of the studio plays for the first time. */
    Plays,
    /** Outputs have come or gone. */
    Changed,
    /** The sound server is gone. */
    Lost,
    /** It is back. */
    Returned,
  };
  /** Told on the thread of the sound server. */
  using Listener = std::function<void(News news, int process)>;

  explicit OutputKeeper(Listener listener);
  ~OutputKeeper();
  OutputKeeper(const OutputKeeper&) = delete;
  OutputKeeper& operator=(const OutputKeeper&) = delete;

  /**
   * What began with this number or a later one was sent to its output by name. Something of it was sent to `wanted`, unless that is
   * empty. Under a hold.
   */
  void stay(uint32_t first, const std::string& wanted);

 private:
  struct Stream {
    /** Of what follows: where it began. It belongs there if that turns out to have been by name. */
    std::string home;
    /** What plays on the usual output goes with it wherever that is, unless it was sent there by name. */
    bool follows = false;
    bool away = false;
    /** When it came home last. */
    pa_usec_t back = 0;
    pa_usec_t began = pa_rtclock_now();
    pa_volume_t volume = PA_VOLUME_NORM;
  };

  void look();
  void keep(uint32_t playback, const Playback& what, const std::string& output);
  void keepVolume(uint32_t playback, const Playback& what, const Output& output);

  const Listener listener_;
  std::map<uint32_t, Stream> streams_;
  /** Some servers tell of a playback before they know its output. */
  std::set<uint32_t> byName_;
  /**
   * By output and program, how loud the operator has set them in the system's mixer since the studio began. Without an output: how
   * loud the program is on all others.
   */
  std::map<std::pair<std::string, std::string>, pa_volume_t> volumes_;
  std::map<uint32_t, Output> outputs_;
  UsualDevice usualOutput_;
  std::set<int> players_;
  bool wasThere_ = false;
  bool lost_ = false;
};

}  // namespace lyr
