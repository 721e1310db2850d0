#include "h264-encoder.h"

#include <pthread.h>
#include <x264.h>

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
/** Frames come through JavaScript, which may be busy for a moment; only later than that has none come. */
constexpr int64_t kLongestWay = kSecond / 5;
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

void append(std::vector<uint8_t>& bytes, const uint8_t* data, size_t count) { bytes.insert(bytes.end(), data, data + count); }

/** The record by which a decoder is set up: profile, level and both parameter sets. */
std::vector<uint8_t> describe(x264_t* encoder) {
  x264_nal_t* units = nullptr;
  int count = 0;
  x264_encoder_headers(encoder, &units, &count);
  std::vector<uint8_t> record;
  for (const int kind : {NAL_SPS, NAL_PPS}) {
    const auto unit = std::find_if(units, units + count, [&](const x264_nal_t& one) { return one.i_type == kind; });
    // Four bytes of length stand before each unit.
    const uint8_t* data = unit->p_payload + 4;
    const size_t size = unit->i_payload - 4;
    if (kind == NAL_SPS) record = {1, data[1], data[2], data[3], 0xff, 0xe1};
    else record.push_back(1);
    record.push_back(uint8_t(size >> 8));
    record.push_back(uint8_t(size));
    append(record, data, size);
  }
  // The high profile adds its colour format: 4:2:0 with 8 bits.
  if (record[1] == 100) record.insert(record.end(), {0xfd, 0xf8, 0xf8, 0});
  return record;
}

}  // namespace

H264Encoder::~H264Encoder() {
  {
    std::lock_guard guard(lock_);
    frames_.clear();
  }
  finish();
  if (encoder_) x264_encoder_close(encoder_);
}

void H264Encoder::open() {
  if (encoder_) return;
  x264_param_t settings;
  if (!profile_.available || x264_param_default_preset(&settings, "superfast", "zerolatency") < 0)
    throw CodedError("VIDEO_ENCODER_PROFILE_UNAVAILABLE");
  settings.i_log_level = X264_LOG_NONE;
  settings.i_threads = int(std::clamp(std::thread::hardware_concurrency() / 2, 1u, profile_.height > 1080 ? 8u : 4u));
  settings.i_csp = X264_CSP_I420;
  settings.i_width = int(profile_.width);
  settings.i_height = int(profile_.height);
  settings.i_fps_num = profile_.fps;
  settings.i_fps_den = 1;
  // Time stamps count places; some may stay empty.
  settings.b_vfr_input = 1;
  settings.i_timebase_num = 1;
  settings.i_timebase_den = profile_.fps;
  settings.i_keyint_max = std::max(1, int(profile_.secondsBetweenKeys * profile_.fps + 0.5));
  settings.b_repeat_headers = 0;
  settings.b_annexb = 0;
  settings.rc.i_rc_method = X264_RC_ABR;
  settings.rc.i_bitrate = settings.rc.i_vbv_max_bitrate = settings.rc.i_vbv_buffer_size = int(profile_.kilobits);
  settings.vui.i_colorprim = settings.vui.i_transfer = settings.vui.i_colmatrix = 1;
  settings.vui.b_fullrange = 0;
  settings.vui.i_chroma_loc = 1;
  if (x264_param_apply_profile(&settings, "high") == 0) encoder_ = x264_encoder_open(&settings);
  if (!encoder_) throw CodedError("VIDEO_ENCODER_PROFILE_UNAVAILABLE");
  {
    std::lock_guard guard(lock_);
    description_ = describe(encoder_);
    opened_ = true;
  }
  thread_ = std::thread([this] { work(); });
  pthread_setname_np(thread_.native_handle(), "video encoder");
}

