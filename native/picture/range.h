#pragma once

#include <algorithm>
#include <cmath>
#include <cstdint>
#include <utility>

namespace lyr {

/** Places along a row; by default all of them. */
struct Range {
  double from = -1e9, to = 1e9;

  void meet(const Range& other) {
    from = std::max(from, other.from);
    to = std::min(to, other.to);
  }
  /** The pixels of low to high (without high) whose places lie in the range; empty where it would begin. */
  std::pair<int64_t, int64_t> pixelsWithin(int64_t low, int64_t high) const {
    const int64_t first = std::clamp(int64_t(std::ceil(std::clamp(from, -1e9, 1e9))), low, high);
    const int64_t end = std::clamp(int64_t(std::floor(std::clamp(to, -1e9, 1e9))) + 1, low, high);
    return {first, std::max(first, end)};
  }
};

/** The x for which low <= slope x + start <= high. */
inline Range solve(double slope, double start, double low, double high) {
  constexpr Range nowhere{1e9, -1e9};
  if (!(low <= high)) return nowhere;
  if (std::abs(slope) < 1e-12) return start >= low && start <= high ? Range{} : nowhere;
  const double a = (low - start) / slope, b = (high - start) / slope;
  return {std::min(a, b), std::max(a, b)};
}

}  // namespace lyr
