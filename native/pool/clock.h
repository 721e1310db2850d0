#pragma once

#include <cstdint>
#include <ctime>

namespace lyr {

/** Microseconds of the one clock that stamps pictures, packets and sound: Node's high-resolution time reads it too. */
inline int64_t nowMicroseconds(clockid_t clock = CLOCK_MONOTONIC) {
  timespec time{};
  clock_gettime(clock, &time);
  return int64_t{time.tv_sec} * 1'000'000 + time.tv_nsec / 1000;
}

}  // namespace lyr
