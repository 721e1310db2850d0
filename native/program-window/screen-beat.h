#pragma once

#include <cstdint>

namespace lyr {

/**
 * The rhythm in which a screen shows pictures, learnt from those that stood on it. It deals the frames of a program out to the
 * screen's beats: of the same pace each gets one beat, however the two tremble; of another pace as few as possible are shown
 * twice or not at all. All times in microseconds.
 */
class ScreenBeat {
 public:
  /** A picture stood on the screen at that beat. */
  void stood(uint64_t beat, int64_t time);
  /** The beat for a frame stamped `timestamp`, ready `now`. 0: the next one, while nothing is known and after a rest. */
  uint64_t beatFor(int64_t timestamp, int64_t now);
  /** 0 until it is known. */
  double perSecond() const { return period_ > 0 ? 1e6 / period_ : 0; }

 private:
  uint64_t dueBeat(int64_t timestamp, int64_t now);

  double period_ = 0;
  /** The beat that the last frame got, if it got one. */
  uint64_t given_ = 0;
  /** A beat and its time, evened out. */
  uint64_t beat_ = 0;
  double time_ = 0;
  /** How long after their stamps frames are ready; hiccups don't count. */
  double delay_ = 0;
  /** How many beats after it was due the last frame got its own: 0 to 1, and a little more before one is left out. */
  double slack_ = 0.5;
};

}  // namespace lyr
