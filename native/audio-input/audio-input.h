#pragma once

#include <pulse/pulseaudio.h>

#include <cstdint>
#include <deque>
#include <string>
#include <vector>

#include "process-audio/sound-source.h"

namespace lyr {

/** A device that sound comes from, as the sound server knows it. */
struct InputDevice {
  /** Stays the same when it is plugged in again and when the server restarts. */
  std::string id;
  std::string name;
  uint32_t channels = 0;
};

std::vector<InputDevice> listInputDevices();

struct InputPiece {
  /** Interleaved. */
  std::vector<float> samples;
  uint32_t frames = 0;
  /** Of its first frame; what was lost is counted, so that a gap can be seen. */
  uint64_t position = 0;
  uint32_t rate = 0;
};

/** Records all channels of one device as they are: nothing is mixed, resampled or moved to another device. */
class AudioInput final : public SoundSource {
 public:
  /** Throws when there is no such device. */
  explicit AudioInput(const std::string& device);
  ~AudioInput() override;
  AudioInput(const AudioInput&) = delete;
  AudioInput& operator=(const AudioInput&) = delete;

  uint32_t channels() const { return spec_.channels; }
  /** What has come since the last time, `most` frames of it. Throws when the device is gone. */
  InputPiece read(uint32_t most);

  /** Only for whoever carries it: then there is nothing to read. Too many channels don't fit, and it throws. */
  void setCarried(bool carried);
  const SoundRing& ring() const override { return ring_; }
  void check() override;

 private:
  void take();
  /** Into the ring. */
  void hand();
  /** Under a hold. */
  void letGo();

  pa_sample_spec spec_{};
  pa_stream* stream_ = nullptr;
  std::deque<float> waiting_;
  uint64_t position_ = 0;
  bool carried_ = false;
  SoundRing ring_;
  SoundState state_;
};

}  // namespace lyr
