#pragma once

#include <cstdint>

namespace lyr {

/** In pixels of the whole screen. */
struct ScreenPlace {
  int32_t x = 0, y = 0;
  uint32_t width = 0, height = 0;

  bool operator==(const ScreenPlace&) const = default;
};

}  // namespace lyr
