#pragma once

#include <napi.h>

#include "pool/frame-pool.h"

namespace lyr {

/** What JavaScript calls a texture: {textureInfo, generation, topDown, release()}. Let go of when nobody has it any more. */
Napi::Object textureOf(Napi::Env env, FrameLease lease);

/** A picture, or the part of it that `textureInfo` shows. */
struct Region {
  FrameLease frame;
  uint32_t x = 0;
  uint32_t y = 0;
  uint32_t width = 0;
  uint32_t height = 0;

  const uint8_t* row(uint32_t line) const { return frame.row(y + line) + size_t{x} * 4; }
};

/** Holds what a `textureInfo` names. Throws a type error when it names nothing or more than there is. */
Region regionOf(const Napi::Value& textureInfo);
Surface surfaceOf(const Napi::Value& handle);

/** Reads a whole number of JavaScript. Throws a type error that names `what`. */
int64_t wholeNumber(const Napi::Value& value, int64_t lowest, int64_t highest, const char* what);

}  // namespace lyr
