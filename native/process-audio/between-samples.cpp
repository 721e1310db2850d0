#include "between-samples.h"

#include <array>
#include <cmath>
#include <numbers>

namespace lyr {
namespace {

/** Places between two frames that are worked out beforehand; what lies between those is blended. */
constexpr int kPlaces = 256;
/** Each weight stands there twice, once for either channel. */
constexpr int kWeights = kReach * 4;
constexpr double kSharpness = 9;

using Weights = std::array<float, kWeights>;

double weightOf(double distance) {
  if (std::abs(distance) >= kReach) return 0;
  const double angle = std::numbers::pi * distance, part = distance / kReach;
  const double wave = angle == 0 ? 1 : std::sin(angle) / angle;
  return wave * std::cyl_bessel_i(0, kSharpness * std::sqrt(1 - part * part));
}

Weights weightsOf(double fraction) {
  double sum = 0;
  for (int tap = 0; tap < kReach * 2; ++tap) sum += weightOf(tap - kReach + 1 - fraction);
  Weights weights;
  for (int i = 0; i < kWeights; ++i) weights[i] = float(weightOf(i / 2 - kReach + 1 - fraction) / sum);
  return weights;
}

const auto table = [] {
  std::array<Weights, kPlaces + 1> all;
  for (int place = 0; place <= kPlaces; ++place) all[place] = weightsOf(double(place) / kPlaces);
  return all;
}();

}  // namespace

void readBetween(const float* frames, double fraction, float* left, float* right) {
  const int place = int(fraction * kPlaces);
  const auto part = float(fraction * kPlaces - place);
  const Weights &here = table[place], &next = table[place + 1];
  // Side by side, as the processor can do it: left, right, left, right.
  constexpr int kLanes = 8;
  float sums[kLanes] = {};
  for (int i = 0; i < kWeights; i += kLanes)
    for (int lane = 0; lane < kLanes; ++lane)
      sums[lane] += frames[i + lane] * (here[i + lane] + (next[i + lane] - here[i + lane]) * part);
  *left = sums[0] + sums[2] + sums[4] + sums[6];
  *right = sums[1] + sums[3] + sums[5] + sums[7];
}

}  // namespace lyr
