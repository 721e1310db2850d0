// Reads the strip below a composition page's picture that tells which composition it shows.
#include <optional>
#include <string>

#include "node/background.h"
#include "node/texture.h"

using namespace lyr;

namespace {

constexpr uint32_t kBits = 64;

/** 64 pixels, the lowest bit first, white for 1; then the same bits inverted. Anything else is no tag. */
std::optional<uint64_t> tagAt(const FrameLease& picture, uint32_t x, uint32_t y) {
  if (!picture || y >= picture.height() || picture.width() < 2 * kBits || x > picture.width() - 2 * kBits) return std::nullopt;
  const uint8_t* strip = picture.row(y) + size_t{x} * 4;
  const auto bright = [&](uint32_t pixel) { return strip[pixel * 4] + strip[pixel * 4 + 1] + strip[pixel * 4 + 2] > 3 * 127; };
  uint64_t tag = 0;
  for (uint32_t bit = 0; bit < kBits; ++bit) {
    if (bright(bit) == bright(kBits + bit)) return std::nullopt;
    tag |= uint64_t{bright(bit)} << bit;
  }
  return tag;
}

/** Looks at 128 pixels, which takes less time than to ask another thread for it. */
Napi::Value readTag(const Napi::CallbackInfo& info) {
  return promised(info.Env(), [&] {
    const auto coordinate = [&](int index) { return uint32_t(wholeNumber(info[index], 0, UINT32_MAX, "coordinate")); };
    const auto tag = tagAt(FrameLease::of(surfaceOf(info[0])), coordinate(1), coordinate(2));
    if (!tag) throw CodedError("GPU_FRAME_TAG_INVALID");
    Napi::Object record = Napi::Object::New(info.Env());
    record.Set("token", std::to_string(*tag));
    return record;
  });
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("readTag", Napi::Function::New(env, readTag));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_gpu_frame_tag, init)
