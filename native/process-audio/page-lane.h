#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "sound/ring.h"

namespace lyr {

/** What a page tells of the sound it gets. */
struct Listening {
  /** Rises as long as the page plays, also while there is nothing to hear. */
  uint32_t beats = 0;
  /** How often there was nothing in store, and how many frames were missing then. */
  uint32_t gaps = 0;
  uint32_t missing = 0;
};

/**
 * One of the places for sound in a file that a page has made: the page copies what lies there into the memory of its audio
 * thread. The page's side stands in packages/contracts/audio/sound-lanes.ts. Nothing is mapped, since a page may cut its file
 * short.
 */
class PageLane {
 public:
  static constexpr uint32_t kLanes = 32;

  /** `claim` tells this use of the place from earlier ones. Throws when the file is none of that kind. */
  PageLane(const std::string& path, const std::string& mark, uint32_t lane, uint32_t claim);
  ~PageLane();
  PageLane(const PageLane&) = delete;
  PageLane& operator=(const PageLane&) = delete;

  /** Brings everything that is new in the ring. */
  void carry(const SoundRing& ring);
  Listening listening() const;
  /** What the page has put there itself; then its beats are the frames that there are. */
  std::vector<float> read(uint32_t from, uint32_t frames) const;

 private:
  void writeSamples(const SoundRing& ring, double from, const SoundState& state);

  int file_;
  const uint32_t lane_;
  const uint32_t claim_;
  SoundState last_;
  bool begun_ = false;
};

}  // namespace lyr
