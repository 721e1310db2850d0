#include "page-lane.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>

#include "pool/clock.h"

namespace lyr {
namespace {

constexpr off_t kMarkAt = 64, kHeadsAt = 4096, kListeningAt = kHeadsAt + 64 * PageLane::kLanes, kSamplesAt = 8192;
constexpr off_t kLaneBytes = off_t{SoundRing::kSamples} * sizeof(float);

/** As it stands in the file. The page takes it when it reads the same twice. */
struct Head {
  SoundState state;
  /** When it was written: from this the page learns how its clock lies to ours. */
  double written = 0;
  uint32_t claim = 0;
  uint32_t spare[3] = {};
};
static_assert(sizeof(Head) == 64);

struct Report {
  uint32_t claim = 0;
  Listening listening;
};

}  // namespace

PageLane::PageLane(const std::string& path, const std::string& mark, uint32_t lane, uint32_t claim)
    : file_(open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW)), lane_(lane), claim_(claim) {
  std::string found(mark.size(), ' ');
  struct stat status {};
  const bool sound = file_ >= 0 && lane < kLanes && mark.size() == 32 && fstat(file_, &status) == 0 &&
                     status.st_size == kSamplesAt + kLaneBytes * kLanes &&
                     pread(file_, found.data(), found.size(), kMarkAt) == ssize_t(found.size()) && found == mark;
  const bool room = sound && posix_fallocate(file_, kSamplesAt + kLaneBytes * lane, kLaneBytes) == 0;
  if (room) return;
  if (file_ >= 0) close(file_);
  throw std::runtime_error(sound ? "SOUND_MEMORY_FULL" : "SOUND_LANE_INVALID");
}

PageLane::~PageLane() { close(file_); }

void PageLane::carry(const SoundRing& ring) {
  SoundState state;
  if (!ring.look(state)) return;
  const bool anew = !begun_ || state.take != last_.take || state.channels != last_.channels;
  const double oldest = state.written - double(SoundRing::kSamples / state.channels);
  writeSamples(ring, std::max({anew ? state.position : last_.written, oldest, 0.0}), state);
  Head head{state, double(nowMicroseconds()), claim_};
  if (pwrite(file_, &head, sizeof head, kHeadsAt + off_t(sizeof head) * lane_) < 0) return;
  last_ = state;
  begun_ = true;
}

void PageLane::writeSamples(const SoundRing& ring, double from, const SoundState& state) {
  std::vector<float> samples;
  while (from < state.written) {
    const uint64_t at = uint64_t(from) * state.channels % SoundRing::kSamples;
    // Up to the end of the place; a frame may lie across it.
    const auto frames = uint32_t(std::min<double>(state.written - from, 4096));
    samples.resize(size_t{frames} * state.channels);
    ring.take(from, samples.data(), frames, state.channels);
    const size_t first = std::min<size_t>(samples.size(), SoundRing::kSamples - at);
    const off_t lane = kSamplesAt + kLaneBytes * lane_;
    const auto write = [&](const float* data, size_t count, off_t place) {
      return count == 0 || pwrite(file_, data, count * sizeof(float), place) >= 0;
    };
    if (!write(samples.data(), first, lane + off_t(at * sizeof(float))) ||
        !write(samples.data() + first, samples.size() - first, lane))
      return;
    from += frames;
  }
}

Listening PageLane::listening() const {
  Report report;
  const bool ours = pread(file_, &report, sizeof report, kListeningAt + off_t{64} * lane_) == ssize_t(sizeof report) &&
                    report.claim == claim_;
  return ours ? report.listening : Listening();
}

std::vector<float> PageLane::read(uint32_t from, uint32_t frames) const {
  constexpr uint32_t kFrames = SoundRing::kSamples / 2;
  const uint32_t at = from % kFrames, first = std::min(frames, kFrames - at);
  std::vector<float> samples(size_t{frames} * 2);
  const off_t lane = kSamplesAt + kLaneBytes * lane_;
  constexpr size_t kFrameBytes = 2 * sizeof(float);
  const bool whole = pread(file_, samples.data(), first * kFrameBytes, lane + off_t(at * kFrameBytes)) >= 0 &&
                     pread(file_, samples.data() + size_t{first} * 2, (frames - first) * kFrameBytes, lane) >= 0;
  return whole ? samples : std::vector<float>(samples.size());
}

}  // namespace lyr
