#include "song-sound.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "pool/clock.h"

namespace lyr {
namespace {

constexpr uint32_t kRate = 48000;

// Microseconds.
/** From the mixer to the ear. The page knows it as SONG_DELAY. */
constexpr double kDelay = 200'000;
/** What comes later than that is too late for many devices; with less than the other one in store nobody waits for the next look. */
constexpr double kLeast = 50'000, kLow = 110'000;
/** In store when it goes on after a gap: the rest gathers while it plays. */
constexpr double kAfterGap = 100'000;
/** Further off there was no gap: nobody has listened. */
constexpr double kMost = 500'000;
/** Sound comes in pieces: only the earliest one tells something. */
constexpr int64_t kLook = 50'000;

// Frames.
/** One place fades into the other in them. */
constexpr int kSeam = kRate * 8 / 1000;
/** What is heard twice, or left out. */
constexpr int kShortest = kRate * 5 / 1000, kLongest = kRate * 25 / 1000;
/** Less is not worth a seam, and leaves too few places to choose from. */
constexpr int kLeastLack = kRate * 20 / 1000;
/** More than any device has in store. */
constexpr uint32_t kMostWaiting = kRate / 2;
/** To begin with, only every so many of them count. Few periods of a tone have this length. */
constexpr int kStride = 7;

/** How alike two places are, from -1 to 1. */
float likeness(const float* one, const float* other, int stride) {
  float product = 0, here = 1e-9f, there = 1e-9f;
  for (int frame = 0; frame < kSeam; frame += stride)
    for (int i = frame * 2; i < frame * 2 + 2; ++i) {
      product += one[i] * other[i];
      here += one[i] * one[i];
      there += other[i] * other[i];
    }
  return product / std::max(here, there);
}

/** How many frames lie between two places where the waves are alike: the first one, and another in that direction. */
int findSeam(const float* place, int direction, int farthest) {
  int best = kShortest;
  float most = -2;
  for (int distance = kShortest; distance <= farthest; ++distance) {
    const float found = likeness(place, place + distance * direction * 2, kStride);
    // Of silence as much as possible.
    if (found < most) continue;
    best = distance;
    most = found;
  }
  return best;
}

}  // namespace

double SongSound::lead() const { return kDelay; }

void SongSound::fetch() {
  const uint32_t there = lane_->listening().beats;
  if (there == std::exchange(there_, there)) return;
  const int64_t now = nowMicroseconds();
  const double due = state_.due + (state_.written - state_.position + double(there - next_)) * 1e6 / kRate;
  double early = due - double(now);
  if (state_.pace == SoundPace::AsItComes || early < kLeast || early > kMost) {
    // What is in store is heard to its end, unless nobody has listened for a while.
    const bool isGap = state_.pace == SoundPace::Timed && std::abs(early) < kMost;
    if (!isGap) ++state_.take;
    early = isGap ? kAfterGap : kDelay;
    next_ = there;
    state_.pace = SoundPace::Timed;
    state_.position = state_.written;
    state_.due = double(now) + early;
    ring_.publish(state_);
    earliest_ = 0;
    nextLook_ = now + kLook;
    lack_ = 0;
  }
  // Nobody fetches a muted song, and it goes on: only its end is still to be heard.
  if (const uint32_t waiting = there - next_; waiting > kMostWaiting) {
    next_ = there - kMostWaiting;
    state_.written += waiting - kMostWaiting;
  }
  earliest_ = std::max(earliest_, early);
  // The next standstill may come before a second look.
  if (now >= nextLook_ || early < kLow) {
    lack_ = int((kDelay - earliest_) * kRate / 1e6);
    earliest_ = 0;
    nextLook_ = now + kLook;
  }
  if (std::abs(lack_) >= kLeastLack) {
    if (!join(lack_, there - next_)) return;
    lack_ = 0;
    earliest_ = 0;
    nextLook_ = now + kLook;
  }
  put(lane_->read(next_, there - next_).data(), there - next_);
  next_ = there;
}

/** False when what it needs has not come yet. */
bool SongSound::join(int lack, uint32_t waiting) {
  const int direction = lack > 0 ? -1 : 1, farthest = std::min(std::abs(lack), kLongest);
  if (int(waiting) < kSeam + (direction > 0 ? farthest : 0)) return false;
  std::vector<float> samples = lane_->read(next_ - uint32_t(farthest), uint32_t(2 * farthest + kSeam));
  float* here = samples.data() + farthest * 2;
  const int distance = findSeam(here, direction, farthest) * direction;
  std::vector<float> seam(here, here + kSeam * 2);
  for (int i = 0; i < kSeam * 2; ++i) seam[size_t(i)] += (here[i + distance * 2] - here[i]) * float(i / 2) / kSeam;
  put(seam.data(), kSeam);
  next_ += uint32_t(distance + kSeam);
  return true;
}

void SongSound::put(const float* samples, uint32_t frames) {
  ring_.put(state_.written, samples, frames, 2);
  state_.written += frames;
  ring_.publish(state_);
}

}  // namespace lyr
