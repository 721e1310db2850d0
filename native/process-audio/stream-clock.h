#pragma once

#include <pulse/pulseaudio.h>

#include <cstdint>
#include <deque>

namespace lyr {

/**
 * When the frames of a stream are heard, and how far the server has taken them: from what it says now and then. Times are
 * microseconds of the clock in pool/clock.h.
 */
class StreamClock {
 public:
  static constexpr uint32_t kRate = 48000;

  void learn(const pa_timing_info& info);
  /** Single values are always a little off: there must have been some. */
  bool known() const { return known_; }
  /** False while the server says nothing: nobody knows then how far it is. */
  bool isCurrent() const;
  double heardAt(int64_t frame) const { return heard_ + double(frame) * 1e6 / kRate; }
  /** The first frame that the server has not taken at that time. */
  double openAt(double time) const { return (time - taken_) * kRate / 1e6; }

 private:
  static constexpr size_t kFirst = 10, kMost = 25, kNewest = 5;

  /** Of frame 0. */
  struct Look {
    double heard;
    double taken;
  };
  double middleOf(size_t newest) const;

  std::deque<Look> looks_;
  int64_t learned_ = 0;
  bool known_ = false;
  double heard_ = 0;
  double taken_ = 0;
};

}  // namespace lyr