std::optional<int64_t> H264Encoder::reserve(int64_t timestamp) {
  std::lock_guard guard(lock_);
  check();
  if (finishing_) return {};
  if (!firstTime_) firstTime_ = timestamp;
  const int64_t place = (2 * (timestamp - *firstTime_) * profile_.fps + kSecond) / (2 * kSecond);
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

size_t H264Encoder::mostFrames() const {
  return std::clamp<size_t>(kMostFrameBytes / frameBytes(), kFewFrames + 1, profile_.fps / 2 + 1);
}

void H264Encoder::judgeLoad(int64_t timestamp) {
  if (frames_.size() + coming_ <= kFewFrames && conversion_ * profile_.fps <= kSecond) behindSince_.reset();
  else if (!behindSince_) behindSince_ = timestamp;
  else if (profile_.live && timestamp - *behindSince_ > kPatience) fail("VIDEO_ENCODER_PROFILE_OVERLOAD");
}

void H264Encoder::submit(const Image& picture, uint64_t content, bool topDown, int64_t place) {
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

void H264Encoder::convert(const Image& picture, uint64_t content, bool topDown, uint8_t* planes) {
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

void H264Encoder::work() {
  while (next()) {
    bool key;
    uint32_t kilobits;
    {
      std::lock_guard guard(lock_);
      key = std::exchange(keyWanted_, false);
      kilobits = std::exchange(newKilobits_, 0);
    }
    if (kilobits) adopt(kilobits);
    encode(&shown_, key);
  }
  while (x264_encoder_delayed_frames(encoder_) > 0) encode(nullptr, false);
}

bool H264Encoder::next() {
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

void H264Encoder::adopt(uint32_t kilobits) {
  x264_param_t settings;
  x264_encoder_parameters(encoder_, &settings);
  settings.rc.i_bitrate = settings.rc.i_vbv_max_bitrate = settings.rc.i_vbv_buffer_size = int(kilobits);
  x264_encoder_reconfig(encoder_, &settings);
}

/** Without a frame: what the encoder still holds back. */
void H264Encoder::encode(const Frame* frame, bool key) {
  x264_picture_t input, output;
  x264_picture_init(&input);
  if (frame) {
    const int width = int(profile_.width), height = int(profile_.height);
    uint8_t* const planes = frame->planes.get();
    input.i_pts = frame->place;
    input.i_type = key ? X264_TYPE_IDR : X264_TYPE_AUTO;
    input.img.i_csp = X264_CSP_I420;
    input.img.i_plane = 3;
    input.img.plane[0] = planes;
    input.img.plane[1] = planes + size_t(width) * height;
    input.img.plane[2] = input.img.plane[1] + size_t(width) * height / 4;
    input.img.i_stride[0] = width;
    input.img.i_stride[1] = input.img.i_stride[2] = width / 2;
  }
  x264_nal_t* units = nullptr;
  int count = 0;
  const int size = x264_encoder_encode(encoder_, &units, &count, frame ? &input : nullptr, &output);
  std::lock_guard guard(lock_);
  if (size < 0) return fail("VIDEO_ENCODER_FAILED");
  if (size == 0) return;
  // All units of a frame lie behind one another.
  ++counts_.encoded;
  keep({{units[0].p_payload, units[0].p_payload + size}, timeOf(output.i_pts), output.b_keyframe != 0, {}});
}

/** When nobody takes packets for too long, the oldest go, up to the next one that a decoder can begin with. */
void H264Encoder::keep(EncodedPacket packet) {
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

std::deque<EncodedPacket> H264Encoder::take(size_t most) {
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

void H264Encoder::requestKey() {
  std::lock_guard guard(lock_);
  keyWanted_ = true;
}

bool H264Encoder::setKilobits(uint32_t kilobits) {
  std::lock_guard guard(lock_);
  if (!opened_ || finishing_ || !failure_.empty()) return false;
  newKilobits_ = kilobits;
  return true;
}

void H264Encoder::finish() {
  {
    std::lock_guard guard(lock_);
    finishing_ = true;
    changed_.notify_all();
  }
  if (thread_.joinable()) thread_.join();
}

EncoderCounts H264Encoder::counts() const {
  std::lock_guard guard(lock_);
  EncoderCounts counts = counts_;
  counts.waitingFrames = frames_.size();
  counts.waitingPackets = packets_.size();
  return counts;
}

void H264Encoder::check() const {
  if (!failure_.empty()) throw CodedError(failure_);
}

void H264Encoder::fail(const char* code) {
  if (failure_.empty()) failure_ = code;
  changed_.notify_all();
}

int64_t H264Encoder::timeOf(int64_t place) const { return *firstTime_ + place * kSecond / profile_.fps; }

}  // namespace lyr
