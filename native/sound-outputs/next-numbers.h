#pragma once

#include <cstdint>

namespace lyr {

/**
 * What begins later has these numbers at the sound server, or higher ones. Where it did not answer, they are such as nothing ever
 * gets.
 */
struct NextNumbers {
  uint32_t playback = UINT32_MAX;
  uint32_t recording = UINT32_MAX;
};

/** Waits for the sound server; not under a hold. */
NextNumbers nextNumbers();

}  // namespace lyr
