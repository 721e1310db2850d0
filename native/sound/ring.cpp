#include "ring.h"

#include <bit>

namespace lyr {

void SoundRing::publish(const SoundState& state) {
  const Words words = std::bit_cast<Words>(state);
  version_.fetch_add(1);
  std::atomic_thread_fence(std::memory_order_release);
  for (size_t i = 0; i < words.size(); ++i) words_[i].store(words[i], std::memory_order_relaxed);
  version_.fetch_add(1, std::memory_order_release);
}

bool SoundRing::look(SoundState& state) const {
  for (int attempt = 0; attempt < 1000; ++attempt) {
    const uint64_t version = version_.load(std::memory_order_acquire);
    if (version % 2) continue;
    Words words;
    for (size_t i = 0; i < words.size(); ++i) words[i] = words_[i].load(std::memory_order_relaxed);
    std::atomic_thread_fence(std::memory_order_acquire);
    if (version_.load(std::memory_order_relaxed) != version) continue;
    state = std::bit_cast<SoundState>(words);
    return true;
  }
  return false;
}

}  // namespace lyr
