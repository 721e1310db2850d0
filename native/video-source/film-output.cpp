#include "film-output.h"

#include <alsa/asoundlib.h>
#include <alsa/pcm_external.h>
#include <dlfcn.h>
#include <sys/eventfd.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <stdexcept>

#include "pool/clock.h"
#include "sound/decoder-sound.h"

namespace lyr {
namespace {

constexpr unsigned kChannels = 2, kRate = 48000, kSampleBytes = sizeof(float), kFrameBytes = kChannels * kSampleBytes;

/** One opened output. The player has one at a time, and opens another for the next film. */
struct Output {
  snd_pcm_ioplug_t io{};
  DecoderSound& sound = DecoderSound::own();
  SoundState state;
  /** Of the ring: where this output's frame 0 lies. */
  double base = 0;
  /** Frames played when the clock last started or stopped, and when it started. 0: it stands. */
  uint64_t played = 0;
  int64_t since = 0;
  /** The pointer runs up to here, so that a player that looks seldom is not a whole buffer behind. */
  snd_pcm_uframes_t boundary = 1 << 30;
  /** Of a film with one channel, on both. */
  std::vector<float> both;

  uint64_t given() const { return uint64_t(state.written - base); }
  uint64_t position() const { return since ? played + uint64_t(nowMicroseconds() - since) * kRate / 1'000'000 : played; }

