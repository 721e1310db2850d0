#include "halving.h"

#include <algorithm>
#include <array>

#include "kernels.h"

namespace lyr {
namespace {

/** Nothing is shown smaller than this. */
constexpr uint32_t kSmallestSide = 64;

const uint32_t* rowOf(const Image& image, uint32_t y) {
  return reinterpret_cast<const uint32_t*>(image.pixels + size_t{y} * image.stride);
}

/** Halves two rows of `from` for each row of `to`. */
void halveAll(const Image& from, uint8_t* to, size_t stride) {
  for (uint32_t y = 0; y < from.height / 2; ++y)
    kernels().halve(reinterpret_cast<uint32_t*>(to + size_t{y} * stride), rowOf(from, 2 * y), rowOf(from, 2 * y + 1),
                    from.width / 2);
}

void halveRow(uint32_t* target, const Image& image, uint32_t times, uint32_t y, uint32_t from, uint32_t count) {
  if (times == 1) {
    kernels().halve(target, rowOf(image, 2 * y) + 2 * from, rowOf(image, 2 * y + 1) + 2 * from, count);
    return;
  }
  thread_local std::array<std::vector<uint32_t>, 16> scratch;
  std::vector<uint32_t>& rows = scratch[times];
  rows.resize(size_t{4} * count);
  for (uint32_t line = 0; line < 2; ++line)
    halveRow(&rows[size_t{2} * count * line], image, times - 1, 2 * y + line, 2 * from, 2 * count);
  kernels().halve(target, &rows[0], &rows[size_t{2} * count], count);
}

struct CachedRow {
  uint64_t serial = 0;
  uint32_t y = 0, from = 0, count = 0;
  std::vector<uint32_t> pixels;
};

}  // namespace

uint32_t usefulHalves(uint32_t width, uint32_t height) {
  uint32_t halves = 0;
  while (halves < kMaxHalves && std::min(width, height) >> (halves + 1) >= kSmallestSide) ++halves;
  return halves;
}

void writeHalves(const Image& picture) {
  for (Image from = picture; from.halves > 0; from = from.half())
    halveAll(from, const_cast<uint8_t*>(from.half().pixels), from.half().stride);
}

Image HalvedCopies::reduce(const Image& image, double factor, uint64_t content) {
  if (content != content_) ready_ = 0;
  content_ = content;
  Image result = image;
  for (size_t level = 0; factor > 2.001 && result.width >= 4 && result.height >= 4; ++level, factor /= 2) {
    const uint32_t width = result.width / 2, height = result.height / 2;
    if (levels_.size() == level) levels_.emplace_back();
    std::vector<uint32_t>& copy = levels_[level];
    const size_t stride = size_t{width} * 4;
    if (level >= ready_) {
      copy.resize(size_t{width} * height);
      halveAll(result, reinterpret_cast<uint8_t*>(copy.data()), stride);
      ready_ = level + 1;
    }
    result = {reinterpret_cast<const uint8_t*>(copy.data()), stride, width, height, image.opaque};
  }
  return result;
}

std::atomic<uint64_t> HalvedRows::lastSerial{0};

const uint32_t* HalvedRows::row(uint32_t y, uint32_t from, uint32_t count) const {
  if (times_ == 0) return rowOf(image_, y) + from;
  // A picture is read row by row, two neighbours at a time, and the lower one is mostly the next upper one.
  thread_local std::array<CachedRow, 64> cache;
  CachedRow& cached = cache[(serial_ * 2 + (y & 1)) % cache.size()];
  if (cached.serial != serial_ || cached.y != y || cached.from != from || cached.count != count) {
    cached.pixels.resize(count);
    halveRow(cached.pixels.data(), image_, times_, y, from, count);
    cached.serial = serial_;
    cached.y = y;
    cached.from = from;
    cached.count = count;
  }
  return cached.pixels.data();
}

}  // namespace lyr
