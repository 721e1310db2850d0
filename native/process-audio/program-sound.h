#pragma once

#include <pulse/pulseaudio.h>

#include <atomic>
#include <memory>
#include <string>

#include "sound-source.h"
#include "taps.h"

namespace lyr {

/** These processes and all that they have started, or everybody else. */
struct Programs {
  std::set<int> processes;
  bool others = false;

  bool contain(int process) const;
};

/**
 * The sound of other programs, by way of the sound server. Suppressed, they play to an output that nobody hears and that is
 * recorded here; otherwise, and where nobody hears them anyway, each of their streams is recorded where it plays. Streams that
 * they open later are taken at once.
 */
class ProgramSound : public SoundSource {
 public:
  /** Throws when none of the programs plays anything, unless `early`: then it waits for the first one. */
  ProgramSound(Programs programs, bool early, bool suppressed);
  ~ProgramSound() override;

  const SoundRing& ring() const override { return taps_.ring(); }
  void check() override;
  bool hasTimes() const override { return false; }
  void setProcesses(const std::set<int>& processes) override;
  void setSuppressed(bool suppressed) override;

 private:
  // From here on under a hold.
  void follow();
  void suppress();
  void release();
  void letGo(uint32_t playback, int process);

  Programs programs_;
  /** The silent output, while there is one. */
  std::string name_;
  uint32_t output_ = PA_INVALID_INDEX;
  std::atomic<bool> lost_ = false;
  Taps taps_;
};

}  // namespace lyr
