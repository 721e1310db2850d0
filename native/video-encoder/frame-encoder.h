#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "codec.h"
#include "picture/painting.h"

namespace lyr {

struct EncodedPacket {
  /** One access unit, each of its parts behind its length. */
  std::vector<uint8_t> bytes;
  /** Microseconds of the media clock. */
  int64_t timestamp = 0;
  bool key = false;
  /** The decoder's configuration record, with the first packet taken. */
  std::vector<uint8_t> description;
};

struct EncoderCounts {
  uint64_t encoded = 0;
  /** Frames that came before the next place in time was due. */
  uint64_t early = 0;
  /** Pictures shown again because none came. */
  uint64_t repeated = 0;
  /** Frames that came while too many waited. */
  uint64_t dropped = 0;
  /** Packets that nobody took for too long. */
  uint64_t forgotten = 0;
  uint64_t waitingFrames = 0;
  uint64_t waitingPackets = 0;
};

/**
 * Encodes for streams and recordings, on a thread of its own. Frames of any size and rate come in; out comes the profile's size,
 * with the picture whole in its middle, at the profile's rate. No packet waits for a later frame.
 *
 * Time is divided into places of equal length. A machine that is too slow loses frames, never the time of those that remain.
 * Once the encoder has failed, every call throws the same code.
 *
 * `open`, `submit` and `finish` take their time and follow one another; the other calls never wait and may come from anywhere.
 */
class FrameEncoder {
 public:
  explicit FrameEncoder(const EncoderProfile& profile) : profile_(profile) {}
  ~FrameEncoder();
  FrameEncoder(const FrameEncoder&) = delete;
  FrameEncoder& operator=(const FrameEncoder&) = delete;

  void open();
  /**
   * The place of a frame with this time stamp, in microseconds of the media clock. Nothing when the frame is not wanted: it
   * came too early, or too many wait already. Whoever has been given a place submits a frame for it. `content` is as
   * in `submit`: equal means equal pixels.
   */
  std::optional<int64_t> reserve(int64_t timestamp, uint64_t content);
  /** Takes the picture over before it returns; encoding goes on afterwards. */
  void submit(const Image& picture, uint64_t content, bool topDown, int64_t place);
  std::deque<EncodedPacket> take(size_t most);
  void requestKey();
  bool setKilobits(uint32_t kilobits);
  /** Returns when all that was submitted is encoded. */
  void finish();
  EncoderCounts counts() const;

 private:
  /** Planar, half the colour resolution. */
  struct Frame {
    std::unique_ptr<uint8_t[]> planes;
    int64_t place = 0;
  };

  size_t frameBytes() const { return size_t{profile_.width} * profile_.height * 3 / 2; }
  void convert(const Image& picture, uint64_t content, bool topDown, uint8_t* planes);
  void work();
  /** Puts the next frame to encode into `shown_`, waiting for it. False when all is done. */
  bool next();
  /** False when the codec has nothing more to give. */
  bool encode(const Frame* frame, bool key);
  /** How many may wait to be encoded. */
  size_t mostFrames() const;
  // With `lock_` held.
  int64_t placeOf(int64_t timestamp, uint64_t content);
  void judgeLoad(int64_t timestamp);
  void keep(EncodedPacket packet);
  void check() const;
  void fail(const char* code);
  int64_t timeOf(int64_t place) const;

  const EncoderProfile profile_;
  std::unique_ptr<Codec> codec_;
  HalvedCopies copies_;
  std::thread thread_;
  /** What the encoder's thread encodes, and encodes again when nothing newer comes. */
  Frame shown_;

  mutable std::mutex lock_;
  std::condition_variable changed_;
  std::deque<Frame> frames_;
  std::vector<std::unique_ptr<uint8_t[]>> spare_;
  std::deque<EncodedPacket> packets_;
  std::vector<uint8_t> description_;
  std::string failure_;
  EncoderCounts counts_;
  bool opened_ = false, finishing_ = false, keyWanted_ = false;
  /** False while packets are worth nothing, because one that they build on was forgotten. */
  bool unbroken_ = true;
  uint32_t newKilobits_ = 0;
  /** Time stamp of place 0. */
  std::optional<int64_t> firstTime_;
  int64_t lastPlace_ = -1;
  /** Content and time stamp of the last frame, and the time between frames on average. */
  std::optional<uint64_t> lastContent_;
  int64_t lastTime_ = 0;
  int64_t interval_ = 0;
  /** Frames that have a place and are still being converted. */
  size_t coming_ = 0;
  /** How long frames take to be converted, in microseconds. */
  int64_t conversion_ = 0;
  /** Time stamp of the frame since which the machine has been too slow without a break. */
  std::optional<int64_t> behindSince_;
};

}  // namespace lyr
