#include "screen-beat.h"

#include <algorithm>
#include <cmath>

namespace lyr {
namespace {

/** The server has to hear of a frame before the beat at which it shows. */
constexpr double kWay = 1'000;
constexpr double kLongestDelay = 50'000;
/** Shares of what a new beat says about the rhythm. */
constexpr double kPhaseShare = 0.1, kPeriodShare = 0.01;
/** Of a beat: so far two rhythms may drift past each other before a frame is left out or shown twice. */
constexpr double kTolerance = 0.25;
/** So long the rhythm can be trusted without a picture that confirms it: the smallest error adds up with every beat. */
constexpr double kTrust = 500'000;
/** How fast the expected delay follows: it settles where one frame in twenty is later. */
constexpr double kLater = 190, kSooner = 10;
/** No frame has to wait for more beats. Who seems to wait for longer was given the count of another monitor. */
constexpr uint64_t kMostAhead = 16;

}  // namespace

void ScreenBeat::stood(uint64_t beat, int64_t time) {
  const double passed = double(beat) - double(beat_), error = double(time) - time_ - passed * period_;
  const bool follows = beat_ != 0 && passed > 0;
  if (follows && period_ > 0 && std::abs(error) < period_ / 2) {
    time_ += passed * period_ + error * kPhaseShare;
    period_ += error * kPeriodShare / passed;
  } else {
    // The first beats, or another monitor.
    period_ = follows && period_ == 0 ? (double(time) - time_) / passed : 0;
    time_ = double(time);
  }
  beat_ = beat;
}

uint64_t ScreenBeat::beatFor(int64_t timestamp, int64_t now) {
  const uint64_t beat = dueBeat(timestamp, now);
  // Where the rhythm was lost the frame before may still wait for its beat: it would come after this one, and stay.
  if (beat < given_ && given_ > beat_ && given_ - beat_ <= kMostAhead) return given_;
  if (beat != 0) given_ = beat;
  return beat;
}

uint64_t ScreenBeat::dueBeat(int64_t timestamp, int64_t now) {
  delay_ = std::clamp(delay_ + (double(now - timestamp) > delay_ ? kLater : -kSooner), 0.0, kLongestDelay);
  if (period_ <= 0 || double(now) - time_ > kTrust) return 0;
  const double due = double(beat_) + (double(timestamp) + delay_ + kWay - time_) / period_;
  double beat = std::round(due + slack_);
  if (beat < due || beat - due > 1 + kTolerance) beat = std::ceil(due);
  slack_ = beat - due;
  return uint64_t(std::max(1.0, beat));
}

}  // namespace lyr
