#pragma once

#include <pulse/pulseaudio.h>

#include <string>
#include <utility>

namespace lyr {

/** The device that programs get by themselves. */
class UsualDevice {
 public:
  /** Answers whether it is another one than before. */
  bool learn(const std::string& name) {
    if (name == name_) return false;
    former_ = std::exchange(name_, name);
    changedAt_ = pa_rtclock_now();
    return true;
  }
  const std::string& name() const { return name_; }
  /** Whether the server moved something there because it was on the former one. Some do so only a while after the change. */
  bool tookAlong(const std::string& from, const std::string& to) const {
    return from == former_ && to == name_ && pa_rtclock_now() - changedAt_ < kTakingAlong;
  }

 private:
  static constexpr pa_usec_t kTakingAlong = 1'000'000;

  std::string name_, former_;
  pa_usec_t changedAt_ = 0;
};

}  // namespace lyr
