#include "frame-encoder.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "node/coded-error.h"
#include "picture/kernels.h"
#include "pool/clock.h"
#include "pool/team.h"

namespace lyr {
namespace {

constexpr int64_t kSecond = 1'000'000;
/** Programs have so many frames a second, or half as many. */
constexpr uint32_t kProgramRate = 60;
/** Frames come through JavaScript, which may be busy for a moment; only later than that has none come. */
constexpr int64_t kLongestWay = kSecond / 5;
/** Nobody sees that picture and sound are this far apart. */
constexpr int64_t kMostAhead = kSecond / 40;
/** Whoever is this far behind has no time for pictures that were there before. */
constexpr int64_t kMostDelay = kSecond;
constexpr size_t kFewFrames = 2;
/** Half a second of frames may wait, but never more than this. */
constexpr size_t kMostFrameBytes = 128 << 20;
/** Rows are converted side by side, this many pairs in a go. */
constexpr uint32_t kPairsOfRows = 135;
constexpr int64_t kPatience = 10 * kSecond;
/** Longer than an output takes to get ready after its first packet. */
constexpr size_t kSecondsOfPackets = 15;

}  // namespace

int codecThreads(const EncoderProfile& profile) {
  return int(std::clamp(std::thread::hardware_concurrency() / 2, 1u, profile.height > 1080 ? 8u : 4u));
}

FrameEncoder::~FrameEncoder() {
  {
    std::lock_guard guard(lock_);
    frames_.clear();
  }
  finish();
}

void FrameEncoder::open() {
  if (codec_) return;
  if (profile_.width % 2 == 0 && profile_.height % 2 == 0) codec_ = profile_.hevc ? openHevc(profile_) : openH264(profile_);
  if (!codec_) throw CodedError("VIDEO_ENCODER_PROFILE_UNAVAILABLE");
  {
    std::lock_guard guard(lock_);
    description_ = codec_->description();
    opened_ = true;
  }
  thread_ = std::thread([this] { work(); });
  pthread_setname_np(thread_.native_handle(), "video encoder");
}

std::optional<int64_t> FrameEncoder::reserve(int64_t timestamp, uint64_t content) {
  std::lock_guard guard(lock_);
  check();
  if (finishing_) return {};
  if (!firstTime_) firstTime_ = lastTime_ = timestamp;
  const int64_t place = placeOf(timestamp, content);
  if (place <= lastPlace_) {
    ++counts_.early;
    return {};
  }
  judgeLoad(timestamp);
  check();
  if (frames_.size() + coming_ >= mostFrames()) {
    ++counts_.dropped;
    return {};
  }
  ++coming_;
  return lastPlace_ = place;
}

int64_t FrameEncoder::placeOf(int64_t timestamp, uint64_t content) {
  const int64_t length = kSecond / profile_.fps;
  const int64_t quarters = 4 * (timestamp - *firstTime_) * profile_.fps / kSecond;
  // A film of 25 or 50 pictures lies unevenly among the program's frames, some of which only repeat one. Until a place is half
  // over, these leave it to the next new picture, which would be lost otherwise.
  if (kProgramRate % profile_.fps != 0 && content == std::exchange(lastContent_, content)) return (quarters - 2) / 4;
  interval_ += (std::clamp<int64_t>(timestamp - lastTime_, 0, 2 * length) - interval_) / 16;
  lastTime_ = timestamp;
  // Frames of twice the rate come at whole and at half places: neither may be a matter of chance.
  const int64_t place = (quarters + 1) / 4;
  // Of a source that comes unevenly no frame is lost for being a little early: it waits for the next place.
  const bool mayWait = interval_ > length * 9 / 10 && timeOf(lastPlace_ + 1) - timestamp < kMostAhead;
  return place <= lastPlace_ && mayWait ? lastPlace_ + 1 : place;
}

size_t FrameEncoder::mostFrames() const {
  return std::clamp<size_t>(kMostFrameBytes / frameBytes(), kFewFrames + 1, profile_.fps / 2 + 1);
}

void FrameEncoder::judgeLoad(int64_t timestamp) {
  if (frames_.size() + coming_ <= kFewFrames && conversion_ * profile_.fps <= kSecond) behindSince_.reset();
  else if (!behindSince_) behindSince_ = timestamp;
  else if (profile_.live && timestamp - *behindSince_ > kPatience) fail("VIDEO_ENCODER_PROFILE_OVERLOAD");
}

void FrameEncoder::submit(const Image& picture, uint64_t content, bool topDown, int64_t place) {
  const int64_t start = nowMicroseconds();
  Frame frame{nullptr, place};
  {
    std::lock_guard guard(lock_);
    if (!spare_.empty()) {
      frame.planes = std::move(spare_.back());
      spare_.pop_back();
    }
  }
  if (!frame.planes) frame.planes = std::make_unique_for_overwrite<uint8_t[]>(frameBytes());
  convert(picture, content, topDown, frame.planes.get());
  std::lock_guard guard(lock_);
  conversion_ += (nowMicroseconds() - start - conversion_) / 8;
  --coming_;
  frames_.push_back(std::move(frame));
  changed_.notify_all();
}

void FrameEncoder::convert(const Image& picture, uint64_t content, bool topDown, uint8_t* planes) {
  const Kernels& kernel = kernels();
  const uint32_t width = profile_.width, height = profile_.height;
  const Painting painting(picture, content, copies_, {}, true, width, height);
  uint8_t* const blue = planes + size_t{width} * height;
  uint8_t* const red = blue + size_t{width} * height / 4;
  const uint32_t pairs = height / 2, bands = (pairs + kPairsOfRows - 1) / kPairsOfRows;
  Team::shared().split(bands, [&](unsigned band) {
    std::vector<uint32_t> painted[2] = {std::vector<uint32_t>(width), std::vector<uint32_t>(width)};
    for (uint32_t pair = pairs * band / bands; pair < pairs * (band + 1) / bands; ++pair) {
      const uint32_t* rows[2];
      for (uint32_t line = 0; line < 2; ++line) {
        const uint32_t y = pair * 2 + line, from = topDown ? y : height - 1 - y;
        rows[line] = painting.ready(from);
        if (!rows[line]) {
          painting.paint(from, painted[line].data());
          rows[line] = painted[line].data();
        }
        kernel.luma(planes + size_t{y} * width, rows[line], width);
      }
      const size_t at = size_t{pair} * (width / 2);
      kernel.chroma(blue + at, red + at, rows[0], rows[1], width / 2);
    }
  });
}

void FrameEncoder::work() {
  while (next()) {
    bool key;
    uint32_t kilobits;
    {
      std::lock_guard guard(lock_);
      key = std::exchange(keyWanted_, false);
      kilobits = std::exchange(newKilobits_, 0);
    }
    if (kilobits) codec_->setKilobits(kilobits);
    encode(&shown_, key);
  }
  while (encode(nullptr, false));
}

bool FrameEncoder::next() {
  std::unique_lock guard(lock_);
  for (;;) {
    if (!failure_.empty()) return false;
    const bool started = shown_.planes != nullptr;
    const int64_t now = nowMicroseconds();
    if (!frames_.empty()) {
      const Frame& frame = frames_.front();
      // Places that were skipped show the picture before them, unless there is more urgent work.
      const bool urgent = frames_.size() > mostFrames() / 2 || now - timeOf(frame.place) > kMostDelay;
      if (!started || urgent || frame.place == shown_.place + 1) {
        if (started && spare_.size() <= kFewFrames) spare_.push_back(std::move(shown_.planes));
        shown_ = std::move(frames_.front());
        frames_.pop_front();
        return true;
      }
    } else {
      if (finishing_) return false;
      if (!started || coming_ > 0) {
        changed_.wait(guard);
        continue;
      }
      const int64_t late = now - timeOf(shown_.place + 2) - kLongestWay;
      if (late < 0) {
        changed_.wait_for(guard, std::chrono::microseconds(-late));
        continue;
      }
      // Whoever can't even keep up with a still picture leaves places out.
      if (late > kMostDelay) shown_.place += late * profile_.fps / kSecond;
    }
    ++shown_.place;
    lastPlace_ = std::max(lastPlace_, shown_.place);
    ++counts_.repeated;
    return true;
  }
}

bool FrameEncoder::encode(const Frame* frame, bool key) {
  try {
    std::optional<AccessUnit> unit = codec_->encode(frame ? frame->planes.get() : nullptr, frame ? frame->place : 0, key);
    if (!unit) return false;
    std::lock_guard guard(lock_);
    ++counts_.encoded;
    keep({std::move(unit->bytes), timeOf(unit->place), unit->key, {}});
    return true;
  } catch (const std::exception&) {
    std::lock_guard guard(lock_);
    fail("VIDEO_ENCODER_FAILED");
    return false;
  }
}

/** When nobody takes packets for too long, the oldest go, up to the next one that a decoder can begin with. */
void FrameEncoder::keep(EncodedPacket packet) {
  unbroken_ = unbroken_ || packet.key;
  if (unbroken_) packets_.push_back(std::move(packet));
  else ++counts_.forgotten;
  if (packets_.size() <= kSecondsOfPackets * profile_.fps) return;
  do {
    packets_.pop_front();
    ++counts_.forgotten;
  } while (!packets_.empty() && !packets_.front().key);
  if (packets_.empty()) {
    unbroken_ = false;
    keyWanted_ = true;
  }
}

std::deque<EncodedPacket> FrameEncoder::take(size_t most) {
  std::lock_guard guard(lock_);
  check();
  std::deque<EncodedPacket> taken;
  while (taken.size() < most && !packets_.empty()) {
    taken.push_back(std::move(packets_.front()));
    packets_.pop_front();
  }
  if (!taken.empty()) taken.front().description = std::exchange(description_, {});
  return taken;
}

void FrameEncoder::requestKey() {
  std::lock_guard guard(lock_);
  keyWanted_ = true;
}

bool FrameEncoder::setKilobits(uint32_t kilobits) {
  std::lock_guard guard(lock_);
  // HEVC keeps the rate it began with.
  if (!opened_ || profile_.hevc || finishing_ || !failure_.empty()) return false;
  newKilobits_ = kilobits;
  return true;
}

void FrameEncoder::finish() {
  {
    std::lock_guard guard(lock_);
    finishing_ = true;
    changed_.notify_all();
  }
  if (thread_.joinable()) thread_.join();
}

EncoderCounts FrameEncoder::counts() const {
  std::lock_guard guard(lock_);
  EncoderCounts counts = counts_;
  counts.waitingFrames = frames_.size();
  counts.waitingPackets = packets_.size();
  return counts;
}

void FrameEncoder::check() const {
  if (!failure_.empty()) throw CodedError(failure_);
}

void FrameEncoder::fail(const char* code) {
  if (failure_.empty()) failure_ = code;
  changed_.notify_all();
}

int64_t FrameEncoder::timeOf(int64_t place) const { return *firstTime_ + place * kSecond / profile_.fps; }

}  // namespace lyr
