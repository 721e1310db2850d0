#include "painting.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <utility>

#include "kernels.h"

namespace lyr {
namespace {

struct Range {
  double from, to;
  void meet(const Range& other) {
    from = std::max(from, other.from);
    to = std::min(to, other.to);
  }
  /** The pixels of low to high (without high) whose places lie in the range; empty where it would begin. */
  std::pair<int64_t, int64_t> pixelsWithin(int64_t low, int64_t high) const {
    const int64_t first = std::clamp(int64_t(std::ceil(std::clamp(from, -1e9, 1e9))), low, high);
    const int64_t end = std::clamp(int64_t(std::floor(std::clamp(to, -1e9, 1e9))) + 1, low, high);
    return {first, std::max(first, end)};
  }
};

/** The x for which low <= slope x + start <= high. */
Range solve(double slope, double start, double low, double high) {
  constexpr Range everywhere{-1e9, 1e9}, nowhere{1e9, -1e9};
  // Nothing lies between the middle of the first and the last pixel of a picture that has only one.
  if (low > high) return nowhere;
  if (std::abs(slope) < 1e-12) return start >= low && start <= high ? everywhere : nowhere;
  const double a = (low - start) / slope, b = (high - start) / slope;
  return {std::min(a, b), std::max(a, b)};
}

uint32_t* scratchRow(size_t pixels) {
  thread_local std::vector<uint32_t> row;
  if (row.size() < pixels) row.resize(pixels);
  return row.data();
}

bool isWhole(double value) { return std::abs(value - std::round(value)) < 1e-6; }

}  // namespace

Image HalvedCopies::reduce(const Image& image, double factor, uint64_t content) {
  if (content != content_) ready_ = 0;
  content_ = content;
  Image result = image;
  for (size_t level = 0; factor > 2.001 && result.width >= 4 && result.height >= 4; ++level, factor /= 2) {
    const uint32_t width = result.width / 2, height = result.height / 2;
    if (levels_.size() == level) levels_.emplace_back();
    std::vector<uint32_t>& copy = levels_[level];
    if (level >= ready_) {
      copy.resize(size_t{width} * height);
      for (uint32_t y = 0; y < height; ++y) {
        const uint8_t* upper = result.pixels + size_t{2 * y} * result.stride;
        kernels().halve(&copy[size_t{y} * width], reinterpret_cast<const uint32_t*>(upper),
                        reinterpret_cast<const uint32_t*>(upper + result.stride), width);
      }
      ready_ = level + 1;
    }
    result = {reinterpret_cast<const uint8_t*>(copy.data()), size_t{width} * 4, width, height, image.opaque};
  }
  return result;
}

Painting::Painting(const Image& image, uint64_t content, HalvedCopies& copies, const Placement& placement, bool background,
                   uint32_t canvasWidth, uint32_t canvasHeight, double zoom)
    : image_(image), canvasWidth_(canvasWidth), background_(background), backgroundColour_(placement.background) {
  projection_ = project(placement, image.width, image.height, canvasWidth, canvasHeight);
  if (zoom != 1) projection_ = projection_.zoomed(zoom, canvasWidth, canvasHeight);
  left_ = std::lround(canvasWidth * (1 - zoom) / 2);
  top_ = std::lround(canvasHeight * (1 - zoom) / 2);
  right_ = canvasWidth - left_;
  bottom_ = canvasHeight - top_;

  Projection& p = projection_;
  straight_ = p.xx == 1 && p.yy == 1 && p.xy == 0 && p.yx == 0 && isWhole(p.x0) && isWhole(p.y0) && isWhole(p.left) &&
              isWhole(p.top) && isWhole(p.right) && isWhole(p.bottom);
  if (straight_) {
    shiftX_ = std::lround(p.x0);
    shiftY_ = std::lround(p.y0);
    return;
  }
  if (!p.visible) return;
  image_ = copies.reduce(image, std::min(std::hypot(p.xx, p.xy), std::hypot(p.yx, p.yy)), content);
  const double stepX = double(image_.width) / image.width, stepY = double(image_.height) / image.height;
  for (double* value : {&p.xx, &p.xy, &p.x0, &p.left, &p.right}) *value *= stepX;
  for (double* value : {&p.yx, &p.yy, &p.y0, &p.top, &p.bottom}) *value *= stepY;
}

const uint32_t* Painting::ready(uint32_t y) const {
  if (!straight_ || !projection_.visible || !image_.opaque) return nullptr;
  const int64_t v = int64_t{y} + shiftY_;
  const bool whole = v >= projection_.top && v < projection_.bottom && shiftX_ >= projection_.left &&
                     shiftX_ + canvasWidth_ <= projection_.right;
  return whole ? reinterpret_cast<const uint32_t*>(image_.pixels + size_t(v) * image_.stride) + shiftX_ : nullptr;
}

void Painting::paint(uint32_t y, uint32_t* row) const {
  if (y < top_ || y >= bottom_ || left_ >= right_) return;
  if (background_) std::fill(row + left_, row + right_, backgroundColour_);
  if (!projection_.visible) return;
  straight_ ? paintStraight(y, row) : paintSampled(y, row);
}

void Painting::paintStraight(uint32_t y, uint32_t* row) const {
  const int64_t v = int64_t{y} + shiftY_;
  if (v < projection_.top || v >= projection_.bottom) return;
  const int64_t from = std::max<int64_t>(left_, int64_t(projection_.left) - shiftX_);
  const int64_t to = std::min<int64_t>(right_, int64_t(projection_.right) - shiftX_);
  if (from >= to) return;
  const auto* source = reinterpret_cast<const uint32_t*>(image_.pixels + size_t(v) * image_.stride) + from + shiftX_;
  if (image_.opaque)
    std::memcpy(row + from, source, size_t(to - from) * 4);
  else
    kernels().over(row + from, source, size_t(to - from));
}

uint32_t Painting::sampleClamped(double u, double v) const {
  u = std::clamp(u, 0.0, image_.width - 1.0);
  v = std::clamp(v, 0.0, image_.height - 1.0);
  const uint32_t x = uint32_t(u), y = uint32_t(v);
  const uint32_t right = std::min(x + 1, image_.width - 1), below = std::min(y + 1, image_.height - 1);
  const auto at = [&](uint32_t column, uint32_t line) {
    return image_.pixels + size_t{line} * image_.stride + size_t{column} * 4;
  };
  uint32_t result = 0;
  for (int channel = 0; channel < 4; ++channel) {
    const double upper = std::lerp(at(x, y)[channel], at(right, y)[channel], u - x);
    const double lower = std::lerp(at(x, below)[channel], at(right, below)[channel], u - x);
    result |= uint32_t(std::lerp(upper, lower, v - y) + 0.5) << 8 * channel;
  }
  return result;
}

/** Samples the picture for the pixels `from` to `to` of a row on which u = xx x + startU and v = yx x + startV. */
uint32_t* Painting::sampleRow(double startU, double startV, int64_t from, int64_t to) const {
  const Projection& p = projection_;
  uint32_t* sampled = scratchRow(size_t{canvasWidth_} + image_.width);
  // Between these the four neighbours of each sampled point lie inside the picture. The few others are sampled with care.
  Range inner = solve(p.xx, startU - 0.5, 0.001, image_.width - 1.001);
  inner.meet(solve(p.yx, startV - 0.5, 0.001, image_.height - 1.001));
  const auto [innerFrom, innerTo] = inner.pixelsWithin(from, to);
  const auto carefully = [&](int64_t x) { sampled[x] = sampleClamped(p.xx * x + startU - 0.5, p.yx * x + startV - 0.5); };
  for (int64_t x = from; x < innerFrom; ++x) carefully(x);
  for (int64_t x = innerTo; x < to; ++x) carefully(x);
  if (innerFrom == innerTo) return sampled;

  const auto fixed = [](double value) { return Fixed(std::llround(value * kOnePixel)); };
  const size_t count = size_t(innerTo - innerFrom);
  const Fixed u = fixed(p.xx * innerFrom + startU - 0.5), v = fixed(p.yx * innerFrom + startV - 0.5), step = fixed(p.xx);
  if (p.yx != 0) {
    kernels().sample(sampled + innerFrom, count, image_.pixels, image_.stride, u, v, step, fixed(p.yx));
    return sampled;
  }
  // Not turned: the whole row lies between the same two rows of the picture, which are cheaper to mix first.
  const Fixed last = u + Fixed(count - 1) * step;
  const size_t leftmost = size_t(std::min(u, last) >> 32), columns = size_t(std::max(u, last) >> 32) + 2 - leftmost;
  const uint8_t* upper = image_.pixels + size_t(v >> 32) * image_.stride + leftmost * 4;
  uint32_t* mixed = sampled + canvasWidth_;
  kernels().mix(mixed, reinterpret_cast<const uint32_t*>(upper), reinterpret_cast<const uint32_t*>(upper + image_.stride),
                columns, v >> 24 & 255);
  kernels().stretch(sampled + innerFrom, count, mixed, u - (Fixed(leftmost) << 32), step);
  return sampled;
}

void Painting::paintSampled(uint32_t y, uint32_t* row) const {
  const Projection& p = projection_;
  const double startU = p.xx / 2 + p.xy * (y + 0.5) + p.x0, startV = p.yx / 2 + p.yy * (y + 0.5) + p.y0;
  const double stepU = std::hypot(p.xx, p.xy), stepV = std::hypot(p.yx, p.yy);

  // A pixel counts by how much of it the picture covers: pixels up to half a step outside show a little of it.
  const auto within = [&](double margin) {
    Range range = solve(p.xx, startU, p.left + margin * stepU, p.right - margin * stepU);
    range.meet(solve(p.yx, startV, p.top + margin * stepV, p.bottom - margin * stepV));
    return range;
  };
  const auto [from, to] = within(-0.5).pixelsWithin(left_, right_);
  if (from == to) return;
  uint32_t* sampled = sampleRow(startU, startV, from, to);

  const auto [wholeFrom, wholeTo] = within(0.5 - 1e-6).pixelsWithin(from, to);
  const auto partly = [&](int64_t x) {
    const double u = p.xx * x + startU, v = p.yx * x + startV;
    const auto share = [](double inside, double step) { return std::clamp(inside / step + 0.5, 0.0, 1.0); };
    const double coverage =
        share(u - p.left, stepU) * share(p.right - u, stepU) * share(v - p.top, stepV) * share(p.bottom - v, stepV);
    const uint32_t nothing = 0;
    kernels().mix(&sampled[x], &nothing, &sampled[x], 1, unsigned(std::lround(coverage * 256)));
    kernels().over(row + x, sampled + x, 1);
  };
  for (int64_t x = from; x < wholeFrom; ++x) partly(x);
  for (int64_t x = wholeTo; x < to; ++x) partly(x);
  if (image_.opaque)
    std::memcpy(row + wholeFrom, sampled + wholeFrom, size_t(wholeTo - wholeFrom) * 4);
  else
    kernels().over(row + wholeFrom, sampled + wholeFrom, size_t(wholeTo - wholeFrom));
}

}  // namespace lyr
