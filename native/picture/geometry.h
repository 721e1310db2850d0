#pragma once

#include <cstdint>

namespace lyr {

enum class Fit { contain, cover, stretch };

/** How a material lies on the canvas. Percent throughout, as in its settings; the same drawing as on the pages. */
struct Placement {
  Fit fit = Fit::contain;
  double cropTop = 0, cropRight = 0, cropBottom = 0, cropLeft = 0;
  double scale = 100, stretchX = 100, stretchY = 100;
  double offsetX = 0, offsetY = 0;
  /** Degrees, clockwise. */
  double rotate = 0;
  /** What shows around the picture: premultiplied, laid over black. */
  uint32_t background = 0xff000000;
};

/** Where a picture's pixels land: u = xx x + xy y + x0 and v = yx x + yy y + y0 lead from the canvas into the picture. */
struct Projection {
  /** False: nothing of the picture shows. */
  bool visible = false;
  double xx = 0, xy = 0, x0 = 0;
  double yx = 0, yy = 0, y0 = 0;
  /** The part of the picture that shows, in its own pixels. */
  double left = 0, top = 0, right = 0, bottom = 0;

  /** The canvas, shrunk or grown about its centre, with this picture on it. */
  Projection zoomed(double factor, double canvasWidth, double canvasHeight) const;
};

Projection project(const Placement& placement, double width, double height, double canvasWidth, double canvasHeight);

}  // namespace lyr
