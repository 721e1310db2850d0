#pragma once

#include <functional>
#include <memory>
#include <string>

#include "picture/geometry.h"

namespace lyr {

struct SurfaceView {
  /** Pixels on the screen; none while nobody sees it. */
  uint32_t width = 0;
  uint32_t height = 0;
  /** Each picture in its own size instead. */
  bool ownSize = false;
  Placement placement;
  unsigned framesPerSecond = 60;
};

/**
 * A provider's pictures as a page shows them on a canvas: already of its size and in its colour order, so that the page only
 * has to put them there. Works on a thread of its own, and rests while nothing changes or the page takes no pictures.
 */
class PageSurface {
 public:
  /** `stirred` is called from another thread with every picture that comes after a rest: the page may have looked away. */
  explicit PageSurface(const std::string& path, std::function<void()> stirred = [] {});
  ~PageSurface();
  PageSurface(const PageSurface&) = delete;
  PageSurface& operator=(const PageSurface&) = delete;

  void show(const std::string& provider, const SurfaceView& view);
  /** Pictures painted so far. */
  uint64_t painted() const;

 private:
  struct Work;
  std::shared_ptr<Work> work_;
};

}  // namespace lyr
