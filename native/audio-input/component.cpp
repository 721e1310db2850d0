// Multichannel sound devices, as JavaScript sees them.
#include <cstring>
#include <map>
#include <memory>

#include "audio-input.h"
#include "node/background.h"
#include "process-audio/carrier.h"
#include "process-audio/lane-at.h"

using namespace lyr;

namespace {

/** More than that no receiver takes at once. */
constexpr uint32_t kMostFrames = 8192;

std::map<std::string, std::shared_ptr<AudioInput>> inputs;

AudioInput& inputOf(const Napi::Value& id) {
  const auto found = inputs.find(id.ToString());
  if (found == inputs.end() || !found->second) throw std::runtime_error("Аудиовход не запущен.");
  return *found->second;
}

/** What the sound server refuses is an error of JavaScript. */
template <class Call>
Napi::Value guarded(const Napi::CallbackInfo& info, const Call& call) {
  try {
    return call(info.Env());
  } catch (const Napi::Error&) {
    throw;
  } catch (const std::exception& error) {
    throw errorOf(info.Env(), error);
  }
}

Napi::Value list(const Napi::CallbackInfo& info) {
  return guarded(info, [](Napi::Env env) -> Napi::Value {
    Napi::Array list = Napi::Array::New(env);
    for (const InputDevice& device : listInputDevices()) {
      Napi::Object row = Napi::Object::New(env);
      row.Set("id", device.id);
      row.Set("name", device.name);
      row.Set("channels", device.channels);
      list.Set(list.Length(), row);
    }
    return list;
  });
}

Napi::Value start(const Napi::CallbackInfo& info) {
  return guarded(info, [&](Napi::Env env) -> Napi::Value {
    auto& input = inputs[info[0].ToString()];
    if (!input) input = std::make_shared<AudioInput>(info[0].ToString());
    Napi::Object result = Napi::Object::New(env);
    result.Set("channels", input->channels());
    return result;
  });
}

Napi::Value read(const Napi::CallbackInfo& info) {
  return guarded(info, [&](Napi::Env env) -> Napi::Value {
    const InputPiece piece = inputOf(info[0]).read(kMostFrames);
    Napi::Object result = Napi::Object::New(env);
    Napi::Float32Array samples = Napi::Float32Array::New(env, piece.samples.size());
    std::memcpy(samples.Data(), piece.samples.data(), piece.samples.size() * sizeof(float));
    result.Set("frames", piece.frames);
    result.Set("samples", samples);
    result.Set("position", double(piece.position));
    result.Set("sampleRate", piece.rate);
    return result;
  });
}

Napi::Value carry(const Napi::CallbackInfo& info) {
  return guarded(info, [&](Napi::Env env) -> Napi::Value {
    AudioInput& input = inputOf(info[0]);
    std::unique_ptr<PageLane> lane = laneAt(info[1]);
    input.setCarried(true);
    Carrier::shared().begin(info[0].ToString(), inputs[info[0].ToString()], std::move(lane));
    return env.Undefined();
  });
}

Napi::Value carried(const Napi::CallbackInfo& info) {
  return guarded(info, [&](Napi::Env env) -> Napi::Value {
    AudioInput& input = inputOf(info[0]);
    input.check();
    SoundState state;
    input.ring().look(state);
    const auto heard = Carrier::shared().listening(info[0].ToString());
    Napi::Object result = Napi::Object::New(env);
    result.Set("frames", state.written);
    result.Set("beats", heard ? heard->beats : 0);
    return result;
  });
}

Napi::Value letGo(const Napi::CallbackInfo& info) {
  return guarded(info, [&](Napi::Env env) -> Napi::Value {
    Carrier::shared().end(info[0].ToString());
    inputOf(info[0]).setCarried(false);
    return env.Undefined();
  });
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("list", Napi::Function::New(env, list));
  exports.Set("start", Napi::Function::New(env, start));
  exports.Set("read", Napi::Function::New(env, read));
  exports.Set("carry", Napi::Function::New(env, carry));
  exports.Set("carried", Napi::Function::New(env, carried));
  exports.Set("letGo", Napi::Function::New(env, letGo));
  exports.Set("stop", Napi::Function::New(env, [](const Napi::CallbackInfo& info) {
                Carrier::shared().end(info[0].ToString());
                inputs.erase(info[0].ToString());
              }));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_audio_input, init)
