#pragma once

#include <cstdint>
#include <vector>

#include "painting.h"

namespace lyr {

/** All that lies on a black canvas, the lowest first. Rows may be painted in any order, by several threads. */
class Canvas {
 public:
  /** `zoom` shrinks it about its centre: what was outside before stays. */
  Canvas(uint32_t width, uint32_t height, double zoom = 1) : area_(width, height, zoom), width_(width) {}

  const Area& area() const { return area_; }
  void lay(Painting painting) { paintings_.push_back(std::move(painting)); }

  /** The row as it stands in a picture, when painting it would only copy it; else nothing. */
  const uint32_t* ready(uint32_t y) const;
  void paint(uint32_t y, uint32_t* row) const;

 private:
  Area area_;
  uint32_t width_;
  std::vector<Painting> paintings_;
};

}  // namespace lyr
