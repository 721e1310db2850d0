// One video in one process: a decoder that hangs or falls takes nothing with it.
#include <cmath>
#include <memory>

#include "node/texture.h"
#include "video-source.h"

using namespace lyr;

namespace {

constexpr uint32_t kLargestSide = 16384;

// Never ended by itself when the process exits: the system is quicker, and the player may be at work.
VideoSource* source = nullptr;

VideoSource& opened(Napi::Env env) {
  if (!source) throw Napi::Error::New(env, "VIDEO_SOURCE_CLOSED");
  return *source;
}

uint32_t side(const Napi::Value& value, const char* name) { return uint32_t(wholeNumber(value, 1, kLargestSide, name)); }

void create(const Napi::CallbackInfo&) {
  if (!source) source = new VideoSource();
}

void dispose(const Napi::CallbackInfo&) { delete std::exchange(source, nullptr); }

Napi::Value status(const Napi::CallbackInfo& info) {
  const VideoStatus now = source ? source->status() : VideoStatus();
  Napi::Object record = Napi::Object::New(info.Env());
  record.Set("contextReady", source != nullptr);
  record.Set("ready", now.ready);
  record.Set("generation", double(now.generation));
  record.Set("seekPending", now.seekPending);
  record.Set("paused", now.paused);
  record.Set("eofReached", now.endReached);
  record.Set("time-pos", now.position);
  record.Set("estimated-vf-fps", now.framesPerSecond);
  record.Set("duration", now.duration);
  record.Set("width", now.width);
  record.Set("height", now.height);
  record.Set("parked", now.parked);
  record.Set("resizeFailed", now.resizeFailed);
  record.Set("error", now.error);
  return record;
}

void load(const Napi::CallbackInfo& info) {
  VideoInput input{info[0].As<Napi::String>(), side(info[1], "width"), side(info[2], "height")};
  if (info[3].IsObject()) {
    const auto options = info[3].As<Napi::Object>();
    if (const Napi::Value start = options.Get("start"); start.IsNumber()) input.start = start.As<Napi::Number>();
    if (const Napi::Value end = options.Get("end"); end.IsNumber()) input.end = end.As<Napi::Number>();
    if (const Napi::Value turned = options.Get("rotation"); turned.IsNumber())
      input.turns = unsigned(4 - std::lround(turned.As<Napi::Number>().DoubleValue() / 90) % 4) % 4;
    input.hdr = options.Get("hdr").ToBoolean();
    input.silent = options.Get("silent").ToBoolean();
    if (const Napi::Value longest = options.Get("longestPicture"); longest.IsNumber())
      input.longestPicture = longest.As<Napi::Number>();
  }
  opened(info.Env()).load(input);
}

void property(const Napi::CallbackInfo& info) {
  const Napi::Value value = info[1];
  const std::string text = value.IsBoolean() ? value.ToBoolean() ? "yes" : "no" : value.ToString().Utf8Value();
  opened(info.Env()).set(info[0].ToString(), text);
}

void resize(const Napi::CallbackInfo& info) {
  opened(info.Env()).resize(side(info[0], "width"), side(info[1], "height"));
}

void unload(const Napi::CallbackInfo& info) { opened(info.Env()).unload(); }

Napi::Value getFrameProviderHandle(const Napi::CallbackInfo& info) {
  return Napi::String::New(info.Env(), opened(info.Env()).handle());
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("create", Napi::Function::New(env, create));
  exports.Set("status", Napi::Function::New(env, status));
  exports.Set("load", Napi::Function::New(env, load));
  exports.Set("property", Napi::Function::New(env, property));
  exports.Set("resize", Napi::Function::New(env, resize));
  exports.Set("unload", Napi::Function::New(env, unload));
  exports.Set("getFrameProviderHandle", Napi::Function::New(env, getFrameProviderHandle));
  exports.Set("dispose", Napi::Function::New(env, dispose));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_video_source, init)
