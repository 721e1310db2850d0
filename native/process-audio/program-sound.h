#pragma once

#include <pulse/pulseaudio.h>

#include <map>
#include <memory>
#include <string>

#include "sound-source.h"
#include "taps.h"

namespace lyr {

/**
 * The sound of other programs, by way of the sound server. Suppressed, they play to an output that nobody hears and that is
 * recorded here; otherwise, and where nobody hears them anyway, each of their streams is recorded where it plays. Streams that they open later are taken at once.
 */
class ProgramSound : public SoundSource {
 public:
  /** Throws when none of the processes plays anything, unless `early`: then it waits for the first one. */
  ProgramSound(const std::set<int>& processes, bool early, bool suppressed);
  ~ProgramSound() override;

  const SoundRing& ring() const override { return taps_.ring(); }
  void check() override;
  void setProcesses(const std::set<int>& processes) override;
  void setSuppressed(bool suppressed) override;

 private:
  bool isOurs(int process) const;
  // From here on under a hold.
  void follow();
  void suppress();
  void release();

  std::set<int> processes_;
  /** The silent output, while there is one. */
  std::string name_;
  uint32_t output_ = PA_INVALID_INDEX;
  /** Where the streams played that were moved there. */
  std::map<uint32_t, uint32_t> homes_;
  bool lost_ = false;
  Taps taps_;
};

}  // namespace lyr
