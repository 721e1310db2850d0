#pragma once

#include <atomic>
#include <cstdint>
#include <vector>

#include "image.h"

namespace lyr {

/**
 * Shrinking further than to half from the full size would step over pixels and flicker, so pictures are halved first, each
 * pixel the mean of four.
 */

/** How many halvings a picture has use for: none of them makes it smaller than it is wanted anywhere. */
uint32_t usefulHalves(uint32_t width, uint32_t height);
/** Writes the smaller copies that `picture.halves` promises. */
void writeHalves(const Image& picture);

/** Whole smaller copies, for pictures that are read in every direction. Kept between frames: a still is halved once. */
class HalvedCopies {
 public:
  /** `content` tells whether the picture is the one of the last call. */
  Image reduce(const Image& image, double factor, uint64_t content);

 private:
  uint64_t content_ = 0;
  std::vector<std::vector<uint32_t>> levels_;
  size_t ready_ = 0;
};

/** Rows of a picture halved some times, made when they are wanted and only as wide as that. For any number of threads. */
class HalvedRows {
 public:
  HalvedRows() = default;
  HalvedRows(const Image& image, uint32_t times) : image_(image), times_(times), serial_(++lastSerial) {}

  /** The pixels from `from` on. They stay until this thread has asked for two rows more. */
  const uint32_t* row(uint32_t y, uint32_t from, uint32_t count) const;

 private:
  static std::atomic<uint64_t> lastSerial;

  Image image_;
  uint32_t times_ = 0;
  uint64_t serial_ = 0;
};

}  // namespace lyr
