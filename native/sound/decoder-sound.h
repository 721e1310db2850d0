#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "ring.h"

namespace lyr {

/** The sound of a decoder process. It lies in the run's folder under the process's id from the moment a decoder is there. */
struct DecoderSound {
  std::atomic<uint64_t> layout{0};
  /** Of the process, see process.h. */
  uint64_t startedAt = 0;
  /** The film has sound, but no way out came up for it. */
  std::atomic<uint32_t> mute{0};
  /** How often the player had nothing when it was due. */
  std::atomic<uint32_t> starved{0};
  SoundRing ring;

  /** Of this process, for as long as it lives. Throws when shared memory is full. */
  static DecoderSound& own();
  /** Nothing when this process has none, or has ended. */
  static std::shared_ptr<const DecoderSound> of(int process);
  static std::vector<int> processes();
};

}  // namespace lyr
