#include "area.h"

#include <algorithm>
#include <cmath>

#include "range.h"

namespace lyr {
namespace {

constexpr double kCompositionWidth = 1920, kCompositionHeight = 1080;

template <class Visit>
void forEachCut(const std::vector<Projection>& cuts, const Projection* picture, Visit visit) {
  for (const Projection& cut : cuts) visit(cut);
  if (picture) visit(*picture);
}

}  // namespace

Span Opening::at(uint32_t y, const Projection* picture) const {
  if (y < top || y >= bottom || left >= right) return {};
  Range touched, whole;
  forEachCut(cuts, picture, [&](const Projection& p) {
    const double startU = p.xx / 2 + p.xy * (y + 0.5) + p.x0, startV = p.yx / 2 + p.yy * (y + 0.5) + p.y0;
    const double stepU = std::hypot(p.xx, p.xy), stepV = std::hypot(p.yx, p.yy);
    // A pixel counts by how much of it is covered: pixels up to half a step outside show a little.
    const auto within = [&](Range& range, double margin) {
      range.meet(solve(p.xx, startU, p.left + margin * stepU, p.right - margin * stepU));
      range.meet(solve(p.yx, startV, p.top + margin * stepV, p.bottom - margin * stepV));
    };
    within(touched, -0.5);
    within(whole, 0.5 - 1e-6);
  });
  const auto [from, to] = touched.pixelsWithin(left, right);
  const auto [wholeFrom, wholeTo] = whole.pixelsWithin(from, to);
  return {from, wholeFrom, wholeTo, to};
}

double Opening::coverage(int64_t x, uint32_t y, const Projection* picture) const {
  double coverage = 1;
  forEachCut(cuts, picture, [&](const Projection& p) {
    const double u = p.xx * (x + 0.5) + p.xy * (y + 0.5) + p.x0, v = p.yx * (x + 0.5) + p.yy * (y + 0.5) + p.y0;
    const double stepU = std::hypot(p.xx, p.xy), stepV = std::hypot(p.yx, p.yy);
    const auto share = [](double inside, double step) { return std::clamp(inside / step + 0.5, 0.0, 1.0); };
    coverage *= share(u - p.left, stepU) * share(p.right - u, stepU) * share(v - p.top, stepV) * share(p.bottom - v, stepV);
  });
  return coverage;
}

Area::Area(uint32_t canvasWidth, uint32_t canvasHeight, double zoom) : width_(canvasWidth), height_(canvasHeight) {
  opening_.left = std::lround(width_ * (1 - zoom) / 2);
  opening_.top = std::lround(height_ * (1 - zoom) / 2);
  opening_.right = canvasWidth - opening_.left;
  opening_.bottom = canvasHeight - opening_.top;
  // It fills whole pixels, so that no dark line surrounds it on its way.
  map_.visible = true;
  map_.xx = width_ / double(opening_.right - opening_.left);
  map_.yy = height_ / double(opening_.bottom - opening_.top);
  map_.x0 = -double(opening_.left) * map_.xx;
  map_.y0 = -double(opening_.top) * map_.yy;
}

/** Lets nothing be seen outside a rectangle of this space. */
void Area::narrow(double left, double top, double right, double bottom) {
  if (map_.isUpright()) {
    const auto place = [](double value, double step, double start) {
      return std::llround(std::clamp((value - start) / step, -1e9, 1e9));
    };
    opening_.left = std::max<int64_t>(opening_.left, place(left, map_.xx, map_.x0));
    opening_.top = std::max<int64_t>(opening_.top, place(top, map_.yy, map_.y0));
    opening_.right = std::min<int64_t>(opening_.right, place(right, map_.xx, map_.x0));
    opening_.bottom = std::min<int64_t>(opening_.bottom, place(bottom, map_.yy, map_.y0));
    return;
  }
  Projection cut = map_;
  cut.left = left;
  cut.top = top;
  cut.right = right;
  cut.bottom = bottom;
  opening_.cuts.push_back(cut);
}

Area Area::window(const Box& box) const {
  double left = width_ * box.x / 100, right = left + width_ * box.width / 100;
  double top = height_ * box.y / 100, bottom = top + height_ * box.height / 100;
  if (map_.isUpright()) {
    // Whole pixels, as the pages do it: neighbours leave no gap, and nothing is blurred for a fraction of one.
    const auto snap = [](double& value, double step, double start) { value = std::round((value - start) / step) * step + start; };
    snap(left, map_.xx, map_.x0);
    snap(right, map_.xx, map_.x0);
    snap(top, map_.yy, map_.y0);
    snap(bottom, map_.yy, map_.y0);
  }
  Area window = *this;
  window.narrow(left, top, right, bottom);
  window.map_.x0 -= left;
  window.map_.y0 -= top;
  window.width_ = right - left;
  window.height_ = bottom - top;
  return window;
}

/** The composition takes the shape of its place; what lies in it keeps its own. */
std::pair<double, double> Area::stretched(const Placement& placement) const {
  if (!placement.window) return {width_, height_};
  const auto seen = [](double before, double after) { return std::max(0.01, (100 - before - after) / 100); };
  return {width_ / seen(placement.cropLeft, placement.cropRight), height_ / seen(placement.cropTop, placement.cropBottom)};
}

Area Area::composition(const Placement& placement) const {
  Area composition = *this;
  const auto [width, height] = placement.fit == Fit::stretch ? stretched(placement) : std::pair(kCompositionWidth, kCompositionHeight);
  const Projection map = picture(placement, width, height);
  if (!map.visible) {
    composition.opening_.right = composition.opening_.left;
    return composition;
  }
  composition.map_ = map;
  composition.width_ = width;
  composition.height_ = height;
  composition.narrow(map.left, map.top, map.right, map.bottom);
  return composition;
}

Projection Area::picture(const Placement& placement, double width, double height) const {
  return project(placement, width, height, width_, height_).after(map_);
}

}  // namespace lyr
