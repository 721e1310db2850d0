#pragma once

#include <cstdint>
#include <utility>
#include <vector>

#include "painting.h"

namespace lyr {

/** A still overlay made ready for its canvas once, since it is laid over every frame: most of it shows nothing. */
class Plate {
 public:
  Plate(const Image& overlay, uint64_t content, uint32_t width, uint32_t height);

  bool fits(uint64_t content, uint32_t width, uint32_t height) const {
    return content == content_ && width == width_ && height == height_;
  }
  void lay(uint32_t y, uint32_t* row) const;

 private:
  uint64_t content_;
  uint32_t width_, height_;
  /** For each row, where its visible pixels begin and end, and where they stand in `pixels_`. */
  struct Row {
    uint32_t from, to;
    size_t at;
  };
  std::vector<Row> rows_;
  std::vector<uint32_t> pixels_;
};

}  // namespace lyr
