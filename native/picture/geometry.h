#pragma once

#include <cstdint>
#include <optional>

namespace lyr {

enum class Fit { contain, cover, stretch };

/** How a picture covers a window of a composition. */
struct WindowView {
  double scale = 100, panX = 0, panY = 0;
};

/** How a material lies on the canvas. Percent throughout, as in its settings; the same drawing as on the pages. */
struct Placement {
  Fit fit = Fit::contain;
  double cropTop = 0, cropRight = 0, cropBottom = 0, cropLeft = 0;
  double scale = 100, stretchX = 100, stretchY = 100;
  double offsetX = 0, offsetY = 0;
  /** Degrees, clockwise. */
  double rotate = 0;
  /** What shows around the picture, premultiplied. */
  uint32_t background = 0xff000000;
  /** In a window of a composition: what is left after the crop covers it. */
  std::optional<WindowView> window = {};
};

/** Where a picture's pixels land: u = xx x + xy y + x0 and v = yx x + yy y + y0 lead from the canvas into the picture. */
struct Projection {
  /** False: nothing of the picture shows. */
  bool visible = false;
  double xx = 0, xy = 0, x0 = 0;
  double yx = 0, yy = 0, y0 = 0;
  /** The part of the picture that shows, in its own pixels. */
  double left = 0, top = 0, right = 0, bottom = 0;

  /** The same for places that `first` leads to. */
  Projection after(const Projection& first) const;
  /** Neither turned nor mirrored. */
  bool isUpright() const { return xy == 0 && yx == 0 && xx > 0 && yy > 0; }
};

Projection project(const Placement& placement, double width, double height, double canvasWidth, double canvasHeight);

}  // namespace lyr
