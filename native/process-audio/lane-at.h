#pragma once

#include <memory>

#include "node/texture.h"
#include "page-lane.h"

namespace lyr {

/** The place for sound that a page has named. */
inline std::unique_ptr<PageLane> laneAt(const Napi::Value& named) {
  const auto place = named.As<Napi::Object>();
  const auto number = [&](const char* name, int64_t highest) { return uint32_t(wholeNumber(place.Get(name), 0, highest, name)); };
  return std::make_unique<PageLane>(place.Get("path").ToString(), place.Get("mark").ToString(),
                                    number("lane", PageLane::kLanes - 1), number("claim", UINT32_MAX));
}

}  // namespace lyr
