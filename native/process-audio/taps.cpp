#include "taps.h"

#include <algorithm>

#include "pool/clock.h"

namespace lyr {
namespace {

constexpr pa_sample_spec kFormat{PA_SAMPLE_FLOAT32LE, 48000, 2};
constexpr uint32_t kFragment = 240;
/** A tap that is silent for so long, in microseconds, holds nobody up: its program has paused. */
constexpr int64_t kPatience = 20'000;

}  // namespace

Taps::Tap::~Tap() {
  pa_stream_set_read_callback(stream, nullptr, nullptr);
  pa_stream_disconnect(stream);
  pa_stream_unref(stream);
}

bool Taps::has(uint32_t key) const {
  const auto tap = taps_.find(key);
  return tap != taps_.end() && PA_STREAM_IS_GOOD(pa_stream_get_state(tap->second->stream));
}

void Taps::add(uint32_t key, pa_context* context, const std::string& source, bool one) {
  pa_stream* stream = pa_stream_new(context, "Звук приложения", &kFormat, nullptr);
  if (!stream) return;
  auto tap = std::make_unique<Tap>(*this, stream, state_.written);
  if (one) pa_stream_set_monitor_stream(stream, key);
  const auto read = [](pa_stream* stream, size_t, void* given) {
    auto& tap = *static_cast<Tap*>(given);
    const void* data = nullptr;
    size_t bytes = 0;
    while (pa_stream_readable_size(stream) > 0 && pa_stream_peek(stream, &data, &bytes) == 0 && bytes > 0) {
      tap.all.hear(tap, static_cast<const float*>(data), uint32_t(bytes / pa_frame_size(&kFormat)));
      pa_stream_drop(stream);
    }
  };
  pa_stream_set_read_callback(stream, read, tap.get());
  const pa_buffer_attr sizes{uint32_t(-1), uint32_t(-1), uint32_t(-1), uint32_t(-1), kFragment * uint32_t(pa_frame_size(&kFormat))};
  pa_stream_connect_record(stream, source.empty() ? nullptr : source.c_str(), &sizes,
                           pa_stream_flags_t(PA_STREAM_ADJUST_LATENCY | PA_STREAM_DONT_MOVE));
  taps_[key] = std::move(tap);
}

/** `samples` is nothing where the server has a hole. */
void Taps::hear(Tap& tap, const float* samples, uint32_t frames) {
  const int64_t now = nowMicroseconds();
  // It was silent while the others went on.
  tap.at = std::max(tap.at, state_.written);
  const size_t from = size_t(tap.at - state_.written) * kFormat.channels, count = size_t{frames} * kFormat.channels;
  if (sum_.size() < from + count) sum_.resize(from + count);
  if (samples) std::transform(samples, samples + count, &sum_[from], &sum_[from], std::plus());
  tap.at += frames;
  tap.heard = now;

  double whole = tap.at;
  for (const auto& [key, other] : taps_)
    if (now - other->heard < kPatience) whole = std::min(whole, other->at);
  const auto ready = uint32_t(std::max(0.0, whole - state_.written));
  if (ready == 0) return;
  ring_->put(state_.written, sum_.data(), ready, kFormat.channels);
  sum_.erase(sum_.begin(), sum_.begin() + ptrdiff_t{ready} * kFormat.channels);
  state_.written += ready;
  ring_->publish(state_);
}

}  // namespace lyr
