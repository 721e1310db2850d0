#include "canvas.h"

#include <algorithm>

namespace lyr {

const uint32_t* Canvas::ready(uint32_t y) const {
  return !paintings_.empty() && paintings_.back().covers(y, 0, width_) ? paintings_.back().ready(y) : nullptr;
}

void Canvas::paint(uint32_t y, uint32_t* row) const {
  const Opening& opening = area_.opening();
  if (y < opening.top || y >= opening.bottom || opening.left >= opening.right) return;
  // What is hidden in this row needs no painting.
  const auto hides = [&](const Painting& painting) { return painting.covers(y, opening.left, opening.right); };
  const auto highest = std::find_if(paintings_.rbegin(), paintings_.rend(), hides);
  if (highest == paintings_.rend()) std::fill(row + opening.left, row + opening.right, 0xff000000);
  for (auto painting = highest == paintings_.rend() ? paintings_.begin() : highest.base() - 1; painting != paintings_.end(); ++painting)
    painting->paint(y, row);
}

}  // namespace lyr
