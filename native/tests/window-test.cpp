// Which beat of a screen each frame of the program gets: as few as possible are left out, and none comes at a whim.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <map>
#include <random>

#include "check.h"
#include "program-window/screen-beat.h"

using namespace lyr;

namespace {

constexpr double kProgram = 60, kMinutes = 10;

/**
 * A screen of that many beats a second for ten minutes, which may lose its pace as when its mode is set. Answers the frames that
 * were never seen.
 */
int framesLost(double perSecond, bool stumbles = false) {
  ScreenBeat screen;
  std::minstd_rand random(5);
  double start = 5e9;
  const auto timeOf = [&](uint64_t beat) { return start + double(beat) * 1e6 / perSecond; };
  // A later frame for the same beat takes the place of the one before.
  std::map<uint64_t, int> given;
  int seen = 0, last = -1;
  double ready = 0;
  uint64_t next = 0;
  for (int frame = 0; frame < kProgram * 60 * kMinutes; ++frame) {
    const double stamp = 5.001e9 + frame * 1e6 / kProgram;
    // Painting takes its time, and once in a while much more.
    const double work = 2'000 + double(random() % 3'000) + (frame % 3'000 == 2'999 ? 60'000 : 0);
    ready = std::max(ready, stamp + work);
    while (!given.empty() && timeOf(given.begin()->first) < ready) {
      const auto [beat, shown] = *given.begin();
      CHECK(shown > last);
      last = shown;
      ++seen;
      screen.stood(beat, int64_t(timeOf(beat)) + int64_t(random() % 100));
      given.erase(given.begin());
    }
    if (stumbles && random() % 100 == 0) start += double(random() % 16'000);
    next = std::max(next, uint64_t(std::ceil((ready - start) * perSecond / 1e6)));
    given[std::max(next, screen.beatFor(int64_t(stamp), int64_t(ready)))] = frame;
  }
  return int(kProgram * 60 * kMinutes) - seen - int(given.size());
}

/** A few pictures, then one that stands for a while, again and again. The next one never waits for more than a few beats. */
void pictureComesAtOnceAfterARest(uint64_t restBeats) {
  ScreenBeat screen;
  std::minstd_rand random(5);
  const auto timeOf = [](uint64_t beat) { return int64_t(5e9 + double(beat) * 1e6 / 59.94); };
  uint64_t beat = 1;
  for (int picture = 0; picture < 300; ++picture) {
    if (picture % 3 == 0) beat += restBeats;
    const int64_t ready = timeOf(beat) + 5'000;
    const uint64_t next = std::max(beat + 1, screen.beatFor(ready - 3'000, ready));
    CHECK(next <= beat + 3);
    screen.stood(next, timeOf(next) + random() % 100);
    beat = next;
  }
}

}  // namespace

int main() {
  for (const uint64_t seconds : {1, 10, 3'600}) pictureComesAtOnceAfterARest(seconds * 60);
  for (const double perSecond : {50.0, 59.94, 59.9988, 60.0, 60.0024, 75.0, 119.88, 144.0}) {
    const int lost = framesLost(perSecond);
    const double unavoidable = std::max(0.0, kProgram - perSecond) * 60 * kMinutes;
    std::printf("window: of ten minutes on a screen of %g a second %d frames were lost, %g of them had no beat\n", perSecond, lost,
                unavoidable);
    // Twelve hiccups of the program cost some frames each.
    CHECK(lost <= unavoidable + 12 * 5);
  }
  framesLost(60, /*stumbles=*/true);
  std::puts("window: all promises kept");
}
