#pragma once

#include <atomic>
#include <memory>
#include <string>

#include "exchange.h"
#include "pool/frame-pool.h"

namespace lyr {

/**
 * What a page paints, as a frame provider. A page paints only when something changed. The thread behind it sleeps until the
 * page has written.
 */
class PaintedPage {
 public:
  /**
   * `opaque`: the page promises that nothing shines through. `steady`: its last picture is shown again at the wanted rate while
   * nothing changes, for those who count frames; for all others now and then is enough.
   */
  PaintedPage(const std::string& path, unsigned framesPerSecond, bool opaque, bool steady);
  ~PaintedPage();
  PaintedPage(const PaintedPage&) = delete;
  PaintedPage& operator=(const PaintedPage&) = delete;

  std::string handle() const;
  void setFrameRate(unsigned framesPerSecond);

 private:
  struct Work;
  std::shared_ptr<Work> work_;
};

}  // namespace lyr
