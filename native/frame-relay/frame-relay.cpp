// Copies pictures into a provider of its own, so that their producer gets them back at once.
#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <memory>

#include "node/background.h"
#include "node/texture.h"
#include "picture/painting.h"

using namespace lyr;

namespace {

/** A thumbnail fits into this. */
constexpr double kThumbnailWidth = 640, kThumbnailHeight = 360;

struct Relay {
  /** Which picture, which part of it, and whether it stands upright. */
  using Look = std::array<uint64_t, 6>;

  explicit Relay(bool small) : thumbnail(small), provider(small ? 3 : 8, small ? History{1, 1} : History{2, 1}) {}

  void copy(const Region& source, bool topDown) {
    const Look look = {source.frame.identity(), source.x, source.y, source.width, source.height, topDown};
    Publishing how{.opaque = source.frame.opaque(), .timestamp = source.frame.timestamp()};
    if (look == lastLook && provider.repeat(how)) return;
    double shrink = 1;
    if (thumbnail) shrink = std::min({1.0, kThumbnailWidth / source.width, kThumbnailHeight / source.height});
    FrameDraft draft = provider.begin(std::max(1u, unsigned(source.width * shrink + 0.5)),
                                      std::max(1u, unsigned(source.height * shrink + 0.5)));
    if (!draft) throw CodedError("FRAME_RELAY_READERS_BUSY");
    if (shrink == 1) {
      const FrameLease former = provider.newest(0);
      how.base = former ? former.content() : 0;
      how.changes = changesOf(source, look);
      forRows(how.changes | draft.outdated(former), source.height, [&](uint32_t top, uint32_t bottom) {
        for (uint32_t y = top; y < bottom; ++y)
          std::memcpy(draft.row(y), source.row(topDown ? y : source.height - 1 - y), size_t{source.width} * 4);
      });
    } else {
      shrinkInto(draft, source, topDown);
    }
    provider.publish(std::move(draft), how);
    lastLook = look;
  }

  /** Where the picture differs from the last one, as long as their rows lie in the same bands. */
  Bands changesOf(const Region& source, const Look& look) const {
    const bool isSamePart = std::equal(look.begin() + 1, look.end(), lastLook.begin() + 1);
    const bool isSameBands = source.y == 0 && look.back() && bandHeight(source.height) == bandHeight(source.frame.height());
    return isSamePart && isSameBands ? source.frame.changesSince(lastLook[0]) : kAllBands;
  }

  void shrinkInto(FrameDraft& draft, const Region& source, bool topDown) {
    const Image image{source.row(0), source.frame.stride(), source.width, source.height, source.frame.opaque()};
    const Painting painting(image, source.frame.identity(), copies, {.fit = Fit::stretch}, false, draft.width(), draft.height());
    for (uint32_t y = 0; y < draft.height(); ++y) {
      auto* row = reinterpret_cast<uint32_t*>(draft.row(topDown ? y : draft.height() - 1 - y));
      std::fill_n(row, draft.width(), 0);
      painting.paint(y, row);
    }
  }

  const bool thumbnail;
  FrameProvider provider;
  HalvedCopies copies;
  Look lastLook{};
  std::atomic<bool> busy{false};
};

class RelayInstance : public Napi::ObjectWrap<RelayInstance> {
 public:
  static Napi::Function define(Napi::Env env) {
    return DefineClass(env, "FrameRelay",
                       {
                           InstanceMethod<&RelayInstance::copy>("copy"),
                           InstanceMethod<&RelayInstance::dispose>("dispose"),
                           InstanceAccessor<&RelayInstance::handle>("handle"),
                       });
  }

  explicit RelayInstance(const Napi::CallbackInfo& info)
      : Napi::ObjectWrap<RelayInstance>(info), relay_(std::make_shared<Relay>(info[0].ToBoolean())) {
    handle_ = relay_->provider.handle();
  }

 private:
  Napi::Value handle(const Napi::CallbackInfo& info) { return Napi::String::New(info.Env(), handle_); }

  Napi::Value copy(const Napi::CallbackInfo& info) {
    return promised(info.Env(), [&]() -> Napi::Value {
      if (!relay_) throw CodedError("FRAME_RELAY_CLOSED");
      const Napi::Object request = info[0].ToObject();
      const Napi::Value topDown = request.Get("topDown");
      const bool upright = topDown.IsUndefined() || topDown.ToBoolean();
      // Held from here on, so the picture stays whole even if the caller lets go too early.
      const auto source = std::make_shared<Region>(regionOf(request.Get("textureInfo")));
      if (relay_->busy.exchange(true)) throw CodedError("FRAME_RELAY_ADMISSION_REJECTED");
      return inBackground(info.Env(), [relay = relay_, source, upright] {
        const auto done = [](std::atomic<bool>* busy) { *busy = false; };
        const std::unique_ptr<std::atomic<bool>, decltype(done)> admitted(&relay->busy, done);
        relay->copy(*source, upright);
        return [](Napi::Env env) { return env.Undefined(); };
      });
    });
  }

  /** Readers keep what they hold; the memory goes with the last of them. */
  void dispose(const Napi::CallbackInfo&) { relay_.reset(); }

  std::shared_ptr<Relay> relay_;
  std::string handle_;
};

Napi::Object init(Napi::Env env, Napi::Object exports) {
  auto* constructor = new Napi::FunctionReference(Napi::Persistent(RelayInstance::define(env)));
  for (const bool thumbnail : {false, true})
    exports.Set(thumbnail ? "createThumbnail" : "create",
                Napi::Function::New(env, [constructor, thumbnail](const Napi::CallbackInfo& info) {
                  return constructor->New({Napi::Boolean::New(info.Env(), thumbnail)});
                }));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_frame_relay, init)
