#pragma once

#include <pulse/pulseaudio.h>

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "sound-source.h"
#include "stream-clock.h"

namespace lyr {

/**
 * Plays a film on one device, in step with its picture, or a song of a page. The sound server gets everything well before it is
 * heard, so that the machine may stand still for a while, and gets it anew whenever something has changed meanwhile: then what has
 * not left for the device yet is written over.
 */
class SoundRoad {
 public:
  explicit SoundRoad(std::shared_ptr<SoundSource> sound);
  ~SoundRoad();
  SoundRoad(const SoundRoad&) = delete;
  SoundRoad& operator=(const SoundRoad&) = delete;

  const std::shared_ptr<SoundSource>& sound() const { return sound_; }
  /**
   * Silent until there is a gain. Waits until it runs, and throws when it can't. `device` and `twin` are those of
   * `SoundServer::findOutput`.
   */
  void open(const std::string& device, uint32_t twin);
  /** In a straight line of so many milliseconds, which begins `after` milliseconds from now or as soon as it can. */
  void setGain(float gain, double milliseconds, double after);
  /** False when the device or the server has gone. */
  bool plays() const;

  /** From the moment when a picture is due to its light, in milliseconds: so much later a film is heard. */
  static void setPictureDelay(double milliseconds);

 private:
  static constexpr uint32_t kFrames = 64;
  static constexpr int64_t kBlocks = 1024;

  /** Where the sound stands: the frame to be heard next, as loud as the fades around beginnings and ends leave it. */
  struct Place {
    double at = 0;
    float level = 0;
    uint32_t take = 0;
  };
  /** A small piece of what the server has got, before its gain. From any of them on it can be made anew. */
  struct Block {
    Place place;
    std::array<float, kFrames * 2> samples;
  };
  struct Ramp {
    int64_t begin;
    int64_t end;
    float from;
    float to;
  };

  // From here on under a hold. Blocks are counted from the beginning of the stream.
  void beat();
  /** What the server will not have taken before it gets there. */
  int64_t firstOpen() const;
  void make(int64_t from, int64_t open);
  void play(Place& place, int64_t index, float* samples);
  void write(int64_t from, int64_t end);
  bool isSilent() const;
  float gainAt(int64_t index) const;
  Block& blockAt(int64_t index) { return blocks_[size_t(index % kBlocks)]; }

  const std::shared_ptr<SoundSource> sound_;
  pa_stream* stream_ = nullptr;
  /** The device that it was sent to by name, as the server counts them: one that comes back is another. */
  uint32_t device_ = PA_INVALID_INDEX;
  pa_time_event* beat_ = nullptr;
  int64_t nextLook_ = 0;
  StreamClock clock_;
  SoundState state_;
  /** When the stream began to be heard, as far as was known when the last blocks were made. */
  double began_ = 0;
  std::vector<Block> blocks_ = std::vector<Block>(kBlocks);
  /** The way of the pictures, as far as it is followed. */
  double delay_ = 0;
  int64_t lastBeat_ = 0;
  /** Microseconds by which it is heard too late, for want of store. */
  double late_ = 0;
  /** Up to here the server has got everything. */
  int64_t end_ = 0;
  /** From here on the sound had not come yet. */
  int64_t missing_ = 0;
  std::vector<Ramp> ramps_;
};

}  // namespace lyr
