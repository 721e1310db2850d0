#pragma once

#include <napi.h>

#include "picture/geometry.h"

namespace lyr {

/** Settings hold numbers, or texts that read as numbers. */
double numberOf(const Napi::Value& value, double otherwise);

/** #rgb, #rrggbb, #rrggbbaa or "transparent", premultiplied; anything else is the black of the canvas. */
uint32_t colourOf(const Napi::Value& value);

/** Reads a material's settings with its `fit`. What is missing or damaged has the value of untouched settings. */
Placement placementOf(const Napi::Value& settings);

}  // namespace lyr
