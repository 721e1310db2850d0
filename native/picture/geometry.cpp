#include "geometry.h"

#include <algorithm>
#include <cmath>
#include <initializer_list>
#include <numbers>

namespace lyr {
namespace {

/** A picture before it is moved, turned and scaled. */
struct Layout {
  /** Pixels of the picture for one of the canvas. */
  double stepX, stepY;
  /** The place that stays where it is when the picture turns and grows, in its own pixels and on the canvas. */
  double fixedU, fixedV, fixedX, fixedY;
  /** The size whose shares it is moved by. */
  double width, height;
};

/** The picture's box is the canvas, and the fit lays the picture into it. */
Layout fitted(const Placement& placement, double width, double height, double canvasWidth, double canvasHeight) {
  double stepX = width / canvasWidth, stepY = height / canvasHeight;
  if (placement.fit == Fit::contain) stepX = stepY = std::max(stepX, stepY);
  if (placement.fit == Fit::cover) stepX = stepY = std::min(stepX, stepY);
  return {stepX, stepY, width / 2, height / 2, canvasWidth / 2, canvasHeight / 2, canvasWidth, canvasHeight};
}

/** The picture is as large as what is left of it after the crop needs to cover the window. */
Layout covering(const Placement& placement, double width, double height, double canvasWidth, double canvasHeight) {
  const auto [scale, panX, panY] = *placement.window;
  const double acrossX = (100 - placement.cropLeft - placement.cropRight) / 100;
  const double acrossY = (100 - placement.cropTop - placement.cropBottom) / 100;
  double scaleX = canvasWidth / (width * acrossX) * scale / 100, scaleY = canvasHeight / (height * acrossY) * scale / 100;
  if (placement.fit != Fit::stretch) scaleX = scaleY = std::max(scaleX, scaleY);
  return {1 / scaleX,
          1 / scaleY,
          width * (placement.cropLeft / 100 + acrossX / 2),
          height * (placement.cropTop / 100 + acrossY / 2),
          canvasWidth * (0.5 + panX / 100),
          canvasHeight * (0.5 + panY / 100),
          width * scaleX,
          height * scaleY};
}

/** Beyond this a picture is a speck or far away, and places in it could no longer be told from each other. */
bool isSound(const Projection& projection) {
  const auto& [visible, xx, xy, x0, yx, yy, y0, left, top, right, bottom] = projection;
  return std::ranges::all_of(std::initializer_list<double>{xx, xy, x0, yx, yy, y0}, [](double value) { return std::abs(value) < 1e9; });
}

}  // namespace

Projection project(const Placement& placement, double width, double height, double canvasWidth, double canvasHeight) {
  const Layout layout = (placement.window ? covering : fitted)(placement, width, height, canvasWidth, canvasHeight);
  Projection result;
  result.left = width * placement.cropLeft / 100;
  result.top = height * placement.cropTop / 100;
  result.right = width * (1 - placement.cropRight / 100);
  result.bottom = height * (1 - placement.cropBottom / 100);
  if (!placement.window) {
    // The box cuts what stands out of it before it is turned.
    const double boxLeft = (width - canvasWidth * layout.stepX) / 2, boxTop = (height - canvasHeight * layout.stepY) / 2;
    result.left = std::max({0.0, boxLeft, result.left});
    result.top = std::max({0.0, boxTop, result.top});
    result.right = std::min({width, width - boxLeft, result.right});
    result.bottom = std::min({height, height - boxTop, result.bottom});
  }

  // Moved by shares of its size, turned and scaled about its fixed place: here backwards, from the canvas into the picture.
  const double scaleX = placement.scale / 100 * placement.stretchX / 100;
  const double scaleY = placement.scale / 100 * placement.stretchY / 100;
  const double angle = std::fmod(placement.rotate, 360) * std::numbers::pi / 180;
  // Quarter turns must stay exact, else a still picture would lose its sharpness.
  const bool quarter = std::fmod(placement.rotate, 90) == 0;
  const double sine = quarter ? std::round(std::sin(angle)) : std::sin(angle);
  const double cosine = quarter ? std::round(std::cos(angle)) : std::cos(angle);
  const double fromX = layout.fixedX + placement.offsetX / 100 * layout.width;
  const double fromY = layout.fixedY + placement.offsetY / 100 * layout.height;
  result.xx = cosine / scaleX * layout.stepX;
  result.xy = sine / scaleX * layout.stepX;
  result.yx = -sine / scaleY * layout.stepY;
  result.yy = cosine / scaleY * layout.stepY;
  result.x0 = layout.fixedU - result.xx * fromX - result.xy * fromY;
  result.y0 = layout.fixedV - result.yx * fromX - result.yy * fromY;
  result.visible = isSound(result) && result.left < result.right && result.top < result.bottom;
  return result;
}

Projection Projection::after(const Projection& first) const {
  Projection result = *this;
  result.xx = xx * first.xx + xy * first.yx;
  result.xy = xx * first.xy + xy * first.yy;
  result.x0 = xx * first.x0 + xy * first.y0 + x0;
  result.yx = yx * first.xx + yy * first.yx;
  result.yy = yx * first.xy + yy * first.yy;
  result.y0 = yx * first.x0 + yy * first.y0 + y0;
  result.visible = visible && isSound(result);
  return result;
}

}  // namespace lyr
