#pragma once

#include <memory>
#include <string>

#include "screen-pictures.h"

namespace lyr {

/**
 * What happens in a window or on a part of the screen, as a frame provider. Works on a thread of its own that sleeps while
 * nothing is drawn. The last picture stays when the window is minimised or closed.
 */
class Grabber {
 public:
  struct Status {
    uint64_t frames = 0;
    /** Why no more pictures will come; empty while they may. */
    std::string failure;
  };

  Grabber(const std::string& display, const CapturedPlace& place, unsigned framesPerSecond);
  ~Grabber();
  Grabber(const Grabber&) = delete;
  Grabber& operator=(const Grabber&) = delete;

  std::string handle() const;
  void setFrameRate(unsigned framesPerSecond);
  /** A part of the screen that has moved. */
  void move(const CapturedPlace& place);
  Status status() const;

 private:
  struct Work;
  std::shared_ptr<Work> work_;
};

}  // namespace lyr
