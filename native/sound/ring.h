#pragma once

#include <array>
#include <atomic>
#include <cstdint>

namespace lyr {

enum class SoundPace : uint32_t {
  /** It has no times of its own. */
  AsItComes,
  /** `position` is due at `due`, the others follow from there. */
  Timed,
  /** Timed sound that has stopped. What lies before `position` is to be heard nevertheless. */
  Standing,
};

/**
 * Where a stream of sound stands. Frames are counted from its beginning, times are microseconds of the clock in pool/clock.h.
 * Pages read the same record out of a file, see packages/contracts/audio/sound-lanes.ts.
 */
struct SoundState {
  /** Rises whenever the sound before `position` has become void: after a seek, a gap, in another format. */
  uint32_t take = 0;
  uint32_t channels = 2;
  uint32_t rate = 48000;
  SoundPace pace = SoundPace::AsItComes;
  double position = 0;
  double due = 0;
  /** As many frames have been written. */
  double written = 0;

  bool operator==(const SoundState&) const = default;
};

/** Samples on their way, in memory that one thread writes while others read, in this process or in others. */
class SoundRing {
 public:
  static constexpr uint32_t kSamples = 1 << 17;

  SoundRing() { publish({}); }

  /** Interleaved samples; they count once `publish` says so. */
  void put(double position, const float* samples, uint32_t frames, uint32_t channels) {
    uint64_t at = uint64_t(position) * channels;
    for (uint64_t i = 0; i < uint64_t{frames} * channels; ++i, ++at) samples_[at % kSamples] = samples[i];
  }
  void take(double position, float* samples, uint32_t frames, uint32_t channels) const {
    uint64_t at = uint64_t(position) * channels;
    for (uint64_t i = 0; i < uint64_t{frames} * channels; ++i, ++at) samples[i] = samples_[at % kSamples];
  }

  void publish(const SoundState& state);
  /** False when the writer never comes to an end: it was killed amid a change. */
  bool look(SoundState& state) const;

 private:
  using Words = std::array<uint64_t, sizeof(SoundState) / 8>;
  static_assert(sizeof(SoundState) % 8 == 0);

  /** Odd while the words change. */
  std::atomic<uint64_t> version_{0};
  std::array<std::atomic<uint64_t>, std::tuple_size_v<Words>> words_{};
  std::array<float, kSamples> samples_{};
};

}  // namespace lyr
