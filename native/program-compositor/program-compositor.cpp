// The program core as JavaScript sees it.
#include <algorithm>
#include <array>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "node/background.h"
#include "node/placement.h"
#include "node/texture.h"
#include "pool/team.h"
#include "program-core.h"

using namespace lyr;

namespace {

constexpr size_t kMostLayers = 256;
constexpr int64_t kLargestNumber = (int64_t{1} << 53) - 1;

/** All but the pictures. */
Configuration configurationOf(const Napi::CallbackInfo& info, const Napi::Object& options) {
  Configuration configuration;
  if (info[1].IsString()) configuration.overlay = info[1].As<Napi::String>();
  configuration.width = uint32_t(wholeNumber(info[2], 16, 8192, "width"));
  configuration.height = uint32_t(wholeNumber(info[3], 16, 4608, "height"));
  configuration.rate = unsigned(wholeNumber(info[4], 1, 120, "fps"));
  configuration.token = uint64_t(wholeNumber(options.Get("frameToken"), 0, kLargestNumber, "frameToken"));
  configuration.transaction = uint64_t(wholeNumber(options.Get("transactionId"), 0, kLargestNumber, "transactionId"));
  const Napi::Value transition = options.Get("transitionId");
  if (transition.IsString())
    configuration.transition = transitionNamed(std::string(transition.As<Napi::String>())).value_or(Transition::cut);
  configuration.durationMs = std::clamp(numberOf(options.Get("durationMs"), 0), 0.0, 600'000.0);
  configuration.liveOverlay = options.Get("liveOverlay").ToBoolean();
  return configuration;
}

Napi::Object optionsOf(const Napi::CallbackInfo& info) {
  return info[5].IsObject() ? info[5].As<Napi::Object>() : Napi::Object::New(info.Env());
}

Box boxOf(const Napi::Value& value) {
  if (!value.IsObject()) return {};
  const Napi::Object box = value.As<Napi::Object>();
  return {numberOf(box.Get("x"), 0), numberOf(box.Get("y"), 0), numberOf(box.Get("width"), 100), numberOf(box.Get("height"), 100)};
}

int64_t delayOf(const Napi::Object& from) { return int64_t(std::clamp(numberOf(from.Get("delayMs"), 0), 0.0, 100.0) * 1000); }

/** Adds layers and whatever lies in them: each composition stands before its own layers. */
void addLayers(const Napi::Value& value, int within, std::vector<Layer>& layers) {
  if (!value.IsArray()) throw Napi::TypeError::New(value.Env(), "The program picture has no layers");
  const Napi::Array given = value.As<Napi::Array>();
  for (uint32_t i = 0; i < given.Length(); ++i) {
    if (layers.size() == kMostLayers) throw Napi::TypeError::New(value.Env(), "The program picture has too many layers");
    const Napi::Object record = Napi::Value(given[i]).ToObject();
    Layer layer{.id = record.Get("id").ToString(), .within = within, .box = boxOf(record.Get("box"))};
    layer.placement = placementOf(record.Get("transform"));
    const Napi::Value provider = record.Get("provider");
    if (provider.IsString()) {
      layer.provider = provider.As<Napi::String>();
      layer.opacity = std::clamp(numberOf(record.Get("opacity"), 1), 0.0, 1.0);
      layer.everyPicture = record.Get("everyPicture").ToBoolean();
      layer.delay = delayOf(record);
      if (layer.provider.empty()) throw Napi::TypeError::New(value.Env(), "A layer of the program picture has no frame provider");
      layers.push_back(layer);
      continue;
    }
    layers.push_back(layer);
    addLayers(record.Get("layers"), int(layers.size()) - 1, layers);
  }
}

/** In the order of SourceState. */
constexpr std::array<const char*, 5> kSourceStates = {"waiting", "live", "still", "silent", "ended"};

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
    Team::patient().post([core = std::move(core_)] { core->stop(); });
  }

  static ProgramCore* coreOf(const Napi::Value& value, const Napi::Function& constructor) {
    if (!value.IsObject() || !value.As<Napi::Object>().InstanceOf(constructor))
      throw Napi::TypeError::New(value.Env(), "This is no program core");
    return Unwrap(value.As<Napi::Object>())->core_.get();
  }
  static uint64_t idOf(const Napi::Value& value) { return uint64_t(wholeNumber(value, 0, kLargestNumber, "number")); }

 private:
  static Napi::Object result(Napi::Env env, bool ok, const std::string& message = "") {
    Napi::Object result = Napi::Object::New(env);
    result.Set("ok", ok);
    if (!message.empty()) result.Set("message", message);
    return result;
  }

  Napi::Value stage(const Napi::Env& env, const std::function<Configuration()>& configure) {
    try {
      core_->start(configure());
      return result(env, true);
    } catch (const std::exception& error) {
      return result(env, false, error.what());
    }
  }