  void publish() {
    state.pace = since ? SoundPace::Timed : SoundPace::Standing;
    state.position = base + double(played);
    state.due = double(since);
    sound.ring.publish(state);
  }
  void run() {
    since = nowMicroseconds();
    publish();
  }
  void halt() {
    played = std::min(position(), given());
    since = 0;
    publish();
  }
  /** Begins anew. What was given and not played is void; a film that ended by itself leaves nothing of that kind. */
  void clear() {
    halt();
    if (played < given()) ++state.take;
    played = 0;
    base = state.written;
    publish();
  }
};

Output& of(snd_pcm_ioplug_t* io) { return *static_cast<Output*>(io->private_data); }

int start(snd_pcm_ioplug_t* io) {
  of(io).run();
  return 0;
}

int stop(snd_pcm_ioplug_t* io) {
  of(io).clear();
  return 0;
}

int pause(snd_pcm_ioplug_t* io, int on) {
  on ? of(io).halt() : of(io).run();
  return 0;
}

int prepare(snd_pcm_ioplug_t* io) {
  of(io).clear();
  return 0;
}

snd_pcm_sframes_t pointer(snd_pcm_ioplug_t* io) {
  Output& output = of(io);
  const uint64_t position = output.position();
  if (output.since && position > output.given()) {
    ++output.sound.starved;
    return -EPIPE;
  }
  return snd_pcm_sframes_t(position % output.boundary);
}

snd_pcm_sframes_t transfer(snd_pcm_ioplug_t* io, const snd_pcm_channel_area_t* areas, snd_pcm_uframes_t offset,
                           snd_pcm_uframes_t size) {
  Output& output = of(io);
  const auto* samples = reinterpret_cast<const float*>(static_cast<const char*>(areas[0].addr) + areas[0].first / 8);
  samples += offset * io->channels;
  if (io->channels == 1) {
    output.both.resize(size * kChannels);
    for (size_t i = 0; i < output.both.size(); ++i) output.both[i] = samples[i / kChannels];
    samples = output.both.data();
  }
  output.sound.ring.put(output.state.written, samples, uint32_t(size), kChannels);
  output.state.written += double(size);
  output.sound.ring.publish(output.state);
  return snd_pcm_sframes_t(size);
}

int delay(snd_pcm_ioplug_t* io, snd_pcm_sframes_t* frames) {
  const Output& output = of(io);
  *frames = std::max<snd_pcm_sframes_t>(0, snd_pcm_sframes_t(output.given()) - snd_pcm_sframes_t(output.position()));
  return 0;
}

int setSoftware(snd_pcm_ioplug_t* io, snd_pcm_sw_params_t* parameters) {
  return snd_pcm_sw_params_get_boundary(parameters, &of(io).boundary);
}

int close(snd_pcm_ioplug_t* io) {
  ::close(io->poll_fd);
  of(io).clear();
  delete &of(io);
  return 0;
}

const snd_pcm_ioplug_callback_t kCalls = [] {
  snd_pcm_ioplug_callback_t calls{};
  calls.start = start;
  calls.stop = stop;
  calls.pointer = pointer;
  calls.transfer = transfer;
  calls.close = close;
  calls.prepare = prepare;
  calls.pause = pause;
  calls.sw_params = setSoftware;
  calls.delay = delay;
  return calls;
}();

int open(snd_pcm_t** opened, const char* name, snd_pcm_stream_t stream, int mode) {
  auto* output = new Output;
  snd_pcm_ioplug_t& io = output->io;
  // A new output goes on where the last one ended.
  output->sound.ring.look(output->state);
  io.version = SND_PCM_IOPLUG_VERSION;
  io.name = "film";
  io.flags = SND_PCM_IOPLUG_FLAG_BOUNDARY_WA | SND_PCM_IOPLUG_FLAG_MONOTONIC;
  io.callback = &kCalls;
  io.private_data = output;
  // Always "there is room": the player asks how much anyway.
  io.poll_fd = eventfd(1, EFD_CLOEXEC);
  io.poll_events = POLLIN;
  if (const int error = snd_pcm_ioplug_create(&io, name, stream, mode); error < 0) {
    ::close(io.poll_fd);
    delete output;
    return error;
  }
  const unsigned access[] = {SND_PCM_ACCESS_RW_INTERLEAVED}, format[] = {SND_PCM_FORMAT_FLOAT};
  snd_pcm_ioplug_set_param_list(&io, SND_PCM_IOPLUG_HW_ACCESS, 1, access);
  snd_pcm_ioplug_set_param_list(&io, SND_PCM_IOPLUG_HW_FORMAT, 1, format);
  snd_pcm_ioplug_set_param_minmax(&io, SND_PCM_IOPLUG_HW_CHANNELS, 1, kChannels);
  snd_pcm_ioplug_set_param_minmax(&io, SND_PCM_IOPLUG_HW_RATE, kRate, kRate);
  snd_pcm_ioplug_set_param_minmax(&io, SND_PCM_IOPLUG_HW_BUFFER_BYTES, kSampleBytes * kRate / 100, kFrameBytes * kRate);
  snd_pcm_ioplug_set_param_minmax(&io, SND_PCM_IOPLUG_HW_PERIOD_BYTES, kSampleBytes * kRate / 400, kFrameBytes * kRate / 2);
  snd_pcm_ioplug_set_param_minmax(&io, SND_PCM_IOPLUG_HW_PERIODS, 2, 64);
  *opened = io.pcm;
  return 0;
}

std::string quoted(const std::string& text) {
  std::string result = "\"";
  for (const char letter : text) {
    if (letter == '"' || letter == '\\') result += '\\';
    result += letter;
  }
  return result + '"';
}

/** The library finds this component by its own path, so that both share their memory. No other output exists here. */
void writeConfiguration() {
  Dl_info component{};
  dladdr(reinterpret_cast<void*>(&openFilmOutput), &component);
  const std::string text = "pcm_type.lyr { lib " + quoted(component.dli_fname) + " }\npcm.film { type lyr }\n";
  // Stays open: the library reads it whenever it likes.
  const int file = memfd_create("film-output", 0);
  if (file < 0 || write(file, text.data(), text.size()) != ssize_t(text.size()))
    throw std::runtime_error("FILM_OUTPUT_UNAVAILABLE");
  setenv("ALSA_CONFIG_PATH", ("/proc/self/fd/" + std::to_string(file)).c_str(), 1);
}

}  // namespace

std::vector<std::pair<const char*, const char*>> openFilmOutput() {
  static const bool once = (writeConfiguration(), DecoderSound::own(), true);
  (void)once;
  return {
      {"ao", "alsa"},
      {"audio-device", "alsa/film"},
      // So much is there before it is due: a wireless loudspeaker and a busy machine need it early.
      {"alsa-buffer-time", "1000000"},
      {"alsa-periods", "8"},
      // The player would make one channel quieter on its way to two.
      {"audio-channels", "stereo,mono"},
      {"audio-samplerate", "48000"},
      {"audio-format", "float"},
      // The film must play even when nobody can hear it.
      {"audio-fallback-to-null", "yes"},
  };
}

}  // namespace lyr

#pragma GCC visibility push(default)
extern "C" {
SND_PCM_PLUGIN_DEFINE_FUNC(lyr) {
  (void)root;
  (void)conf;
  return lyr::open(pcmp, name, stream, mode);
}
SND_PCM_PLUGIN_SYMBOL(lyr);
}
#pragma GCC visibility pop
