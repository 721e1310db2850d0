// The video encoder when the machine is too slow, when nobody fetches its packets, and with everybody at it at once.
#include <atomic>
#include <optional>
#include <thread>
#include <vector>

#include "check.h"
#include "node/coded-error.h"
#include "pool/clock.h"
#include "video-encoder/frame-encoder.h"

using namespace lyr;

namespace {

constexpr uint32_t kWidth = 64, kHeight = 36;
constexpr EncoderProfile kRecording{.width = kWidth, .height = kHeight, .fps = 60, .kilobits = 100, .secondsBetweenKeys = 1};

/** A source of 60 frames a second, shown as fast as the test likes. Its time stamps begin now, so none of them is late. */
class Source {
 public:
  int64_t timeOf(int64_t frame) const { return start_ + frame * 1'000'000 / 60; }

  /** False when the encoder did not want the frame, which came `late` microseconds after its time. */
  bool show(FrameEncoder& encoder, int64_t frame, int64_t late = 0, uint64_t picture = 0) const {
    const std::optional<int64_t> place = encoder.reserve(timeOf(frame) + late, picture);
    const Image image{reinterpret_cast<const uint8_t*>(pixels_.data()), kWidth * 4, kWidth, kHeight, true};
    if (place) encoder.submit(image, 1, true, *place);
    return place.has_value();
  }

 private:
  const std::vector<uint32_t> pixels_ = std::vector<uint32_t>(kWidth * kHeight, 0xff305070);
  const int64_t start_ = nowMicroseconds();
};

/** An encoder that is not open yet is the slowest of all. */
void aRecordingOutlivesAnySlowness() {
  FrameEncoder encoder(kRecording);
  const Source source;
  std::vector<int64_t> shown;
  for (int64_t frame = 0; frame < 10 * 60; ++frame)
    if (source.show(encoder, frame)) shown.push_back(source.timeOf(frame));
  CHECK(!shown.empty() && encoder.counts().dropped == 10 * 60 - shown.size());
  encoder.open();
  while (encoder.counts().waitingFrames > 0) std::this_thread::yield();
  CHECK(source.show(encoder, 10 * 60));
  encoder.finish();
  const EncoderCounts counts = encoder.counts();
  CHECK(counts.encoded == shown.size() + 1 + counts.repeated);
  const auto packets = encoder.take(10'000);
  for (size_t i = 0; i < shown.size(); ++i) CHECK(packets[i].timestamp == shown[i]);
  CHECK(packets.back().timestamp == source.timeOf(10 * 60));
}

void aStreamSaysWhenTheProfileIsTooMuch() {
  EncoderProfile profile = kRecording;
  profile.live = true;
  FrameEncoder encoder(profile);
  const Source source;
  for (int64_t frame = 0; frame <= 10 * 60; ++frame) source.show(encoder, frame);
  std::string code;
  try {
    for (int64_t frame = 10 * 60; frame < 11 * 60; ++frame) source.show(encoder, frame);
  } catch (const CodedError& error) {
    code = error.code();
  }
  CHECK(code == "VIDEO_ENCODER_PROFILE_OVERLOAD");
}

void packetsNobodyTakesGoUpToTheNextKeyFrame() {
  FrameEncoder encoder(kRecording);
  encoder.open();
  const Source source;
  constexpr int64_t kFrames = 20 * 60;
  for (int64_t frame = 0; frame < kFrames; ++frame) {
    while (encoder.counts().waitingFrames > 1) std::this_thread::yield();
    CHECK(source.show(encoder, frame));
  }
  encoder.finish();
  const EncoderCounts counts = encoder.counts();
  CHECK(counts.encoded == kFrames && counts.forgotten > 0 && counts.forgotten % 60 == 0);
  const auto packets = encoder.take(kFrames);
  CHECK(packets.size() == kFrames - counts.forgotten && packets.size() > 10 * 60);
  CHECK(packets.front().key && !packets.front().description.empty() && packets[1].description.empty());
  CHECK(packets.back().timestamp == source.timeOf(kFrames - 1));
}

void anUnevenSourceBecomesAnEvenFilm() {
  // Microseconds, as frames of hidden pages come on a busy machine.
  constexpr int64_t kLate[] = {0, 6000, -5000, 1000, 8000, -2000, -7000, 3000};
  for (const uint32_t fps : {60u, 30u}) {
    EncoderProfile profile = kRecording;
    profile.fps = fps;
    FrameEncoder encoder(profile);
    encoder.open();
    const Source source;
    for (int64_t frame = 0; frame < 300; ++frame) {
      while (encoder.counts().waitingFrames > 1) std::this_thread::yield();
      const bool shown = source.show(encoder, frame, fps == 60 ? kLate[frame % 8] : kLate[frame % 8] / 2);
      // At half the rate it is every second frame, not now this one and now that one.
      CHECK(frame < 60 || shown == (fps == 60 || frame % 2 == 0));
    }
    encoder.finish();
    CHECK(encoder.counts().encoded >= 299 * fps / 60);
  }
}

/** A film whose pictures the program repeats, to have 60 frames a second. */
void aFilmInAProgramKeepsItsPictures() {
  for (const uint32_t fps : {25u, 50u})
    for (uint64_t begin = 0; begin < 60; begin += 10) {
      EncoderProfile profile = kRecording;
      profile.fps = fps;
      FrameEncoder encoder(profile);
      encoder.open();
      const Source source;
      uint64_t last = 0;
      for (int64_t frame = 0; frame < 240; ++frame) {
        while (encoder.counts().waitingFrames > 1) std::this_thread::yield();
        const uint64_t picture = (uint64_t(frame) * fps + begin) / 60;
        if (!source.show(encoder, frame, 0, picture)) continue;
        CHECK(frame < 120 || picture <= last + 1);
        last = picture;
      }
    }
}

void everybodyAtOnce() {
  for (int round = 0; round < 20; ++round) {
    FrameEncoder encoder(kRecording);
    std::atomic<bool> running{true};
    std::thread other([&] {
      while (running) {
        encoder.setKilobits(400);
        encoder.requestKey();
        encoder.counts();
        encoder.take(5);
      }
    });
    const Source source;
    source.show(encoder, 0);
    encoder.open();
    for (int64_t frame = 1; frame < 100; ++frame) source.show(encoder, frame);
    encoder.finish();
    running = false;
    other.join();
  }
}

}  // namespace

int main() {
  aRecordingOutlivesAnySlowness();
  aStreamSaysWhenTheProfileIsTooMuch();
  packetsNobodyTakesGoUpToTheNextKeyFrame();
  anUnevenSourceBecomesAnEvenFilm();
  aFilmInAProgramKeepsItsPictures();
  everybodyAtOnce();
  std::puts("encoder: all promises kept");
}
