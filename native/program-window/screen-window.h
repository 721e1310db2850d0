#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "picture/geometry.h"
#include "screen-place.h"

namespace lyr {

/**
 * A window of our own on an X screen that shows one provider, above everything else and without taking a click. It is black
 * wherever it has no picture, and belongs to this process: no browser can take it along when it ends.
 */
class ScreenWindow {
 public:
  /** Throws when the screen can't take pictures out of shared memory. */
  explicit ScreenWindow(const std::string& display);
  ~ScreenWindow();
  ScreenWindow(const ScreenWindow&) = delete;
  ScreenWindow& operator=(const ScreenWindow&) = delete;

  void place(const ScreenPlace& place);
  /** An empty provider: black. */
  void show(const std::string& provider, const Placement& placement, unsigned framesPerSecond);

  struct Figures {
    /** Pictures that stood on the screen, and when the newest did, in microseconds of the media clock. */
    uint64_t shown;
    int64_t shownAt;
    /** From the stamp of a picture to its light on the screen, in microseconds. 0 until it is known. */
    int64_t delay;
    /** Nothing reaches the screen any more. */
    bool lost;
  };
  Figures figures() const;

 private:
  struct Work;
  std::shared_ptr<Work> work_;
};

}  // namespace lyr
