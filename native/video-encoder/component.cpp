// The video encoder as JavaScript sees it.
#include <algorithm>
#include <cmath>
#include <memory>

#include "frame-encoder.h"
#include "node/background.h"
#include "node/placement.h"
#include "node/texture.h"
#include "task-thread.h"

using namespace lyr;

namespace {

/** No picture takes this long to get here. */
constexpr int64_t kOldest = 1'000'000;
/** Streams are made no smaller for want of time. */
constexpr uint32_t kSmallestPicture = 640 * 360;

EncoderProfile profileOf(const Napi::Value& value) {
  const Napi::Object wanted = value.ToObject();
  EncoderProfile profile;
  profile.width = uint32_t(wholeNumber(wanted.Get("width"), 2, 7680, "width"));
  profile.height = uint32_t(wholeNumber(wanted.Get("height"), 2, 7680, "height"));
  profile.fps = uint32_t(wholeNumber(wanted.Get("fps"), 1, 240, "fps"));
  profile.kilobits = uint32_t(wholeNumber(wanted.Get("videoBitrateKbps"), 1, 1'000'000, "videoBitrateKbps"));
  const Napi::Value seconds = wanted.Get("gopSeconds");
  // Only streams say how far apart their key frames are. Below the smallest picture there is nothing to come back with.
  profile.live = !seconds.IsUndefined() && (profile.fps > 30 || profile.width * profile.height > kSmallestPicture);
  profile.secondsBetweenKeys = std::clamp(numberOf(seconds, 2), 0.0, 600.0);
  const Napi::Value codec = wanted.Get("videoCodec");
  profile.hevc = codec.IsString() && codec.As<Napi::String>().Utf8Value() == "hevc";
  return profile;
}

class VideoEncoder : public Napi::ObjectWrap<VideoEncoder> {
 public:
  static Napi::Function define(Napi::Env env) {
    return DefineClass(env, "VideoEncoder",
                       {
                           InstanceMethod<&VideoEncoder::prepare>("prepare"),
                           InstanceMethod<&VideoEncoder::submit>("submit"),
                           InstanceMethod<&VideoEncoder::poll>("poll"),
                           InstanceMethod<&VideoEncoder::requestKeyframe>("requestKeyframe"),
                           InstanceMethod<&VideoEncoder::setVideoBitrateKbps>("setVideoBitrateKbps"),
                           InstanceMethod<&VideoEncoder::stop>("stop"),
                           InstanceMethod<&VideoEncoder::diagnostics>("diagnostics"),
                       });
  }

  explicit VideoEncoder(const Napi::CallbackInfo& info)
      : Napi::ObjectWrap<VideoEncoder>(info), encoder_(std::make_shared<FrameEncoder>(profileOf(info[0]))) {}

  /** Ending an encoder waits for its frame, which nobody on the thread of JavaScript has time for. */
  ~VideoEncoder() override {
    thread_.post([encoder = std::move(encoder_)]() mutable { encoder.reset(); });
  }

 private:
  /** What takes its time runs here, one after another. */
  Napi::Value inTurn(Napi::Env env, std::function<void(FrameEncoder&)> work) {
    const auto run = [encoder = encoder_, work = std::move(work)]() -> Answer {
      work(*encoder);
      return [](Napi::Env env) { return env.Undefined(); };
    };
    return inBackground(env, run, [this](std::function<void()> task) { thread_.post(std::move(task)); });
  }

  Napi::Value prepare(const Napi::CallbackInfo& info) { return inTurn(info.Env(), &FrameEncoder::open); }

  Napi::Value submit(const Napi::CallbackInfo& info) {
    return promised(info.Env(), [&]() -> Napi::Value {
      // Held from here on, so the picture stays whole even if the caller lets go too early.
      const auto picture = std::make_shared<Region>(regionOf(info[0]));
      const bool topDown = info[2].IsUndefined() || info[2].ToBoolean();
      const Napi::Value stamp = info[0].ToObject().Get("timestamp");
      int64_t time = nowMicroseconds();
      // A picture without a time, or with one of another clock, is of now.
      if (stamp.IsNumber() && std::abs(stamp.As<Napi::Number>().DoubleValue() - double(time)) < kOldest)
        time = stamp.As<Napi::Number>().Int64Value();
      const uint64_t corner = uint64_t{picture->y} << 32 | picture->x, content = picture->frame.identity() ^ corner;
      const std::optional<int64_t> place = encoder_->reserve(time, content);
      if (!place) return info.Env().Undefined();
      return inTurn(info.Env(), [picture, content, topDown, place = *place](FrameEncoder& encoder) {
        // Transparent pictures lie on black, which premultiplied colours show without further work.
        const Image image{picture->row(0), picture->frame.stride(), picture->width, picture->height, true};
        encoder.submit(image, content, topDown, place);
      });
    });
  }

  Napi::Value poll(const Napi::CallbackInfo& info) {
    const Napi::Env env = info.Env();
    try {
      const auto packets = encoder_->take(size_t(wholeNumber(info[0], 1, 1000, "max")));
      Napi::Array list = Napi::Array::New(env, packets.size());
      for (size_t i = 0; i < packets.size(); ++i) {
        const EncodedPacket& packet = packets[i];
        Napi::Object record = Napi::Object::New(env);
        record.Set("packet", Napi::Buffer<uint8_t>::Copy(env, packet.bytes.data(), packet.bytes.size()));
        record.Set("timestampUs", double(packet.timestamp));
        record.Set("keyFrame", packet.key);
        if (!packet.description.empty())
          record.Set("decoderDescription",
                     Napi::Buffer<uint8_t>::Copy(env, packet.description.data(), packet.description.size()));
        list.Set(uint32_t(i), record);
      }
      return list;
    } catch (const CodedError& error) {
      throw errorOf(env, error);
    }
  }

  void requestKeyframe(const Napi::CallbackInfo&) { encoder_->requestKey(); }

  Napi::Value setVideoBitrateKbps(const Napi::CallbackInfo& info) {
    const auto kilobits = uint32_t(wholeNumber(info[0], 1, 1'000'000, "videoBitrateKbps"));
    return Napi::Boolean::New(info.Env(), encoder_->setKilobits(kilobits));
  }

  Napi::Value stop(const Napi::CallbackInfo& info) { return inTurn(info.Env(), &FrameEncoder::finish); }

  Napi::Value diagnostics(const Napi::CallbackInfo& info) {
    const EncoderCounts counts = encoder_->counts();
    Napi::Object record = Napi::Object::New(info.Env());
    record.Set("encoded", double(counts.encoded));
    record.Set("early", double(counts.early));
    record.Set("repeated", double(counts.repeated));
    record.Set("dropped", double(counts.dropped));
    record.Set("forgotten", double(counts.forgotten));
    record.Set("waitingFrames", double(counts.waitingFrames));
    record.Set("waitingPackets", double(counts.waitingPackets));
    return record;
  }

  TaskThread thread_{"encoder tasks"};
  std::shared_ptr<FrameEncoder> encoder_;
};

Napi::Object init(Napi::Env env, Napi::Object exports) {
  auto* constructor = new Napi::FunctionReference(Napi::Persistent(VideoEncoder::define(env)));
  exports.Set("createVideoEncoder", Napi::Function::New(env, [constructor](const Napi::CallbackInfo& info) {
                return constructor->New({info[0]});
              }));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_video_encoder, init)
