#include "painting.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <vector>

#include "kernels.h"
#include "range.h"

namespace lyr {
namespace {

uint32_t* scratchRow(size_t pixels) {
  thread_local std::vector<uint32_t> row;
  if (row.size() < pixels) row.resize(pixels);
  return row.data();
}

bool isWhole(double value) { return std::abs(value - std::round(value)) < 1e-6; }

bool isOpaque(uint32_t colour) { return colour >> 24 == 255; }

Fixed fixed(double value) { return Fixed(std::llround(value * kOnePixel)); }

}  // namespace

Painting::Painting(const Image& image, uint64_t content, HalvedCopies& copies, const Placement& placement, bool background,
                   uint32_t canvasWidth, uint32_t canvasHeight)
    : Painting(image, content, copies, placement, Area(canvasWidth, canvasHeight)) {
  // There is black below every canvas.
  background_ = background ? placement.background | 0xff000000 : 0;
}

Painting::Painting(const Area& area, uint32_t colour) : opening_(area.opening()), background_(colour) {}

Painting::Painting(const Image& image, uint64_t content, HalvedCopies& copies, const Placement& placement, const Area& area,
                   double opacity)
    : image_(image),
      height_(image.height),
      projection_(area.picture(placement, image.width, image.height)),
      opening_(area.opening()),
      background_(placement.background),
      opacity_(unsigned(std::lround(std::clamp(opacity, 0.0, 1.0) * 256))) {
  Projection& p = projection_;
  if (opacity_ == 0) p.visible = false;
  if (!p.visible) return;
  if (opacity_ != 256) image_.opaque = false;
  straight_ = opacity_ == 256 && opening_.cuts.empty() && p.xx == 1 && p.yy == 1 && p.xy == 0 && p.yx == 0 && isWhole(p.x0) &&
              isWhole(p.y0) && isWhole(p.left) && isWhole(p.top) && isWhole(p.right) && isWhole(p.bottom);
  if (straight_) {
    shiftX_ = std::lround(p.x0);
    shiftY_ = std::lround(p.y0);
    return;
  }
  double factor = std::min(std::hypot(p.xx, p.xy), std::hypot(p.yx, p.yy));
  for (; factor > 2.001 && image_.halves > 0; factor /= 2) image_ = image_.half();
  if (p.yx == 0) {
    uint32_t times = 0;
    Image small = image_;
    for (; factor > 2.001 && small.width >= 4 && small.height >= 4; factor /= 2, ++times) small.width /= 2, small.height /= 2;
    rows_ = HalvedRows(image_, times);
    image_ = small;
  } else {
    image_ = copies.reduce(image_, factor, content);
  }
  const double stepX = double(image_.width) / image.width, stepY = double(image_.height) / image.height;
  for (double* value : {&p.xx, &p.xy, &p.x0, &p.left, &p.right}) *value *= stepX;
  for (double* value : {&p.yx, &p.yy, &p.y0, &p.top, &p.bottom}) *value *= stepY;
}

bool Painting::covers(uint32_t y, int64_t from, int64_t to) const {
  if (y < opening_.top || y >= opening_.bottom || from < opening_.left || to > opening_.right) return false;
  const auto isWithin = [&](const Span& span) { return span.wholeFrom <= from && span.wholeTo >= to; };
  if (isOpaque(background_) && isWithin(opening_.at(y))) return true;
  return projection_.visible && image_.opaque && isWithin(opening_.at(y, &projection_));
}

const uint32_t* Painting::ready(uint32_t y) const {
  if (!straight_ || !image_.opaque || y < opening_.top || y >= opening_.bottom) return nullptr;
  const int64_t v = int64_t{y} + shiftY_;
  const bool whole = v >= projection_.top && v < projection_.bottom && shiftX_ + opening_.left >= projection_.left &&
                     shiftX_ + opening_.right <= projection_.right;
  return whole ? reinterpret_cast<const uint32_t*>(image_.pixels + size_t(v) * image_.stride) + shiftX_ : nullptr;
}

bool Painting::shows(uint32_t top, uint32_t bottom, Bands bands) const {
  const Projection& p = projection_;
  if (!p.visible) return false;
  if (bands == kAllBands || p.yx != 0) return true;
  const double from = p.yy * top + p.y0, to = p.yy * bottom + p.y0;
  // Two rows more on either side: each is mixed with its neighbour, and a halved picture may have lost its last row.
  const double rows = double(height_) / image_.height;
  const auto inside = [&](double row) { return uint32_t(std::clamp(row * rows, 0.0, height_ - 1.0)); };
  return (bands & bandsBetween(inside(std::min(from, to) - 2), inside(std::max(from, to) + 2) + 1, height_)) != 0;
}

void Painting::paint(uint32_t y, uint32_t* row) const {
  if (y < opening_.top || y >= opening_.bottom || opening_.left >= opening_.right) return;
  if (background_ != 0) fill(y, row);
  if (!projection_.visible) return;
  straight_ ? paintStraight(y, row) : paintSampled(y, row);
}

void Painting::fill(uint32_t y, uint32_t* row) const {
  const Span span = opening_.at(y);
  const auto partly = [&](int64_t x) {
    const uint32_t nothing = 0;
    uint32_t colour;
    kernels().mix(&colour, &nothing, &background_, 1, unsigned(std::lround(opening_.coverage(x, y) * 256)));
    kernels().over(row + x, &colour, 1);
  };
  for (int64_t x = span.from; x < span.wholeFrom; ++x) partly(x);
  for (int64_t x = span.wholeTo; x < span.to; ++x) partly(x);
  if (isOpaque(background_)) {
    std::fill(row + span.wholeFrom, row + span.wholeTo, background_);
    return;
  }
  const size_t count = size_t(span.wholeTo - span.wholeFrom);
  uint32_t* const colours = scratchRow(count);
  std::fill_n(colours, count, background_);
  kernels().over(row + span.wholeFrom, colours, count);
}

void Painting::paintStraight(uint32_t y, uint32_t* row) const {
  const int64_t v = int64_t{y} + shiftY_;
  if (v < projection_.top || v >= projection_.bottom) return;
  const int64_t from = std::max<int64_t>(opening_.left, int64_t(projection_.left) - shiftX_);
  const int64_t to = std::min<int64_t>(opening_.right, int64_t(projection_.right) - shiftX_);
  if (from >= to) return;
  const auto* source = reinterpret_cast<const uint32_t*>(image_.pixels + size_t(v) * image_.stride) + from + shiftX_;
  if (image_.opaque)
    std::memcpy(row + from, source, size_t(to - from) * 4);
  else
    kernels().over(row + from, source, size_t(to - from));
}

void Painting::paintSampled(uint32_t y, uint32_t* row) const {
  const Span span = opening_.at(y, &projection_);
  if (span.from >= span.to) return;
  const auto count = size_t(span.to - span.from);
  // Places counted from the middle of the picture's first pixel.
  const Projection& p = projection_;
  const double u = p.xx * (span.from + 0.5) + p.xy * (y + 0.5) + p.x0 - 0.5;
  const double v = p.yx * (span.from + 0.5) + p.yy * (y + 0.5) + p.y0 - 0.5;
  uint32_t* const sampled = scratchRow(count + image_.width);
  p.yx == 0 ? sampleUpright(u, v, sampled, count) : sampleTurned(u, v, sampled, count);

  row += span.from;
  const auto wholeFrom = size_t(span.wholeFrom - span.from), wholeTo = size_t(span.wholeTo - span.from);
  const uint32_t nothing = 0;
  const auto partly = [&](size_t i) {
    const double coverage = opening_.coverage(span.from + int64_t(i), y, &projection_);
    kernels().mix(&sampled[i], &nothing, &sampled[i], 1, unsigned(std::lround(coverage * opacity_)));
    kernels().over(row + i, sampled + i, 1);
  };
  for (size_t i = 0; i < wholeFrom; ++i) partly(i);
  for (size_t i = wholeTo; i < count; ++i) partly(i);
  if (opacity_ != 256) kernels().fade(sampled + wholeFrom, wholeTo - wholeFrom, opacity_);
  if (image_.opaque)
    std::memcpy(row + wholeFrom, sampled + wholeFrom, (wholeTo - wholeFrom) * 4);
  else
    kernels().over(row + wholeFrom, sampled + wholeFrom, wholeTo - wholeFrom);
}

/** The whole row lies between the same two rows of the picture, which are cheaper to mix first. */
void Painting::sampleUpright(double u, double v, uint32_t* sampled, size_t count) const {
  const double step = projection_.xx, rightmost = image_.width - 1.0;
  const double end = u + step * double(count - 1);
  const auto inside = [&](double place) { return std::clamp(place, 0.0, rightmost); };
  const auto first = uint32_t(inside(std::min(u, end)));
  const uint32_t columns = std::min(uint32_t(inside(std::max(u, end))) + 1, image_.width - 1) - first + 1;
  const Fixed down = fixed(std::clamp(v, 0.0, image_.height - 1.0));
  const auto line = uint32_t(down >> 32);
  const uint32_t* source = rows_.row(line, first, columns);
  if (const unsigned share = down >> 24 & 255; share != 0) {
    uint32_t* const mixed = sampled + count;
    kernels().mix(mixed, source, rows_.row(std::min(line + 1, image_.height - 1), first, columns), columns, share);
    source = mixed;
  }

  // Between these both neighbours of each place lie inside the picture. The few others take the pixel at the edge.
  const auto [innerFrom, innerTo] = solve(step, u, 0.001, rightmost - 0.001).pixelsWithin(0, int64_t(count));
  const auto atEdge = [&](int64_t i) {
    const double place = inside(u + step * double(i));
    const auto left = uint32_t(place);
    const uint32_t right = std::min(left + 1, image_.width - 1);
    kernels().mix(sampled + i, source + left - first, source + right - first, 1, unsigned((place - left) * 256));
  };
  for (int64_t i = 0; i < innerFrom; ++i) atEdge(i);
  for (int64_t i = innerTo; i < int64_t(count); ++i) atEdge(i);
  if (innerFrom < innerTo)
    kernels().stretch(sampled + innerFrom, size_t(innerTo - innerFrom), source,
                      fixed(u + step * double(innerFrom)) - (Fixed(first) << 32), fixed(step));
}

void Painting::sampleTurned(double u, double v, uint32_t* sampled, size_t count) const {
  const double stepU = projection_.xx, stepV = projection_.yx;
  // Between these the four neighbours of each place lie inside the picture. The few others are sampled with care.
  Range inner = solve(stepU, u, 0.001, image_.width - 1.001);
  inner.meet(solve(stepV, v, 0.001, image_.height - 1.001));
  const auto [innerFrom, innerTo] = inner.pixelsWithin(0, int64_t(count));
  const auto carefully = [&](int64_t i) { sampled[i] = sampleClamped(u + stepU * double(i), v + stepV * double(i)); };
  for (int64_t i = 0; i < innerFrom; ++i) carefully(i);
  for (int64_t i = innerTo; i < int64_t(count); ++i) carefully(i);
  if (innerFrom < innerTo)
    kernels().sample(sampled + innerFrom, size_t(innerTo - innerFrom), image_.pixels, image_.stride,
                     fixed(u + stepU * double(innerFrom)), fixed(v + stepV * double(innerFrom)), fixed(stepU), fixed(stepV));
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

}  // namespace lyr
