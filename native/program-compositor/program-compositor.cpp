// The program core as JavaScript sees it.
#include <algorithm>
#include <cmath>
#include <memory>
#include <string>

#include "node/background.h"
#include "node/placement.h"
#include "node/texture.h"
#include "pool/team.h"
#include "program-core.h"

using namespace lyr;

namespace {

constexpr int64_t kLargestNumber = (int64_t{1} << 53) - 1;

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
                           InstanceMethod<&ProgramInstance::startLayers>("startLayers"),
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

  Napi::Value startLayers(const Napi::CallbackInfo& info) { return result(info.Env(), false, "PROGRAM_LAYERS_UNAVAILABLE"); }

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

Napi::Value commitTogether(const Napi::CallbackInfo& info) {
  throw errorOf(info.Env(), CodedError("PROGRAM_COMMIT_REFUSED"));
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  auto* constructor = new Napi::FunctionReference(Napi::Persistent(ProgramInstance::define(env)));
  exports.Set("createInstance",
              Napi::Function::New(env, [constructor](const Napi::CallbackInfo&) { return constructor->New({}); }));
  exports.Set("commitTogether", Napi::Function::New(env, commitTogether));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_program_compositor, init)
