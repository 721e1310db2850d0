#pragma once

#include <bit>
#include <cstdint>

namespace lyr {

/** Rows of a picture: it has 64 bands of equal height, the last ones maybe empty, and bit n stands for the nth of them. */
using Bands = uint64_t;
constexpr Bands kAllBands = ~Bands{0};

constexpr uint32_t bandHeight(uint32_t height) { return (height + 63) / 64; }

/** The bands that rows lie in, from the first one to the one before `bottom`. */
constexpr Bands bandsBetween(uint32_t top, uint32_t bottom, uint32_t height) {
  if (top >= bottom) return 0;
  const uint32_t first = top / bandHeight(height), last = (bottom - 1) / bandHeight(height);
  return kAllBands << first & kAllBands >> (63 - last);
}

/** Calls `visit(top, bottom)` for all their rows, those of neighbouring bands together. */
template <class Visit>
void forRows(Bands bands, uint32_t height, const Visit& visit) {
  const uint32_t rows = bandHeight(height);
  while (bands != 0) {
    const int first = std::countr_zero(bands), end = first + std::countr_one(bands >> first);
    if (first * rows >= height) return;
    visit(first * rows, end * rows < height ? end * rows : height);
    bands = end < 64 ? bands >> end << end : 0;
  }
}

}  // namespace lyr
