#pragma once

#include <napi.h>

#include "picture/geometry.h"

namespace lyr {

/** Settings hold numbers, or texts that read as numbers. */
double numberOf(const Napi::Value& value, double otherwise);

/** Reads a material's settings with its `fit`. What is missing or damaged has the value of untouched settings. */
Placement placementOf(const Napi::Value& settings);

}  // namespace lyr
