#include "geometry.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace lyr {

Projection project(const Placement& placement, double width, double height, double canvasWidth, double canvasHeight) {
  // The picture's box is the canvas. The fit lays the picture into the box, the crop cuts the picture, the box cuts both.
  double stepX = width / canvasWidth, stepY = height / canvasHeight;
  if (placement.fit == Fit::contain) stepX = stepY = std::max(stepX, stepY);
  if (placement.fit == Fit::cover) stepX = stepY = std::min(stepX, stepY);
  const double boxLeft = (width - canvasWidth * stepX) / 2, boxTop = (height - canvasHeight * stepY) / 2;

  Projection result;
  result.left = std::max({0.0, boxLeft, width * placement.cropLeft / 100});
  result.top = std::max({0.0, boxTop, height * placement.cropTop / 100});
  result.right = std::min({width, width - boxLeft, width * (1 - placement.cropRight / 100)});
  result.bottom = std::min({height, height - boxTop, height * (1 - placement.cropBottom / 100)});

  // Moved by shares of the box, turned and scaled about its centre: here backwards, from the canvas into the box.
  const double scaleX = placement.scale / 100 * placement.stretchX / 100;
  const double scaleY = placement.scale / 100 * placement.stretchY / 100;
  const double angle = std::fmod(placement.rotate, 360) * std::numbers::pi / 180;
  // Quarter turns must stay exact, else a still picture would lose its sharpness.
  const bool quarter = std::fmod(placement.rotate, 90) == 0;
  const double sine = quarter ? std::round(std::sin(angle)) : std::sin(angle);
  const double cosine = quarter ? std::round(std::cos(angle)) : std::cos(angle);
  const double centreX = canvasWidth / 2, centreY = canvasHeight / 2;
  const double fromX = centreX + placement.offsetX / 100 * canvasWidth, fromY = centreY + placement.offsetY / 100 * canvasHeight;
  result.xx = cosine / scaleX * stepX;
  result.xy = sine / scaleX * stepX;
  result.yx = -sine / scaleY * stepY;
  result.yy = cosine / scaleY * stepY;
  result.x0 = centreX * stepX + boxLeft - result.xx * fromX - result.xy * fromY;
  result.y0 = centreY * stepY + boxTop - result.yx * fromX - result.yy * fromY;
  // Beyond this the picture is a speck or far away, and places in it could no longer be told from each other.
  const auto sound = [](double value) { return std::abs(value) < 1e9; };
  result.visible = result.left < result.right && result.top < result.bottom && sound(result.xx) && sound(result.xy) &&
                   sound(result.x0) && sound(result.yx) && sound(result.yy) && sound(result.y0);
  return result;
}

Projection Projection::zoomed(double factor, double canvasWidth, double canvasHeight) const {
  Projection result = *this;
  const double shiftX = canvasWidth / 2 * (1 - 1 / factor), shiftY = canvasHeight / 2 * (1 - 1 / factor);
  result.xx /= factor;
  result.xy /= factor;
  result.yx /= factor;
  result.yy /= factor;
  result.x0 += xx * shiftX + xy * shiftY;
  result.y0 += yx * shiftX + yy * shiftY;
  return result;
}

}  // namespace lyr
