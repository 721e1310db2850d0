#include "audio-input.h"

#include <algorithm>
#include <optional>
#include <stdexcept>

#include "node/coded-error.h"
#include "process-audio/sound-server.h"

namespace lyr {
namespace {

constexpr uint32_t kFragmentMs = 10;
/** Who does not read for so long gets the newest sound, not what was played then. */
constexpr uint32_t kLongestWait = 1;
/** Of more there would not be enough in the ring for a busy machine. */
constexpr uint32_t kMostCarried = 8;

struct Found {
  InputDevice device;
  pa_sample_spec spec;
  pa_channel_map map;
};

/** Under a hold. What other programs play can be recorded, too, but is no device. */
std::vector<Found> findDevices() {
  SoundServer& server = SoundServer::shared();
  struct Search {
    SoundServer& server;
    std::vector<Found> found;
    bool done = false;
  } search{server};
  if (!server.ready()) return {};
  const auto take = [](pa_context*, const pa_source_info* info, int end, void* given) {
    auto& search = *static_cast<Search*>(given);
    if (info && info->monitor_of_sink == PA_INVALID_INDEX)
      search.found.push_back({{info->name, info->description ? info->description : info->name, info->sample_spec.channels},
                              info->sample_spec,
                              info->channel_map});
    if (!end) return;
    search.done = true;
    search.server.signal();
  };
  pa_operation* operation = pa_context_get_source_info_list(server.context(), take, &search);
  if (!operation) return {};
  server.wait([&] { return search.done; });
  // Too late from here on: there is nobody to take the answer.
  pa_operation_cancel(operation);
  pa_operation_unref(operation);
  return std::move(search.found);
}

}  // namespace

std::vector<InputDevice> listInputDevices() {
  SoundServer::Hold hold;
  std::vector<InputDevice> devices;
  for (const Found& found : findDevices()) devices.push_back(found.device);
  return devices;
}

AudioInput::AudioInput(const std::string& device) {
  SoundServer::Hold hold;
  const std::vector<Found> devices = findDevices();
  const auto found = std::ranges::find(devices, device, [](const Found& one) { return one.device.id; });
  if (found == devices.end()) throw CodedError("AUDIO_INPUT_MISSING", "Аудиоустройство отключено.");
  spec_ = {PA_SAMPLE_FLOAT32NE, found->spec.rate, found->spec.channels};
  SoundServer& server = SoundServer::shared();
  stream_ = pa_stream_new(server.context(), "ЛИР: аудиовход", &spec_, &found->map);
  if (!stream_) throw CodedError("AUDIO_INPUT_FAILED", "Аудиоустройство не открылось.");
  pa_stream_set_read_callback(stream_, [](pa_stream*, size_t, void* self) { static_cast<AudioInput*>(self)->take(); }, this);
  pa_stream_set_state_callback(stream_, [](pa_stream*, void* server) { static_cast<SoundServer*>(server)->signal(); }, &server);
  const uint32_t fragment = uint32_t(pa_usec_to_bytes(kFragmentMs * 1000, &spec_));
  const pa_buffer_attr buffer{uint32_t(-1), uint32_t(-1), uint32_t(-1), uint32_t(-1), fragment};
  const auto flags = pa_stream_flags_t(PA_STREAM_DONT_MOVE | PA_STREAM_ADJUST_LATENCY);
  pa_stream_connect_record(stream_, device.c_str(), &buffer, flags);
  server.wait([this] { return pa_stream_get_state(stream_) != PA_STREAM_CREATING; });
  if (pa_stream_get_state(stream_) == PA_STREAM_READY) return;
  letGo();
  throw CodedError("AUDIO_INPUT_FAILED", "Аудиоустройство не открылось.");
}

AudioInput::~AudioInput() {
  SoundServer::Hold hold;
  letGo();
}

void AudioInput::letGo() {
  pa_stream_set_read_callback(stream_, nullptr, nullptr);
  // A slow device may open only when nobody waits for it any more, and can't be closed before.
  const auto closeLate = [](pa_stream* stream, void*) {
    if (pa_stream_get_state(stream) == PA_STREAM_READY) pa_stream_disconnect(stream);
  };
  pa_stream_set_state_callback(stream_, closeLate, nullptr);
  pa_stream_disconnect(stream_);
  pa_stream_unref(stream_);
}

void AudioInput::take() {
  const void* data = nullptr;
  size_t bytes = 0;
  while (pa_stream_readable_size(stream_) > 0 && pa_stream_peek(stream_, &data, &bytes) == 0 && bytes > 0) {
    const size_t count = bytes / sizeof(float);
    const auto* samples = static_cast<const float*>(data);
    // A hole in the recording is silence.
    if (samples) waiting_.insert(waiting_.end(), samples, samples + count);
    else waiting_.insert(waiting_.end(), count, 0);
    pa_stream_drop(stream_);
  }
  if (carried_) return hand();
  const size_t most = size_t{spec_.rate} * spec_.channels * kLongestWait;
  if (waiting_.size() <= most) return;
  const size_t lost = (waiting_.size() - most) / spec_.channels;
  waiting_.erase(waiting_.begin(), waiting_.begin() + ptrdiff_t(lost * spec_.channels));
  position_ += lost;
}

void AudioInput::hand() {
  const std::vector<float> samples(waiting_.begin(), waiting_.end());
  waiting_.clear();
  const auto frames = uint32_t(samples.size() / spec_.channels);
  ring_.put(state_.written, samples.data(), frames, spec_.channels);
  state_.written += frames;
  position_ += frames;
  ring_.publish(state_);
}

void AudioInput::setCarried(bool carried) {
  if (carried && spec_.channels > kMostCarried) throw std::runtime_error("AUDIO_INPUT_TOO_WIDE");
  SoundServer::Hold hold;
  carried_ = carried;
  if (!carried) return;
  waiting_.clear();
  state_ = {.take = state_.take + 1,
            .channels = spec_.channels,
            .rate = spec_.rate,
            .position = state_.written,
            .written = state_.written};
  ring_.publish(state_);
}

void AudioInput::check() {
  SoundServer::Hold hold;
  if (pa_stream_get_state(stream_) != PA_STREAM_READY) throw CodedError("AUDIO_INPUT_LOST", "Аудиоустройство отключено.");
}

InputPiece AudioInput::read(uint32_t most) {
  SoundServer::Hold hold;
  InputPiece piece{.position = position_, .rate = spec_.rate};
  piece.frames = uint32_t(std::min<size_t>(most, waiting_.size() / spec_.channels));
  if (piece.frames == 0) check();
  const auto end = waiting_.begin() + ptrdiff_t(size_t{piece.frames} * spec_.channels);
  piece.samples.assign(waiting_.begin(), end);
  waiting_.erase(waiting_.begin(), end);
  position_ += piece.frames;
  return piece;
}

}  // namespace lyr
