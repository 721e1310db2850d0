#pragma once

#include <cstdint>

namespace lyr {

/** What begins later has these numbers at the sound server, or higher ones. */
struct NextNumbers {
  uint32_t playback = 0;
  uint32_t recording = 0;
};

/** Waits for the sound server; not under a hold. */
NextNumbers nextNumbers();

}  // namespace lyr
