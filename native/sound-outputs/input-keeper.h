#pragma once

#include <pulse/pulseaudio.h>

#include <cstdint>
#include <functional>
#include <map>
#include <string>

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
  /** Told on a thread of the keeper's own. */
  using Listener = std::function<void(News)>;

  explicit InputKeeper(Listener listener);
  InputKeeper(const InputKeeper&) = delete;
  InputKeeper& operator=(const InputKeeper&) = delete;

 private:
  struct Recording {
    std::string home;
    bool away = false;
  };

  void connect();
  void arrive();
  void look();
  void compare();
  void keep(uint32_t recording, const std::string& device);

  const Listener listener_;
  pa_threaded_mainloop* loop_;
  pa_context* context_ = nullptr;
  /** What the server is just telling; what it told last, and what was made of it. */
  std::map<uint32_t, std::string> toldDevices_, devices_;
  std::map<uint32_t, uint32_t> told_;
  std::map<uint32_t, Recording> recordings_;
  bool looking_ = false;
  bool lookAgain_ = false;
  bool returning_ = false;
};

}  // namespace lyr
