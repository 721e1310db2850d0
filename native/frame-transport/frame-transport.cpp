// Pictures of other processes. They stay where they are: their provider gets a second name that both sides can work out, and
// the receiving side follows it.
#include <atomic>
#include <map>
#include <memory>
#include <thread>

#include "node/texture.h"
#include "node/way-back.h"

using namespace lyr;

namespace {

/** The name under which the receiver looks for a source: nobody who does not know the receiver's can guess it. */
std::string meetingPlace(const std::string& receiver, const std::string& source) {
  if (!isProviderName(receiver)) throw std::invalid_argument("FRAME_RECEIVER_INVALID");
  // FNV-1a: only one program of one version ever compares these numbers.
  uint64_t hash = 0xcbf29ce484222325;
  for (const char letter : receiver + source) hash = (hash ^ uint8_t(letter)) * 0x100000001b3;
  char text[17];
  std::snprintf(text, sizeof text, "%016llx", static_cast<unsigned long long>(hash));
  return text;
}

/* ---------------------------------------------------------------- the sending side */

struct Publisher {
  std::string place;
  std::string failure;
} publisher;

void stopPublisher() {
  if (!publisher.place.empty()) unlinkProvider(publisher.place);
  publisher = {};
}

void startPublisher(const Napi::CallbackInfo& info) {
  stopPublisher();
  const std::string place = meetingPlace(info[1].ToString(), info[2].ToString());
  try {
    linkProvider(place, info[0].ToString());
    publisher.place = place;
  } catch (const std::exception& error) {
    publisher.failure = error.what();
  }
}

Napi::Value publisherState(const Napi::CallbackInfo& info) {
  Napi::Object state = Napi::Object::New(info.Env());
  if (!publisher.failure.empty()) state.Set("nativeStatus", publisher.failure);
  return state;
}

/* ---------------------------------------------------------------- the receiving side */

/**
 * Follows one source on a thread of its own, asleep between two pictures, and brings each to JavaScript. While JavaScript is
 * busy one picture waits for it; what comes meanwhile is skipped.
 */
class Follower : public std::enable_shared_from_this<Follower> {
 public:
  /** `source` is the name that the pictures get, if they need one. */
  explicit Follower(std::shared_ptr<WayBack> back, std::string source = "") : back_(std::move(back)), source_(std::move(source)) {}

  void start(const std::string& provider) {
    std::thread([self = shared_from_this(), reader = FrameReader(provider)]() mutable { self->follow(reader); }).detach();
  }
  void stop() { stopped_ = true; }

 private:
  void follow(FrameReader& reader) {
    uint64_t last = 0;
    while (!stopped_ && back_->leads()) {
      if (!reader.wait(last, 50'000)) continue;
      if (delivering_) {
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
        continue;
      }
      // What a decoder showed before this source began is not part of it.
      FrameLease picture = reader.acquire(last, last ? 1 : 0);
      if (!picture) continue;
      last = picture.generation();
      delivering_ = true;
      const auto held = std::make_shared<FrameLease>(std::move(picture));
      back_->call([self = shared_from_this(), held](Napi::Env env, Napi::Function callback) {
        self->delivering_ = false;
        if (!self->stopped_) self->deliver(env, callback, std::move(*held));
      });
    }
  }

  void deliver(Napi::Env env, Napi::Function callback, FrameLease picture) {
    Napi::Object frame = textureOf(env, std::move(picture));
    if (!source_.empty()) {
      frame.Set("sourceId", source_);
      frame.Set("sequence", double(++sequence_));
    }
    callback.Call({frame});
  }

  const std::shared_ptr<WayBack> back_;
  const std::string source_;
  uint64_t sequence_ = 0;
  std::atomic<bool> stopped_{false};
  std::atomic<bool> delivering_{false};
};

std::shared_ptr<WayBack> wayTo(const Napi::Value& callback, const char* name) {
  const auto back = std::make_shared<WayBack>(callback.Env(), callback.As<Napi::Function>(), name);
  back->unref(callback.Env());
  return back;
}

/** Follows any provider until the function that it answers is called. */
Napi::Value follow(const Napi::CallbackInfo& info) {
  auto follower = std::make_shared<Follower>(wayTo(info[1], "frame follower"));
  follower->start(info[0].ToString());
  return Napi::Function::New(info.Env(), [follower](const Napi::CallbackInfo&) mutable {
    if (follower) follower->stop();
    // It leads to the callback, which mostly knows this function: they would keep each other for ever.
    follower = nullptr;
  });
}

struct Receiver {
  /** None when JavaScript wants only to know where pictures are. */
  std::shared_ptr<WayBack> back;
  /** Each with whoever brings its pictures, if anybody does. */
  std::map<std::string, std::shared_ptr<Follower>> sources;

  void close(const std::string& name, const std::string& source) {
    if (const auto& follower = sources[source]) follower->stop();
    unlinkProvider(meetingPlace(name, source));
  }
};

/** By name: a receiver travels to other processes in messages, so JavaScript holds it as text. */
thread_local std::map<std::string, Receiver> receivers;

Receiver& receiverOf(const Napi::Value& name) {
  const auto found = receivers.find(name.ToString());
  if (found == receivers.end()) throw Napi::Error::New(name.Env(), "FRAME_RECEIVER_CLOSED");
  return found->second;
}

Napi::Value createReceiver(const Napi::CallbackInfo& info) {
  const std::string name = randomName();
  receivers[name] = {info[0].IsFunction() ? wayTo(info[0], "frame receiver") : nullptr, {}};
  return Napi::String::New(info.Env(), name);
}

Napi::Value openNativeSource(const Napi::CallbackInfo& info) {
  Receiver& receiver = receiverOf(info[0]);
  const std::string source = info[1].ToString(), place = meetingPlace(info[0].ToString(), source);
  if (auto& follower = receiver.sources[source]; !follower && receiver.back) {
    follower = std::make_shared<Follower>(receiver.back, source);
    follower->start(place);
  }
  return Napi::String::New(info.Env(), place);
}

void closeNativeSource(const Napi::CallbackInfo& info) {
  Receiver& receiver = receiverOf(info[0]);
  const std::string source = info[1].ToString();
  receiver.close(info[0].ToString(), source);
  receiver.sources.erase(source);
}

void closeReceiver(const Napi::CallbackInfo& info) {
  const auto found = receivers.find(info[0].ToString());
  if (found == receivers.end()) return;
  for (const auto& [source, follower] : found->second.sources) found->second.close(found->first, source);
  receivers.erase(found);
}

/** Has a place that was given out before show this provider from now on, whatever it showed until then. */
void showAt(const Napi::CallbackInfo& info) {
  try {
    linkProvider(info[0].ToString(), info[1].ToString());
  } catch (const std::exception& error) {
    throw Napi::Error::New(info.Env(), error.what());
  }
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  exports.Set("startPublisher", Napi::Function::New(env, startPublisher));
  exports.Set("stopPublisher", Napi::Function::New(env, [](const Napi::CallbackInfo&) { stopPublisher(); }));
  exports.Set("publisherState", Napi::Function::New(env, publisherState));
  exports.Set("follow", Napi::Function::New(env, follow));
  exports.Set("createReceiver", Napi::Function::New(env, createReceiver));
  exports.Set("openNativeSource", Napi::Function::New(env, openNativeSource));
  exports.Set("showAt", Napi::Function::New(env, showAt));
  exports.Set("closeNativeSource", Napi::Function::New(env, closeNativeSource));
  exports.Set("closeReceiver", Napi::Function::New(env, closeReceiver));
  return exports;
}

}  // namespace

NODE_API_MODULE(lyr_frame_transport, init)
