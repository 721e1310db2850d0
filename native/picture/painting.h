#pragma once

#include <cstdint>

#include "area.h"
#include "halving.h"
#include "image.h"
#include "pool/bands.h"

namespace lyr {

/** A picture in its place on a canvas, or only what shows around it. Rows may be painted in any order, by several threads. */
class Painting {
 public:
  /** Fills the canvas. Without `background` what lies under the picture stays. */
  Painting(const Image& image, uint64_t content, HalvedCopies& copies, const Placement& placement, bool background,
           uint32_t canvasWidth, uint32_t canvasHeight);
  /** Lies in an area, with its own background there. `opacity`: 0 to 1, of the picture. */
  Painting(const Image& image, uint64_t content, HalvedCopies& copies, const Placement& placement, const Area& area,
           double opacity = 1);
  /** An area of one colour, premultiplied. */
  Painting(const Area& area, uint32_t colour);

  /** The row as it stands in the picture, when painting it would only copy it; else nothing. */
  const uint32_t* ready(uint32_t y) const;
  /** Whether nothing that lies below shows between two places of the row. */
  bool covers(uint32_t y, int64_t from, int64_t to) const;
  /** Whether some rows show anything of these bands of the picture; rather too often than not. */
  bool shows(uint32_t top, uint32_t bottom, Bands bands) const;
  /** Paints over what the row shows. */
  void paint(uint32_t y, uint32_t* row) const;

 private:
  void fill(uint32_t y, uint32_t* row) const;
  void paintStraight(uint32_t y, uint32_t* row) const;
  void paintSampled(uint32_t y, uint32_t* row) const;
  /** `count` pixels from a place of the picture on. */
  void sampleUpright(double u, double v, uint32_t* sampled, size_t count) const;
  void sampleTurned(double u, double v, uint32_t* sampled, size_t count) const;
  uint32_t sampleClamped(double u, double v) const;

  /** Shows nothing while its projection is not visible. */
  Image image_;
  /** Of the picture as it was given. */
  uint32_t height_ = 0;
  HalvedRows rows_;
  Projection projection_;
  Opening opening_;
  uint32_t background_;
  /** Out of 256. */
  unsigned opacity_ = 256;
  /** Every canvas pixel is one pixel of the picture, moved by whole steps. */
  bool straight_ = false;
  int64_t shiftX_ = 0, shiftY_ = 0;
};

}  // namespace lyr
