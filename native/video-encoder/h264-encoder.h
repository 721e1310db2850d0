#pragma once

#include <condition_variable>
#include <cstdint>
#include <deque>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "picture/painting.h"

struct x264_t;

namespace lyr {

struct EncoderProfile {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t fps = 0;
  uint32_t kilobits = 0;
  double secondsBetweenKeys = 2;
  /** False for what this encoder can't make: another codec, a picture with odd sides. */
  bool available = true;
};

/** One access unit, each of its parts behind its length. */
struct EncodedPacket {
  std::vector<uint8_t> bytes;
  /** Microseconds of the media clock. */
  int64_t timestamp = 0;
  bool key = false;
  /** The decoder's configuration record, with the first packet. */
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
  uint64_t waitingFrames = 0;
  uint64_t waitingPackets = 0;
};

/**
 * H.264 for streams and recordings, on a thread of its own. Frames of any size and rate come in; out comes the profile's size,
 * with the picture whole in its middle, and at most the profile's rate. No packet waits for a later frame.
 *
 * Once it has failed, every call throws the same code.
 */
class H264Encoder {
 public:
  explicit H264Encoder(const EncoderProfile& profile) : profile_(profile) {}
  ~H264Encoder();
  H264Encoder(const H264Encoder&) = delete;
  H264Encoder& operator=(const H264Encoder&) = delete;

  void open();
  /** Takes the picture over before it returns; encoding goes on afterwards. `timestamp`: microseconds of the media clock. */
  void submit(const Image& picture, uint64_t content, bool topDown, int64_t timestamp);
  std::deque<EncodedPacket> take(size_t most);
  void requestKey();
  bool setKilobits(uint32_t kilobits);
  /** Returns when all that was submitted is encoded. */
  void finish();
  EncoderCounts counts() const;

 private:
  /** Planar, half the colour resolution. */
  struct Frame {
    std::vector<uint8_t> planes;
    int64_t place = 0;
  };

  void convert(const Image& picture, uint64_t content, bool topDown, uint8_t* planes);
  void work();
  /** The next frame to encode, waiting for it; nothing when all is done. */
  std::shared_ptr<Frame> next();
  void encode(Frame* frame, bool key);
  void adopt(uint32_t kilobits);
  // With `lock_` held.
  bool reserve(int64_t timestamp);
  void check() const;
  void fail(const char* code);
  int64_t timeOf(int64_t place) const;

  const EncoderProfile profile_;
  x264_t* encoder_ = nullptr;
  std::vector<uint8_t> description_;

  std::mutex converting_;
  HalvedCopies copies_;

  mutable std::mutex lock_;
  std::condition_variable changed_;
  std::deque<std::shared_ptr<Frame>> frames_;
  std::deque<EncodedPacket> packets_;
  std::string failure_;
  EncoderCounts counts_;
  bool started_ = false, finishing_ = false, keyWanted_ = false;
  uint32_t newKilobits_ = 0;
  /** Time is divided into places of equal length, counted from the first frame. */
  int64_t firstTime_ = 0;
  int64_t lastPlace_ = -1;
  /** The last frame took longer to get here than the profile has time for one. */
  bool slowToConvert_ = false;
  /** Since when the machine has been too slow, without a break. */
  int64_t behindSince_ = 0;
  std::shared_ptr<Frame> shown_;

  std::thread thread_;
};

}  // namespace lyr
