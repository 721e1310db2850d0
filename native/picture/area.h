#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "geometry.h"

namespace lyr {

/** In percent of what it lies in. */
struct Box {
  double x = 0, y = 0, width = 100, height = 100;
};

/** The pixels of one row that show something: fully between `wholeFrom` and `wholeTo`, at the edges only a little of it. */
struct Span {
  int64_t from = 0, wholeFrom = 0, wholeTo = 0, to = 0;
};

/** What of a canvas can be seen through some windows, turned or not. */
struct Opening {
  int64_t left = 0, top = 0, right = 0, bottom = 0;
  /** Those that are no whole pixels of the canvas. */
  std::vector<Projection> cuts;

  /** `picture` cuts as well, if there is one. */
  Span at(uint32_t y, const Projection* picture = nullptr) const;
  /** How much of an edge pixel is covered, from 0 to 1. */
  double coverage(int64_t x, uint32_t y, const Projection* picture = nullptr) const;
};

/** A space that things are laid out in: the canvas itself, a window on it, or a composition in such a window. */
class Area {
 public:
  /** The canvas, shrunk or grown about its centre with everything on it. */
  Area(uint32_t canvasWidth, uint32_t canvasHeight, double zoom = 1);

  Area window(const Box& box) const;
  /** A composition that lies here like a picture of 16:9, or takes the shape of this space when it is stretched. */
  Area composition(const Placement& placement) const;
  Projection picture(const Placement& placement, double width, double height) const;
  const Opening& opening() const { return opening_; }

 private:
  std::pair<double, double> stretched(const Placement& placement) const;
  void narrow(double left, double top, double right, double bottom);

  /** Leads from the canvas into this space. */
  Projection map_;
  double width_, height_;
  Opening opening_;
};

}  // namespace lyr
