#pragma once

#include <pulse/pulseaudio.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "sound/ring.h"

namespace lyr {

/** Records any number of streams of the sound server and makes one sound of them. Runs on the server's thread. */
class Taps {
 public:
  ~Taps() { clear(); }

  /** What an output plays, under a name of the caller's choice. */
  void addOutput(uint32_t key, pa_context* context, const std::string& output) { add(key, context, output + ".monitor", false); }
  /** What one stream plays, wherever that is. */
  void addPlayback(uint32_t playback, pa_context* context) { add(playback, context, "", true); }
  /** False also when the server has ended the recording: it does so when a stream moves to another output. */
  bool has(uint32_t key) const;
  void remove(uint32_t key) { taps_.erase(key); }
  void clear() { taps_.clear(); }

  const SoundRing& ring() const { return *ring_; }

 private:
  struct Tap {
    Taps& all;
    pa_stream* stream;
    /** The frame that its next sample belongs to, and when the last ones came. */
    double at = 0;
    int64_t heard = 0;
    ~Tap();
  };

  void add(uint32_t key, pa_context* context, const std::string& source, bool one);
  void hear(Tap& tap, const float* samples, uint32_t frames);

  const std::unique_ptr<SoundRing> ring_ = std::make_unique<SoundRing>();
  SoundState state_;
  /** What has come from some of the taps and not yet from all. */
  std::vector<float> sum_;
  std::map<uint32_t, std::unique_ptr<Tap>> taps_;
};

}  // namespace lyr
