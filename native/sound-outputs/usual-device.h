#pragma once

#include <pulse/pulseaudio.h>

#include <map>
#include <string>

namespace lyr {

/**
 * Whether that was within the last second. When devices come and go or the system chooses another one, it moves what sounds, some
 * systems only a while later and to and fro: nobody wished it there.
 */
inline bool isRecent(pa_usec_t moment) { return pa_rtclock_now() - moment < 1'000'000; }

/** The device that programs get by themselves. */
class UsualDevice {
 public:
  /** Answers whether it is another one than before. */
  bool learn(const std::string& name) {
    if (name == name_) return false;
    until_[name_] = pa_rtclock_now();
    name_ = name;
    return true;
  }
  /** Whether it was another one before: only what plays there is taken along when the system chooses anew. */
  bool was(const std::string& device) const { return until_.contains(device); }
  /** Whether the server moved something there because it was on a former one. By then there may have been another one. */
  bool tookAlong(const std::string& from, const std::string& to) const { return isFormer(from) && (to == name_ || isFormer(to)); }

 private:
  bool isFormer(const std::string& device) const {
    const auto found = until_.find(device);
    return found != until_.end() && isRecent(found->second);
  }

  std::string name_;
  /** When others ceased to be it. */
  std::map<std::string, pa_usec_t> until_;
};

}  // namespace lyr
