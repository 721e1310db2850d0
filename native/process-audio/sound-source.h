#pragma once

#include <set>

#include "sound/ring.h"

namespace lyr {

/** Something whose sound can be had: a decoder of the studio, or another program. */
class SoundSource {
 public:
  virtual ~SoundSource() = default;
  virtual const SoundRing& ring() const = 0;
  /** Throws when it can't go on. Cheap enough to be asked all the time. */
  virtual void check() = 0;
  /** Brings what is new, where the sound does not come by itself. */
  virtual void fetch() {}
  /** Whether it is to be heard with a picture. */
  virtual bool hasPicture() const { return true; }
  /** Whether it is there before it is to be heard, and says when that is. */
  virtual bool hasTimes() const { return true; }
  /** How long it is there before it is due, in microseconds: decoders keep a second of it. */
  virtual double lead() const { return 800'000; }
  /** The processes whose sound it is, their children included. */
  virtual void setProcesses(const std::set<int>&) {}
  /** Whether the programs themselves are silent. */
  virtual void setSuppressed(bool) {}
};

}  // namespace lyr
