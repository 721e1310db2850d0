#pragma once

#include <cstddef>
#include <cstdint>

#include "pool/frame-lease.h"

namespace lyr {

/** BGRA pixels somewhere in memory. */
struct Image {
  const uint8_t* pixels = nullptr;
  size_t stride = 0;
  uint32_t width = 0;
  uint32_t height = 0;
  /** Every alpha byte is 255. */
  bool opaque = false;
  /** Smaller copies that lie behind it, each half the size of the one before. */
  uint32_t halves = 0;

  /** The first of them. */
  Image half() const { return {pixels + stride * height, strideOf(width / 2), width / 2, height / 2, opaque, halves - 1}; }
};

inline Image imageOf(const FrameLease& frame) {
  return {frame.pixels(), frame.stride(), frame.width(), frame.height(), frame.opaque(), frame.halves()};
}

}  // namespace lyr
