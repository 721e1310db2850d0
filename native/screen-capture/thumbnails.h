#pragma once

#include <string>
#include <vector>

#include "screen-pictures.h"

namespace lyr {

/** A small picture of a window or of a part of the screen as a PNG file, at most that wide. Empty when there is none. */
std::vector<uint8_t> readThumbnail(const std::string& display, const CapturedPlace& place, uint32_t width);

}  // namespace lyr
