// Windows of other programs and whole screens, as JavaScript sees them.
#include <memory>

#include "grabber.h"
#include "node/background.h"
#include "node/texture.h"
#include "thumbnails.h"

using namespace lyr;

namespace {

unsigned rateOf(const Napi::Value& value) { return unsigned(wholeNumber(value, 1, 60, "framesPerSecond")); }

CapturedPlace placeOf(const Napi::Value& value) {
  const Napi::Object place = value.ToObject();
  const auto number = [&](const char* name, int64_t lowest, int64_t highest) {
    const Napi::Value field = place.Get(name);
    return field.IsUndefined() ? 0 : wholeNumber(field, lowest, highest, name);
  };
  const Napi::Value aspect = place.Get("aspect");
  return {.window = xcb_window_t(number("window", 0, UINT32_MAX)),
          .x = int32_t(number("x", -32768, 32767)),
          .y = int32_t(number("y", -32768, 32767)),
          .width = uint32_t(number("width", 0, 16384)),
          .height = uint32_t(number("height", 0, 16384)),
          .cropTop = uint32_t(number("cropTop", 0, 16384)),
          .aspect = aspect.IsNumber() ? aspect.As<Napi::Number>().DoubleValue() : 0};
}

Napi::Value openGrabber(const Napi::CallbackInfo& info) {
  const Napi::Env env = info.Env();
  const auto grabber =
      std::make_shared<std::unique_ptr<Grabber>>(new Grabber(info[0].ToString(), placeOf(info[1]), rateOf(info[2])));
  Napi::Object result = Napi::Object::New(env);
  result.Set("handle", (*grabber)->handle());
  result.Set("setFrameRate", Napi::Function::New(env, [grabber](const Napi::CallbackInfo& call) {
               if (*grabber) (*grabber)->setFrameRate(rateOf(call[0]));
             }));
  result.Set("move", Napi::Function::New(env, [grabber](const Napi::CallbackInfo& call) {
               if (*grabber) (*grabber)->move(placeOf(call[0]));
             }));
  result.Set("status", Napi::Function::New(env, [grabber](const Napi::CallbackInfo& call) {
               Napi::Object status = Napi::Object::New(call.Env());
               const Grabber::Status now = *grabber ? (*grabber)->status() : Grabber::Status{};
               status.Set("frames", double(now.frames));
               if (!now.failure.empty()) status.Set("failure", now.failure);
               return status;
             }));
  result.Set("close", Napi::Function::New(env, [grabber](const Napi::CallbackInfo&) { grabber->reset(); }));
  return result;
}

Napi::Value readThumbnail(const Napi::CallbackInfo& info) {
  return promised(info.Env(), [&]() -> Napi::Value {
    const std::string display = info[0].ToString();
    const CapturedPlace place = placeOf(info[1]);
    const auto width = uint32_t(wholeNumber(info[2], 1, 4096, "width"));
    return patiently(info.Env(), [display, place, width]() -> Answer {
      const auto png = std::make_shared<std::vector<uint8_t>>(lyr::readThumbnail(display, place, width));
      return [png](Napi::Env env) -> Napi::Value {
        if (png->empty()) return env.Null();
        return Napi::Buffer<uint8_t>::Copy(env, png->data(), png->size());
      };
    });
  });
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("openGrabber", Napi::Function::New(env, openGrabber));
  exports.Set("readThumbnail", Napi::Function::New(env, readThumbnail));
  return exports;
}

}  // namespace

NODE_API_MODULE(tq_pptx_capture, init)
