#include "plate.h"

#include <algorithm>

#include "kernels.h"

namespace lyr {

Plate::Plate(const Image& overlay, uint64_t content, uint32_t width, uint32_t height)
    : content_(content), width_(width), height_(height) {
  HalvedCopies copies;
  const Painting painting(overlay, content, copies, {.fit = Fit::stretch}, false, width, height);
  std::vector<uint32_t> row(width);
  const auto visible = [](uint32_t pixel) { return pixel != 0; };
  for (uint32_t y = 0; y < height; ++y) {
    std::ranges::fill(row, 0);
    painting.paint(y, row.data());
    const auto from = std::ranges::find_if(row, visible);
    const auto to = std::find_if(row.rbegin(), std::make_reverse_iterator(from), visible).base();
    rows_.push_back({uint32_t(from - row.begin()), uint32_t(to - row.begin()), pixels_.size()});
    pixels_.insert(pixels_.end(), from, to);
  }
}

void Plate::lay(uint32_t y, uint32_t* row) const {
  const Row& visible = rows_[y];
  if (visible.from < visible.to) kernels().over(row + visible.from, &pixels_[visible.at], visible.to - visible.from);
}

}  // namespace lyr
