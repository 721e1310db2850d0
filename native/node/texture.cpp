#include "texture.h"

#include <cmath>
#include <memory>

namespace lyr {

int64_t wholeNumber(const Napi::Value& value, int64_t lowest, int64_t highest, const char* what) {
  const double number = value.IsNumber() ? value.As<Napi::Number>().DoubleValue() : NAN;
  // Written so that a value that is no number fails too.
  if (!(number >= double(lowest) && number <= double(highest)) || number != std::floor(number))
    throw Napi::TypeError::New(value.Env(), std::string(what) + " is not a valid whole number");
  return int64_t(number);
}

Napi::Object textureOf(Napi::Env env, FrameLease lease) {
  const Surface surface = lease.surface();
  Napi::Object handle = Napi::Object::New(env);
  handle.Set("provider", surface.provider);
  handle.Set("slot", surface.slot);
  handle.Set("content", double(surface.content));
  Napi::Object size = Napi::Object::New(env);
  size.Set("width", lease.width());
  size.Set("height", lease.height());
  Napi::Object info = Napi::Object::New(env);
  info.Set("pixelFormat", "bgra");
  info.Set("codedSize", size);
  info.Set("timestamp", double(lease.timestamp()));
  info.Set("handle", handle);

  Napi::Object texture = Napi::Object::New(env);
  texture.Set("textureInfo", info);
  texture.Set("generation", double(lease.generation()));
  texture.Set("topDown", true);
  auto held = std::make_shared<FrameLease>(std::move(lease));
  texture.Set("release", Napi::Function::New(env, [held](const Napi::CallbackInfo&) { held->release(); }));
  return texture;
}

Surface surfaceOf(const Napi::Value& value) {
  if (!value.IsObject()) throw Napi::TypeError::New(value.Env(), "Not a picture in shared memory");
  const Napi::Object handle = value.As<Napi::Object>();
  const Napi::Value provider = handle.Get("provider");
  if (!provider.IsString()) throw Napi::TypeError::New(value.Env(), "Not a picture in shared memory");
  return {provider.As<Napi::String>(), uint32_t(wholeNumber(handle.Get("slot"), 0, kMaxSlots - 1, "slot")),
          uint64_t(wholeNumber(handle.Get("content"), 0, int64_t{1} << 53, "content"))};
}

Region regionOf(const Napi::Value& value) {
  const Napi::Env env = value.Env();
  if (!value.IsObject()) throw Napi::TypeError::New(env, "textureInfo is missing");
  const Napi::Object info = value.As<Napi::Object>();
  Region region{FrameLease::of(surfaceOf(info.Get("handle")))};
  if (!region.frame) throw Napi::Error::New(env, "FRAME_TEXTURE_GONE");
  region.width = region.frame.width();
  region.height = region.frame.height();
  const Napi::Value visible = info.Get("visibleRect");
  if (visible.IsObject()) {
    const Napi::Object rect = visible.As<Napi::Object>();
    region.x = wholeNumber(rect.Get("x"), 0, region.width - 1, "visibleRect.x");
    region.y = wholeNumber(rect.Get("y"), 0, region.height - 1, "visibleRect.y");
    region.width = wholeNumber(rect.Get("width"), 1, region.width - region.x, "visibleRect.width");
    region.height = wholeNumber(rect.Get("height"), 1, region.height - region.y, "visibleRect.height");
  }
  return region;
}

}  // namespace lyr
