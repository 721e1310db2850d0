#include "texture.h"

#include <cmath>

namespace lyr {

int64_t wholeNumber(const Napi::Value& value, int64_t lowest, int64_t highest, const char* what) {
  const double number = value.IsNumber() ? value.As<Napi::Number>().DoubleValue() : NAN;
  // Written so that a value that is no number fails too.
  if (!(number >= double(lowest) && number <= double(highest)) || number != std::floor(number))
    throw Napi::TypeError::New(value.Env(), std::string(what) + " is not a valid whole number");
  return int64_t(number);
}

namespace {

/** Pictures reach JavaScript hundreds of times a second, and JavaScript makes such records five times as fast as we could. */
constexpr char kTextureMaker[] = R"((drop) => (lease, provider, slot, content, width, height, timestamp, generation) => ({
  textureInfo: { pixelFormat: 'bgra', codedSize: { width, height }, timestamp, handle: { provider, slot, content } },
  generation,
  topDown: true,
  release: () => drop(lease),
}))";

void drop(const Napi::CallbackInfo& info) { info[0].As<Napi::External<FrameLease>>().Data()->release(); }

Napi::Function textureMaker(Napi::Env env) {
  // One for each thread of JavaScript, and like its code never taken down.
  thread_local Napi::FunctionReference* maker = nullptr;
  if (!maker) {
    const Napi::Function script = env.RunScript(kTextureMaker).As<Napi::Function>();
    maker = new Napi::FunctionReference(Napi::Persistent(script.Call({Napi::Function::New(env, drop)}).As<Napi::Function>()));
  }
  return maker->Value();
}

}  // namespace

Napi::Object textureOf(Napi::Env env, FrameLease lease) {
  const Surface surface = lease.surface();
  const uint32_t width = lease.width(), height = lease.height();
  const double timestamp = double(lease.timestamp()), generation = double(lease.generation());
  const auto held = Napi::External<FrameLease>::New(env, new FrameLease(std::move(lease)),
                                                    [](Napi::Env, FrameLease* forgotten) { delete forgotten; });
  const auto number = [&](double value) { return Napi::Number::New(env, value); };
  return textureMaker(env)
      .Call({held, Napi::String::New(env, surface.provider), number(surface.slot), number(double(surface.content)), number(width),
             number(height), number(timestamp), number(generation)})
      .As<Napi::Object>();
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
