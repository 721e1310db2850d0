// The program core as JavaScript sees it.
#include <algorithm>
#include <cmath>
#include <memory>
#include <string>

#include "node/background.h"
#include "node/texture.h"
#include "pool/team.h"
#include "program-core.h"

using namespace lyr;

namespace {

constexpr int64_t kLargestNumber = (int64_t{1} << 53) - 1;

/** Settings hold numbers, or texts that read as numbers. */
double numberOf(const Napi::Value& value, double otherwise) {
  if (value.IsUndefined() || value.IsNull()) return otherwise;
  const double number = value.ToNumber().DoubleValue();
  return std::isfinite(number) ? number : otherwise;
}

double cropOf(const Napi::Object& settings, const char* name, const char* side) {
  Napi::Value value = settings.Get(name);
  if ((value.IsUndefined() || value.IsNull()) && settings.Get("crop").IsObject())
    value = settings.Get("crop").As<Napi::Object>().Get(side);
  return std::clamp(numberOf(value, 0), 0.0, 100.0);
}

/** #rgb, #rrggbb or #rrggbbaa; anything else is the black of the canvas. */
uint32_t colourOf(const Napi::Value& value) {
  std::string text = value.IsString() ? std::string(value.As<Napi::String>()) : "";
  if (text.size() == 4) text = {'#', text[1], text[1], text[2], text[2], text[3], text[3]};
  if (text.size() == 7) text += "ff";
  if (text.size() != 9 || text[0] != '#' || text.find_first_not_of("0123456789abcdefABCDEF", 1) != std::string::npos)
    return 0xff000000;
  const auto colour = uint32_t(std::stoul(text.substr(1), nullptr, 16));
  const uint32_t alpha = colour & 255;
  const auto channel = [&](int shift) { return ((colour >> shift & 255) * alpha + 127) / 255; };
  return 0xff000000 | channel(24) << 16 | channel(16) << 8 | channel(8);
}

Placement placementOf(const Napi::Value& value) {
  Placement placement;
  if (!value.IsObject()) return placement;
  const Napi::Object settings = value.As<Napi::Object>();
  const std::string fit = settings.Get("fit").IsString() ? std::string(settings.Get("fit").As<Napi::String>()) : "contain";
  placement.fit = fit == "stretch" ? Fit::stretch : fit == "cover" ? Fit::cover : Fit::contain;
  placement.cropTop = cropOf(settings, "cropTop", "top");
  placement.cropRight = cropOf(settings, "cropRight", "right");
  placement.cropBottom = cropOf(settings, "cropBottom", "bottom");
  placement.cropLeft = cropOf(settings, "cropLeft", "left");
  placement.scale = numberOf(settings.Get("scale"), 100);
  placement.stretchX = numberOf(settings.Get("stretchX"), 100);
  placement.stretchY = numberOf(settings.Get("stretchY"), 100);
  placement.offsetX = numberOf(settings.Get("offsetX"), 0);
  placement.offsetY = numberOf(settings.Get("offsetY"), 0);
  placement.rotate = numberOf(settings.Get("rotate"), 0);
  placement.background = colourOf(settings.Get("background"));
  return placement;
}

Configuration configurationOf(const Napi::CallbackInfo& info) {
  const Napi::Env env = info.Env();
  if (!info[0].IsString()) throw Napi::TypeError::New(env, "The program picture has no frame provider");
  const Napi::Object options = info[5].IsObject() ? info[5].As<Napi::Object>() : Napi::Object::New(env);
  Configuration configuration;
  configuration.picture = info[0].As<Napi::String>();
  if (info[1].IsString()) configuration.overlay = info[1].As<Napi::String>();
  configuration.width = uint32_t(wholeNumber(info[2], 16, 8192, "width"));
  configuration.height = uint32_t(wholeNumber(info[3], 16, 4608, "height"));
  configuration.rate = unsigned(wholeNumber(info[4], 1, 120, "fps"));
  configuration.placement = placementOf(options.Get("transform"));
  configuration.token = uint64_t(wholeNumber(options.Get("frameToken"), 0, kLargestNumber, "frameToken"));
  configuration.transaction = uint64_t(wholeNumber(options.Get("transactionId"), 0, kLargestNumber, "transactionId"));
  const Napi::Value transition = options.Get("transitionId");
  if (transition.IsString())
    configuration.transition = transitionNamed(std::string(transition.As<Napi::String>())).value_or(Transition::cut);
  configuration.durationMs = std::clamp(numberOf(options.Get("durationMs"), 0), 0.0, 600'000.0);
  configuration.liveOverlay = options.Get("liveOverlay").ToBoolean();
  configuration.everyPicture = options.Get("strictBaseCadence").ToBoolean();
  return configuration;
}

class ProgramInstance : public Napi::ObjectWrap<ProgramInstance> {
 public:
  static Napi::Function define(Napi::Env env) {
    return DefineClass(env, "ProgramCore",
                       {
                           InstanceMethod<&ProgramInstance::start>("start"),
                           InstanceMethod<&ProgramInstance::getFrame>("getFrame"),
                           InstanceMethod<&ProgramInstance::accept>("accept"),
                           InstanceMethod<&ProgramInstance::acceptTransition>("acceptTransition"),
                           InstanceMethod<&ProgramInstance::begin>("begin"),
                           InstanceMethod<&ProgramInstance::getHandle>("getHandle"),
                           InstanceMethod<&ProgramInstance::getCommittedHandle>("getCommittedHandle"),
                           InstanceMethod<&ProgramInstance::frameToken>("frameToken"),
                           InstanceMethod<&ProgramInstance::reserve>("reserve"),
                           InstanceMethod<&ProgramInstance::releaseReservation>("releaseReservation"),
                           InstanceMethod<&ProgramInstance::diagnostics>("diagnostics"),
                           InstanceMethod<&ProgramInstance::stopAsync>("stopAsync"),
                       });
  }

  explicit ProgramInstance(const Napi::CallbackInfo& info)
      : Napi::ObjectWrap<ProgramInstance>(info), core_(std::make_shared<ProgramCore>()) {}

  /** Ending a core waits for its frame, which nobody on the thread of JavaScript has time for. */
  ~ProgramInstance() override {
    Team::shared().post([core = std::move(core_)] { core->stop(); });
  }

 private:
  static Napi::Object result(Napi::Env env, bool ok, const std::string& message = "") {
    Napi::Object result = Napi::Object::New(env);
    result.Set("ok", ok);
    if (!message.empty()) result.Set("message", message);
    return result;
  }

  Napi::Value start(const Napi::CallbackInfo& info) {
    try {
      core_->start(configurationOf(info));
      return result(info.Env(), true);
    } catch (const std::exception& error) {
      return result(info.Env(), false, error.what());
    }
  }

  Napi::Value getFrame(const Napi::CallbackInfo& info) { return result(info.Env(), core_->hasFrame()); }

  static uint64_t idOf(const Napi::Value& value) { return uint64_t(wholeNumber(value, 0, kLargestNumber, "number")); }

  Napi::Value accept(const Napi::CallbackInfo& info) {
    const auto generation = core_->accept(idOf(info[0]), info[1].IsNumber() ? idOf(info[1]) : 0);
    return generation ? Napi::Number::New(info.Env(), double(*generation)) : info.Env().Undefined();
  }

  Napi::Value acceptTransition(const Napi::CallbackInfo& info) {
    return Napi::Boolean::New(info.Env(), core_->acceptTransition(idOf(info[0])));
  }

  /** What was accepted is on air already: there is nothing left to begin. */
  void begin(const Napi::CallbackInfo&) {}

  Napi::Value getHandle(const Napi::CallbackInfo& info) { return Napi::String::New(info.Env(), core_->stagedHandle()); }
  Napi::Value getCommittedHandle(const Napi::CallbackInfo& info) {
    return Napi::String::New(info.Env(), core_->committedHandle());
  }

  Napi::Value frameToken(const Napi::CallbackInfo& info) {
    const auto token = core_->tokenOf(idOf(info[0]));
    return token ? Napi::Number::New(info.Env(), double(*token)) : info.Env().Undefined();
  }

  Napi::Value reserve(const Napi::CallbackInfo& info) {
    const auto reservation = core_->reserve(idOf(info[0]), idOf(info[1]));
    if (reservation) return Napi::Number::New(info.Env(), double(*reservation));
    throw errorOf(info.Env(), CodedError("PROGRAM_READY_PIXELS_UNAVAILABLE"));
  }

  void releaseReservation(const Napi::CallbackInfo& info) {
    if (info[0].IsNumber()) core_->releaseReservation(idOf(info[0]));
  }

  Napi::Value diagnostics(const Napi::CallbackInfo& info) {
    const ProgramCore::Diagnostics state = core_->diagnostics();
    Napi::Object record = Napi::Object::New(info.Env());
    record.Set("transitionActive", state.transitionActive);
    record.Set("width", state.width);
    record.Set("height", state.height);
    record.Set("frameRate", state.rate);
    record.Set("painted", double(state.painted));
    record.Set("repeated", double(state.repeated));
    record.Set("dropped", double(state.dropped));
    record.Set("late", double(state.late));
    return record;
  }

  Napi::Value stopAsync(const Napi::CallbackInfo& info) {
    return inBackground(info.Env(), [core = core_] {
      core->stop();
      return [](Napi::Env env) { return env.Undefined(); };
    });
  }

  std::shared_ptr<ProgramCore> core_;
};

Napi::Object init(Napi::Env env, Napi::Object exports) {
  auto* constructor = new Napi::FunctionReference(Napi::Persistent(ProgramInstance::define(env)));
  exports.Set("createInstance",
              Napi::Function::New(env, [constructor](const Napi::CallbackInfo&) { return constructor->New({}); }));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_program_compositor, init)
