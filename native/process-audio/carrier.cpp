#include "carrier.h"

#include <pthread.h>

#include <chrono>

namespace lyr {
namespace {

/** The page looks every few milliseconds too. */
constexpr auto kBeat = std::chrono::milliseconds(3);

}  // namespace

Carrier& Carrier::shared() {
  // Never ended: its thread runs until the process exits.
  static auto* carrier = new Carrier();
  return *carrier;
}

Carrier::Carrier() {
  std::thread thread([this] { work(); });
  pthread_setname_np(thread.native_handle(), "sound carrier");
  thread.detach();
}

void Carrier::work() {
  for (;;) {
    {
      std::unique_lock guard(lock_);
      begun_.wait(guard, [this] { return !ways_.empty(); });
      for (const auto& [source, way] : ways_) way.lane->carry(way.sound->ring());
    }
    std::this_thread::sleep_for(kBeat);
  }
}

void Carrier::begin(const std::string& source, std::shared_ptr<SoundSource> sound, std::unique_ptr<PageLane> lane) {
  std::lock_guard guard(lock_);
  ways_[source] = {std::move(sound), std::move(lane)};
  begun_.notify_one();
}

void Carrier::end(const std::string& source) {
  std::lock_guard guard(lock_);
  ways_.erase(source);
}

std::optional<Listening> Carrier::listening(const std::string& source) {
  std::lock_guard guard(lock_);
  const auto way = ways_.find(source);
  if (way == ways_.end()) return {};
  return way->second.lane->listening();
}

}  // namespace lyr