  Napi::Value start(const Napi::CallbackInfo& info) {
    return stage(info.Env(), [&] {
      const Napi::Object options = optionsOf(info);
      if (!info[0].IsString()) throw Napi::TypeError::New(info.Env(), "The program picture has no frame provider");
      Configuration configuration = configurationOf(info, options);
      Layer layer{.provider = info[0].As<Napi::String>(), .placement = placementOf(options.Get("transform"))};
      layer.everyPicture = options.Get("strictBaseCadence").ToBoolean();
      layer.delay = delayOf(options);
      configuration.layers = {layer};
      return configuration;
    });
  }

  Napi::Value startLayers(const Napi::CallbackInfo& info) {
    return stage(info.Env(), [&] {
      const Napi::Object options = optionsOf(info);
      Configuration configuration = configurationOf(info, options);
      const Napi::Value canvas = options.Get("background");
      configuration.layers = {{.placement = placementOf(options.Get("transform")), .canvas = colourOf(canvas)}};
      addLayers(info[0], 0, configuration.layers);
      return configuration;
    });
  }

  Napi::Value getFrame(const Napi::CallbackInfo& info) { return result(info.Env(), core_->hasFrame()); }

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
    const Napi::Env env = info.Env();
    const ProgramCore::Diagnostics state = core_->diagnostics();
    const auto milliseconds = [](int64_t time) { return double(time) / 1000; };
    Napi::Object record = Napi::Object::New(env);
    record.Set("transitionActive", state.transitionActive);
    record.Set("width", state.width);
    record.Set("height", state.height);
    record.Set("frameRate", state.rate);
    record.Set("painted", double(state.painted));
    record.Set("repeated", double(state.repeated));
    record.Set("dropped", double(state.dropped));
    record.Set("late", double(state.late));
    record.Set("memoryFull", state.memoryFull);
    record.Set("frameAgeMs", milliseconds(state.age));
    record.Set("longestGapMs", milliseconds(state.longestGap));
    const auto sources = [&](const std::vector<SourceReport>& reports) {
      Napi::Array list = Napi::Array::New(env);
      for (const SourceReport& report : reports) {
        Napi::Object source = Napi::Object::New(env);
        if (!report.id.empty()) source.Set("id", report.id);
        source.Set("provider", report.provider);
        source.Set("state", kSourceStates.at(size_t(report.state)));
        source.Set("ageMs", milliseconds(report.age));
        list.Set(list.Length(), source);
      }
      return list;
    };
    record.Set("sources", sources(state.onAir));
    record.Set("stagedSources", sources(state.staged));
    Napi::Array readers = Napi::Array::New(env);
    for (const ReaderReport& report : state.readers) {
      Napi::Object reader = Napi::Object::New(env);
      reader.Set("name", report.name);
      reader.Set("process", report.process);
      reader.Set("held", report.held);
      reader.Set("limit", report.limit);
      reader.Set("refused", double(report.refused));
      if (report.takenAt) reader.Set("idleMs", milliseconds(nowMicroseconds() - report.takenAt));
      readers.Set(readers.Length(), reader);
    }
    record.Set("readers", readers);
    return record;
  }

  Napi::Value stopAsync(const Napi::CallbackInfo& info) {
    return patiently(info.Env(), [core = core_] {
      core->stop();
      return [](Napi::Env env) { return env.Undefined(); };
    });
  }

  std::shared_ptr<ProgramCore> core_;
};

Napi::Value commitTogether(const Napi::CallbackInfo& info, const Napi::Function& constructor) {
  const Napi::Env env = info.Env();
  if (!info[0].IsArray()) throw Napi::TypeError::New(env, "There are no programs to change");
  const Napi::Array changes = info[0].As<Napi::Array>();
  std::vector<ProgramCore::Commit> commits;
  for (uint32_t i = 0; i < changes.Length(); ++i) {
    const Napi::Object change = Napi::Value(changes[i]).ToObject();
    const Napi::Value pixels = change.Get("pixels");
    commits.push_back({ProgramInstance::coreOf(change.Get("core"), constructor), ProgramInstance::idOf(change.Get("token")),
                       pixels.IsNumber() ? ProgramInstance::idOf(pixels) : 0, change.Get("transition").ToBoolean()});
  }
  const auto time = ProgramCore::commitTogether(commits, int64_t(numberOf(info[1], 0)));
  if (!time) throw errorOf(env, CodedError("PROGRAM_COMMIT_REFUSED"));
  return Napi::Number::New(env, double(*time));
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  auto* constructor = new Napi::FunctionReference(Napi::Persistent(ProgramInstance::define(env)));
  exports.Set("createInstance",
              Napi::Function::New(env, [constructor](const Napi::CallbackInfo&) { return constructor->New({}); }));
  exports.Set("commitTogether", Napi::Function::New(env, [constructor](const Napi::CallbackInfo& info) {
                return commitTogether(info, constructor->Value());
              }));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_program_compositor, init)
