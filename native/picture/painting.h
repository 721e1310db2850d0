#pragma once

#include <cstddef>
#include <cstdint>
#include <vector>

#include "geometry.h"

namespace lyr {

/** BGRA pixels somewhere in memory. */
struct Image {
  const uint8_t* pixels = nullptr;
  size_t stride = 0;
  uint32_t width = 0;
  uint32_t height = 0;
  /** Every alpha byte is 255. */
  bool opaque = false;
};

/**
 * Smaller copies of a picture, each half the size of the one before. Shrinking further than to half from the full size would
 * step over pixels and flicker. Kept between frames: a still is halved once, a video reuses the memory.
 */
class HalvedCopies {
 public:
  /** `content` tells whether the picture is the one of the last call. */
  Image reduce(const Image& image, double factor, uint64_t content);

 private:
  uint64_t content_ = 0;
  std::vector<std::vector<uint32_t>> levels_;
  size_t ready_ = 0;
};

/** A picture in its place on a canvas. Rows may be painted in any order, by several threads. */
class Painting {
 public:
  /** Without `background` what lies under the picture stays. `zoom` shrinks the whole canvas about its centre. */
  Painting(const Image& image, uint64_t content, HalvedCopies& copies, const Placement& placement, bool background,
           uint32_t canvasWidth, uint32_t canvasHeight, double zoom = 1);

  /** The row as it stands in the picture, when painting it would only copy it; else nothing. */
  const uint32_t* ready(uint32_t y) const;
  /** Paints over what the row shows. */
  void paint(uint32_t y, uint32_t* row) const;

 private:
  void paintStraight(uint32_t y, uint32_t* row) const;
  void paintSampled(uint32_t y, uint32_t* row) const;
  uint32_t* sampleRow(double startU, double startV, int64_t from, int64_t to) const;
  uint32_t sampleClamped(double u, double v) const;

  Image image_;
  Projection projection_;
  uint32_t canvasWidth_;
  bool background_;
  uint32_t backgroundColour_;
  /** The canvas after the zoom, in whole pixels: nothing is painted outside. */
  int64_t left_, top_, right_, bottom_;
  /** Every canvas pixel is one pixel of the picture, moved by whole steps. */
  bool straight_;
  int64_t shiftX_ = 0, shiftY_ = 0;
};

}  // namespace lyr
