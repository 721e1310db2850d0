#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <set>
#include <string>

#include "process-audio/sound-server.h"
#include "usual-device.h"

namespace lyr {

/**
 * Keeps what the studio's pages record on the device they were given. When that goes away the sound server records another one,
 * which nobody chose: such a recording falls silent, and goes back as soon as its device returns.
 */
class InputKeeper {
 public:
  enum class News {
    /** Devices have come or gone. */
    Changed,
    /** A recording has fallen silent. */
    Silenced,
  };
  /** Told on the thread of the sound server. */
  using Listener = std::function<void(News)>;

  explicit InputKeeper(Listener listener);
  InputKeeper(const InputKeeper&) = delete;
  InputKeeper& operator=(const InputKeeper&) = delete;

  /** What began with this number or a later one records a device that was chosen by name. Under a hold. */
  void stay(uint32_t first);

 private:
  struct Told {
    uint32_t device;
    bool muted;
  };
  struct Recording {
    std::string home;
    /** It belongs there if that turns out to have been by name. */
    std::string began = home;
    bool away = false;
    /** When it came home last. */
    pa_usec_t back = 0;
    pa_usec_t since = pa_rtclock_now();
  };

  static pa_context* context() { return SoundServer::shared().context(); }
  void look();
  void compare();
  void markByName(uint32_t recording);
  void keep(uint32_t recording, const Told& what);

  const Listener listener_;
  /** What the server is just telling; what it told last, and what was made of it. */
  std::map<uint32_t, std::string> toldDevices_, devices_;
  std::map<uint32_t, Told> told_;
  std::map<uint32_t, Recording> recordings_;
  /**
   * For all others the system chose the device, and may choose another one. Some servers tell of a recording before they know its
   * device.
   */
  std::set<uint32_t> byName_;
  std::string toldUsual_;
  UsualDevice usual_;
  /** From which number on recordings are by name that have not been told yet. */
  std::optional<uint32_t> firstByName_;
  bool looking_ = false;
  bool lookAgain_ = false;
};

}  // namespace lyr
