// Follows the devices of the sound server, and keeps the studio's sound on them.
#include "input-keeper.h"
#include "node/background.h"
#include "node/way-back.h"
#include "next-numbers.h"
#include "output-channels.h"
#include "output-keeper.h"
#include "process-audio/sound-server.h"

using namespace lyr;

namespace {

/** From `follow` on, until JavaScript ends: they must be there as long as anything can sound. */
OutputKeeper* outputs = nullptr;
InputKeeper* inputs = nullptr;

const char* nameOf(OutputKeeper::News news) {
  switch (news) {
    case OutputKeeper::News::Plays: return "plays";
    case OutputKeeper::News::Lost: return "lost";
    case OutputKeeper::News::Returned: return "returned";
    default: return "changed";
  }
}

Napi::Value follow(const Napi::CallbackInfo& info) {
  if (outputs) throw Napi::Error::New(info.Env(), "The outputs are followed already.");
  auto way = std::make_shared<WayBack>(info.Env(), info[0].As<Napi::Function>(), "sound outputs");
  way->unref(info.Env());
  outputs = new OutputKeeper([way](OutputKeeper::News news, int process) {
    way->call([news, process](Napi::Env env, Napi::Function listener) {
      if (!listener.IsEmpty()) listener.Call({Napi::String::New(env, nameOf(news)), Napi::Number::New(env, process)});
    });
  });
  inputs = new InputKeeper([way](InputKeeper::News news) {
    const char* name = news == InputKeeper::News::Silenced ? "silenced" : "changed";
    way->call([name](Napi::Env env, Napi::Function listener) {
      if (!listener.IsEmpty()) listener.Call({Napi::String::New(env, name), Napi::Number::New(env, 0)});
    });
  });
  return info.Env().Undefined();
}

Napi::Value keep(const Napi::CallbackInfo& info) {
  const auto given = info[0].As<Napi::Array>();
  std::vector<MadeDevice> devices;
  for (uint32_t index = 0; index < given.Length(); ++index) {
    const auto device = given.Get(index).As<Napi::Object>();
    devices.push_back({device.Get("module").ToString(), device.Get("arguments").ToString()});
  }
  SoundServer::Hold hold;
  SoundServer::shared().keep(std::move(devices));
  return info.Env().Undefined();
}

Napi::Value list(const Napi::CallbackInfo& info) {
  SoundServer::Hold hold;
  const auto& outputs = SoundServer::shared().outputs();
  Napi::Array names = Napi::Array::New(info.Env(), outputs.size());
  uint32_t index = 0;
  for (const auto& output : outputs) names.Set(index++, output.second.name);
  return names;
}

Napi::Value beginByName(const Napi::CallbackInfo& info) {
  return patiently(info.Env(), []() -> Answer {
    const NextNumbers next = nextNumbers();
    return [next](Napi::Env env) -> Napi::Value {
      Napi::Array numbers = Napi::Array::New(env, 2);
      numbers.Set(0u, next.playback);
      numbers.Set(1u, next.recording);
      return numbers;
    };
  });
}

Napi::Value endByName(const Napi::CallbackInfo& info) {
  const NextNumbers first{info[0].ToNumber(), info[1].ToNumber()};
  const std::string title = info[2].IsString() ? info[2].ToString() : std::string();
  const uint32_t twin = info[3].IsNumber() ? info[3].ToNumber() : 0;
  return patiently(info.Env(), [first, title, twin]() -> Answer {
    SoundServer& server = SoundServer::shared();
    SoundServer::Hold hold;
    if (inputs) inputs->stay(first.recording);
    // It tells that something has begun, and when asked, on which output.
    server.settle();
    server.settle();
    std::string wanted;
    try {
      if (!title.empty()) wanted = server.findOutput(title, twin).name;
    } catch (const CodedError&) {
      // It has gone again.
    }
    if (outputs) outputs->stay(first.playback, wanted);
    return [](Napi::Env env) -> Napi::Value { return env.Undefined(); };
  });
}

Napi::Value openSilent(const Napi::CallbackInfo& info) {
  const std::string title = info[0].ToString();
  // The server may take its time.
  return patiently(info.Env(), [title]() -> Answer {
    SoundServer& server = SoundServer::shared();
    SoundServer::Hold hold;
    const std::string name = newOutputName();
    const bool there = server.ready();
    if (server.makeOutput(name, title, "", true) == PA_INVALID_INDEX && there) {
      server.removeOutput(name);
      throw CodedError("SOUND_OUTPUT_FAILED", "Звуковой сервер не дал отдельного выхода.");
    }
    return [name](Napi::Env env) -> Napi::Value { return Napi::String::New(env, name); };
  });
}

Napi::Value closeSilent(const Napi::CallbackInfo& info) {
  SoundServer::Hold hold;
  SoundServer::shared().removeOutput(info[0].ToString());
  return info.Env().Undefined();
}

Napi::Value openOutputChannels(const Napi::CallbackInfo& info) {
  const std::string device = info[0].ToString();
  const uint32_t twin = info[1].ToNumber();
  const auto given = info[2].As<Napi::Array>();
  std::vector<uint32_t> channels;
  for (uint32_t index = 0; index < given.Length(); ++index) channels.push_back(given.Get(index).ToNumber());
  return patiently(info.Env(), [device, twin, channels]() -> Answer {
    const ChannelOutput output = openChannels(device, twin, channels);
    return [output](Napi::Env env) -> Napi::Value {
      if (output.name.empty()) return env.Null();
      Napi::Object result = Napi::Object::New(env);
      result.Set("name", output.name);
      result.Set("title", output.title);
      return result;
    };
  });
}

Napi::Value usual(const Napi::CallbackInfo& info) {
  return patiently(info.Env(), []() -> Answer {
    const UsualOutput output = usualOutput();
    return [output](Napi::Env env) -> Napi::Value {
      Napi::Object result = Napi::Object::New(env);
      result.Set("title", output.title);
      result.Set("twin", output.twin);
      return result;
    };
  });
}

Napi::Value closeOutputChannels(const Napi::CallbackInfo& info) {
  closeChannels(info[0].ToString());
  return info.Env().Undefined();
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("follow", Napi::Function::New(env, follow, "follow"));
  exports.Set("keep", Napi::Function::New(env, keep, "keep"));
  exports.Set("list", Napi::Function::New(env, list, "list"));
  exports.Set("beginByName", Napi::Function::New(env, beginByName, "beginByName"));
  exports.Set("endByName", Napi::Function::New(env, endByName, "endByName"));
  exports.Set("openSilent", Napi::Function::New(env, openSilent, "openSilent"));
  exports.Set("closeSilent", Napi::Function::New(env, closeSilent, "closeSilent"));
  exports.Set("usual", Napi::Function::New(env, usual, "usual"));
  exports.Set("openChannels", Napi::Function::New(env, openOutputChannels, "openChannels"));
  exports.Set("closeChannels", Napi::Function::New(env, closeOutputChannels, "closeChannels"));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_sound_outputs, init)
