#include "sound-road.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "begin.h"
#include "between-samples.h"
#include "node/coded-error.h"
#include "pool/clock.h"
#include "sound-server.h"

namespace lyr {
namespace {

constexpr uint32_t kRate = StreamClock::kRate, kFrameBytes = 2 * sizeof(float);
constexpr pa_sample_spec kFormat{PA_SAMPLE_FLOAT32LE, kRate, 2};
/** What the server may ask for at once and keep, in frames: about a third of it is on its way to the device and can't be changed. */
constexpr uint32_t kServerStore = kRate * 50 / 1000, kRequest = kRate * 10 / 1000;
/**
 * In bytes. The library cuts longer writes into pieces, and then the end of one does not always take the place of what was there: a
 * moment of sound that had just been muted was heard.
 */
constexpr size_t kMostWritten = 32'768;

// Microseconds.
constexpr int64_t kBeat = 10'000;
constexpr int64_t kLook = 97'000;
/** What is written now is there by then. */
constexpr double kWay = 8000;
/** Sound that is further off jumps to its place. */
constexpr double kMostError = 25'000;
/** In store beyond what a device needs, whatever that is. */
constexpr double kReserve = 100'000;
/** The device has stood still, or is another one: what was written is at the wrong place. */
constexpr double kOtherClock = 5000;
/** In which a smaller error is mostly gone. */
constexpr double kPatience = 3e6;
/** Nobody hears that sound is so much faster or slower. */
constexpr double kMostTrim = 0.002;

// Frames.
constexpr int64_t kStore = kRate * 400 / 1000, kPiece = kRate * 50 / 1000;
/** Around beginnings and ends, and the shortest change of a gain. */
constexpr int kFade = kRate * 3 / 1000;

/** From the moment when a picture is due to its light, in microseconds. Under a hold. */
double pictureDelay = 0;

}  // namespace

void SoundRoad::setPictureDelay(double milliseconds) {
  SoundServer::Hold hold;
  pictureDelay = milliseconds * 1000;
}

SoundRoad::SoundRoad(std::shared_ptr<SoundSource> sound) : sound_(std::move(sound)) {}

SoundRoad::~SoundRoad() {
  SoundServer::Hold hold;
  if (beat_) SoundServer::shared().api()->time_free(beat_);
  if (!stream_) return;
  pa_stream_set_latency_update_callback(stream_, nullptr, nullptr);
  pa_stream_disconnect(stream_);
  pa_stream_unref(stream_);
}

void SoundRoad::open(const std::string& device, uint32_t twin) {
  SoundServer& server = SoundServer::shared();
  SoundServer::Hold hold;
  if (!server.ready()) throw CodedError("SOUND_SERVER_MISSING", "Звуковой сервер не отвечает.");
  const std::string name = device.empty() ? "" : server.findOutput(device, twin).name;
  for (const auto& [number, output] : server.outputs())
    if (output.name == name) device_ = number;
  stream_ = pa_stream_new(server.context(), sound_->hasPicture() ? "Звук видео" : "Звук музыки", &kFormat, nullptr);
  if (!stream_) throw CodedError("SOUND_SERVER_MISSING", "Звуковой сервер не отвечает.");
  const auto learn = [](pa_stream* stream, void* road) {
    // As long as it has taken nothing it plays what it had before.
    const pa_timing_info* info = pa_stream_get_timing_info(stream);
    if (info && info->read_index > 0) static_cast<SoundRoad*>(road)->clock_.learn(*info);
    SoundServer::shared().signal();
  };
  pa_stream_set_latency_update_callback(stream_, learn, this);
  const pa_buffer_attr sizes{uint32_t(-1), kServerStore * kFrameBytes, 0, kRequest * kFrameBytes, uint32_t(-1)};
  // Where it was sent by name it must never be heard anywhere else.
  const int flags = PA_STREAM_ADJUST_LATENCY | PA_STREAM_START_CORKED | (name.empty() ? 0 : PA_STREAM_DONT_MOVE);
  pa_stream_connect_playback(stream_, name.empty() ? nullptr : name.c_str(), &sizes, pa_stream_flags_t(flags), nullptr, nullptr);
  const auto beat = [](pa_mainloop_api*, pa_time_event* event, const timeval*, void* given) {
    auto* road = static_cast<SoundRoad*>(given);
    road->beat();
    const uint64_t pause = road->clock_.known() && road->isSilent() ? kLook : kBeat;
    // All roads at the same time: the thread wakes up once.
    pa_context_rttime_restart(SoundServer::shared().context(), event, (pa_rtclock_now() / pause + 1) * pause);
  };
  beat_ = pa_context_rttime_new(server.context(), pa_rtclock_now(), beat, this);
  const auto isOver = [&] { return clock_.known() || !PA_STREAM_IS_GOOD(pa_stream_get_state(stream_)); };
  for (int second = 0; second < 5 && !isOver(); ++second) server.wait(isOver);
  if (!clock_.known()) throw CodedError("SOUND_OUTPUT_FAILED", "Звуковой сервер не дал отдельного выхода.");
}

bool SoundRoad::plays() const {
  SoundServer::Hold hold;
  // PipeWire keeps the stream without its device, and never connects it again.
  const bool hasDevice = device_ == PA_INVALID_INDEX || SoundServer::shared().outputs().contains(device_);
  return hasDevice && stream_ && PA_STREAM_IS_GOOD(pa_stream_get_state(stream_));
}

void SoundRoad::setGain(float gain, double milliseconds, double after) {
  SoundServer::Hold hold;
  const int64_t open = firstOpen();
  const double wanted = (double(nowMicroseconds()) + after * 1000 - clock_.heardAt(0)) * kRate / 1e6 / kFrames;
  const int64_t begin = after > 0 && clock_.known() ? std::max(open, int64_t(wanted)) : open;
  const auto length = int64_t(std::max<double>(kFade, milliseconds * kRate / 1000) / kFrames) + 1;
  const float from = gainAt(begin);
  std::erase_if(ramps_, [&](const Ramp& ramp) { return ramp.begin >= begin; });
  ramps_.push_back({begin, begin + length, from, gain});
  while (ramps_.size() > 1 && ramps_[1].begin <= open) ramps_.erase(ramps_.begin());
  write(begin, end_);
  if (beat_) pa_context_rttime_restart(SoundServer::shared().context(), beat_, pa_rtclock_now());
}

bool SoundRoad::isSilent() const { return ramps_.empty() || (ramps_.back().to == 0 && ramps_.back().end <= firstOpen()); }

float SoundRoad::gainAt(int64_t index) const {
  const auto later = std::ranges::find_if(ramps_, [&](const Ramp& ramp) { return ramp.begin > index; });
  if (later == ramps_.begin()) return 0;
  const auto& [begin, end, from, to] = *std::prev(later);
  return index >= end ? to : from + (to - from) * float(index - begin) / float(end - begin);
}

int64_t SoundRoad::firstOpen() const {
  if (!clock_.known()) return 0;
  return int64_t(std::max(0.0, clock_.openAt(double(nowMicroseconds()) + kWay)) / kFrames) + 1;
}

void SoundRoad::beat() {
  if (pa_stream_get_state(stream_) != PA_STREAM_READY) return;
  // Beginning so, it is heard soon, however much silence the device had in store.
  if (pa_stream_is_corked(stream_) == 1) return begin(pa_stream_cork(stream_, 0, nullptr, nullptr));
  const int64_t now = nowMicroseconds();
  if (now >= nextLook_) {
    begin(pa_stream_update_timing_info(stream_, nullptr, nullptr));
    nextLook_ = now + (clock_.known() ? kLook : 0);
  }
  // Another way of the pictures is followed so slowly that nobody hears it.
  const double most = isSilent() ? HUGE_VAL : double(now - lastBeat_) * kMostTrim;
  delay_ += std::clamp(pictureDelay - delay_, -most, most);
  lastBeat_ = now;
  // Nobody hears it: from a later moment on it can be made as well.
  if (isSilent()) return;
  sound_->fetch();
  SoundState state;
  if (!clock_.isCurrent() || !sound_->ring().look(state)) return;
  const bool hasGrown = state.written > std::exchange(state_.written, state.written);
  bool isOther = std::exchange(state_, state) != state || std::abs(clock_.heardAt(0) - began_) > kOtherClock;
  const int64_t open = firstOpen();
  // Some devices need more than what is there in time: better late than silent.
  const double late = std::max(0.0, clock_.heardAt(open * kFrames) - double(now) + kReserve - sound_->lead());
  if (std::abs(late - late_) > kMostError) {
    late_ = late;
    isOther = true;
  }
  if (isOther) make(open, open);
  else if (hasGrown && missing_ < end_) make(std::max(open, missing_), open);
  else if (end_ < open + (kStore - kPiece) / kFrames) make(std::max(open, end_), open);
}

/** From there on, as far as the store reaches. */
void SoundRoad::make(int64_t from, int64_t open) {
  // It stood still for longer than the store.
  if (from > end_) blockAt(from).place = {};
  const int64_t end = std::max(end_, open + kStore / kFrames);
  // Further back nothing is left of what was made, should the server have fallen behind so far.
  from = std::max(from, end - kBlocks + 1);
  if (missing_ >= from || missing_ < open) missing_ = end;
  began_ = clock_.heardAt(0);
  // Where something has come that was missing, all behind it is still as silent as it was.
  const bool goesOn = from > open;
  int64_t index = from;
  for (bool isOver = false; index < end && !isOver; ++index) {
    Block& block = blockAt(index);
    Place place = block.place;
    play(place, index, block.samples.data());
    const Place before = std::exchange(blockAt(index + 1).place, place);
    isOver = goesOn && missing_ <= index && index + 1 < end_ && before.level == 0 && place.level == 0;
  }
  end_ = std::max(end_, index);
  write(from, index);
}

/** One block from that place on, which moves behind it. */
void SoundRoad::play(Place& place, int64_t index, float* samples) {
  std::fill_n(samples, kFrames * 2, 0.0f);
  const bool runs = state_.pace == SoundPace::Timed;
  const double due = clock_.heardAt(index * kFrames) - (sound_->hasPicture() ? delay_ : 0) - late_;
  const double wanted = state_.position + (due - state_.due) * kRate / 1e6;
  const double newest = state_.written - kReach - kFade - kFrames;
  if (place.level == 0) {
    if (!runs || wanted < state_.position) return;
    place = {wanted, 0, state_.take};
  }
  const double error = (wanted - place.at) * 1e6 / kRate;
  double end = std::numeric_limits<double>::infinity();
  // What was heard before is void, or was to be heard up to where the film stopped, also when it runs again.
  if (place.take != state_.take) end = place.at;
  else if (!runs || std::abs(error) > kMostError) end = place.at < state_.position ? state_.position : place.at;
  if (end > newest && place.at > newest) {
    if (runs) missing_ = std::min(missing_, index);
    end = place.at;
  }
  const double step = runs ? 1 + std::clamp(error / kPatience, -kMostTrim, kMostTrim) : 1;

  constexpr uint32_t kAround = kFrames + 2 * kReach + 2;
  float frames[kAround * 2];
  const double first = std::floor(place.at) - kReach + 1;
  // Whole rounds of the ring further on, since there is nothing before its beginning.
  sound_->ring().take(first + SoundRing::kSamples, frames, kAround, 2);
  for (uint32_t frame = 0; frame < kFrames; ++frame) {
    place.level = std::clamp(place.level + (place.at < end ? 1.0f : -1.0f) / kFade, 0.0f, 1.0f);
    if (place.level == 0) return;
    const double whole = std::floor(place.at);
    float* sample = samples + frame * 2;
    readBetween(frames + size_t(whole - first - kReach + 1) * 2, place.at - whole, sample, sample + 1);
    sample[0] *= place.level;
    sample[1] *= place.level;
    place.at += step;
  }
}

void SoundRoad::write(int64_t from, int64_t end) {
  from = std::max(from, end_ - kBlocks + 1);
  if (from >= end) return;
  std::vector<float> samples(size_t(end - from) * kFrames * 2);
  float* sample = samples.data();
  for (int64_t index = from; index < end; ++index) {
    const float gain = gainAt(index), change = (gainAt(index + 1) - gain) / kFrames;
    for (uint32_t i = 0; i < kFrames * 2; ++i) *sample++ = blockAt(index).samples[i] * (gain + change * float(i / 2));
  }
  const int64_t place = from * kFrames * kFrameBytes;
  const size_t bytes = samples.size() * sizeof(float);
  for (size_t at = 0; at < bytes; at += kMostWritten) {
    const float* piece = samples.data() + at / sizeof(float);
    pa_stream_write(stream_, piece, std::min(kMostWritten, bytes - at), nullptr, place + int64_t(at), PA_SEEK_ABSOLUTE);
  }
}

}  // namespace lyr
