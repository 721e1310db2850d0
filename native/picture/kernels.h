#pragma once

#include <cstddef>
#include <cstdint>

namespace lyr {

/** A place in a picture with 32 bits behind the point: steps that add up over a row must not lead out of it. */
using Fixed = int64_t;
constexpr double kOnePixel = 4294967296.0;

/**
 * The inner loops over BGRA pixels. Compiled once for any processor and once for those with wide vectors; `kernels()` picks.
 * Weights run from 0 to 256.
 */
struct Kernels {
  /** target = from + (to - from) x weight. The target may be one of the sources. */
  void (*mix)(uint32_t* target, const uint32_t* from, const uint32_t* to, size_t count, unsigned weight);
  /** Opaque pixels, dimmed towards black. */
  void (*dim)(uint32_t* target, const uint32_t* source, size_t count, unsigned weight);
  /** Lets premultiplied pixels shine through, in place. */
  void (*fade)(uint32_t* pixels, size_t count, unsigned weight);
  /** Lays premultiplied pixels over opaque ones. */
  void (*over)(uint32_t* target, const uint32_t* source, size_t count);
  /**
   * Smoothly stretched or turned: target[i] is the source at (u + i x du, v + i x dv), counted from the centre of its first
   * pixel. Whoever calls keeps all of that inside the source.
   */
  void (*sample)(uint32_t* target, size_t count, const uint8_t* source, size_t stride, Fixed u, Fixed v, Fixed du, Fixed dv);
  /** The same along one row. */
  void (*stretch)(uint32_t* target, size_t count, const uint32_t* source, Fixed u, Fixed du);
  /** Two rows to one of half the width, each pixel the mean of four. */
  void (*halve)(uint32_t* target, const uint32_t* upper, const uint32_t* lower, size_t count);
  /** Turns straight alpha into premultiplied, in place. */
  void (*premultiply)(uint32_t* pixels, size_t count);
  /** Red and blue change places, and every pixel becomes opaque. */
  void (*swap)(uint32_t* target, const uint32_t* source, size_t count);
  /** Brightness as in high-definition video (BT.709, 16 to 235). */
  void (*luma)(uint8_t* target, const uint32_t* source, size_t count);
  /** The two colour differences that belong to it, for `count` blocks of two by two pixels. */
  void (*chroma)(uint8_t* blue, uint8_t* red, const uint32_t* upper, const uint32_t* lower, size_t count);
  const char* name;
};

const Kernels& kernels();

namespace plain {
extern const Kernels table;
}
#ifdef __x86_64__
namespace avx2 {
extern const Kernels table;
}
#endif

}  // namespace lyr
