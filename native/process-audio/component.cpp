// The sound of decoders and of other programs, by their process ids: in pieces for whoever asks, or carried into pages.
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "application.h"
#include "carrier.h"
#include "film-sound.h"
#include "lane-at.h"
#include "node/background.h"
#include "node/texture.h"
#include "pool/clock.h"
#include "program-sound.h"
#include "song-sound.h"
#include "sound-road.h"
#include "sound-server.h"
#include "sound/process.h"

using namespace lyr;

namespace {

/**
 * A film's sound is there before it is due. Who gets it in pieces keeps some of it in store and plays it a little later than
 * that: so much earlier, in microseconds, it must leave to be heard with its picture.
 */
constexpr int64_t kLead = 15'000;

/** The microphone that the studio is to video calls; native/conference-device makes it. */
constexpr char kCallMicrophone[] = "studio.lyr.conference-audio";

struct Source {
  std::shared_ptr<SoundSource> sound;
  /** Meant whatever else it is told, with everything below it; see `ProgramSound`. 0: nothing. */
  int root = 0;
  /** Of those who ask for pieces. */
  uint32_t take = 0;
  double position = 0;
};

std::map<std::string, Source> sources;

Source& sourceOf(const Napi::Value& id) {
  const auto found = sources.find(id.ToString());
  if (found == sources.end()) throw CodedError("AUDIO_SOURCE_MISSING", "Не найден звуковой источник.");
  return found->second;
}

template <class Call>
auto guarded(Call call) {
  return [call](const Napi::CallbackInfo& info) -> Napi::Value {
    try {
      return call(info);
    } catch (const std::exception& error) {
      throw errorOf(info.Env(), error);
    }
  };
}

/* ---------------------------------------------------------------- who has sound */

Napi::Object rowOf(Napi::Env env, const ProcessRow& process) {
  Napi::Object row = Napi::Object::New(env);
  Napi::Array ancestors = Napi::Array::New(env);
  for (const int ancestor : process.ancestors) ancestors.Set(ancestors.Length(), ancestor);
  row.Set("pid", process.process);
  row.Set("startedAt", std::to_string(process.startedAt));
  row.Set("name", process.name);
  row.Set("bundleId", process.application);
  row.Set("executable", process.executable);
  row.Set("parentPid", process.ancestors.empty() ? 0 : process.ancestors.front());
  row.Set("ancestors", ancestors);
  // All processes of the studio come from the one that started this one.
  const int studio = getppid();
  row.Set("ownProcess", process.process == studio || std::ranges::count(process.ancestors, studio) > 0);
  return row;
}

Napi::Value list(const Napi::CallbackInfo& info) {
  std::map<int, std::string> playing;
  std::set<int> onCall;
  for (const int decoder : DecoderSound::processes())
    if (DecoderSound::of(decoder)) playing[decoder];
  {
    SoundServer::Hold hold;
    if (SoundServer::shared().ready()) {
      for (const auto& [playback, what] : SoundServer::shared().playbacks()) playing.try_emplace(what.process, what.name);
      onCall = SoundServer::shared().recordersOf(kCallMicrophone);
    }
  }
  Napi::Array rows = Napi::Array::New(info.Env());
  for (const auto& [process, name] : playing) {
    const ProcessRow known = describe(process, name);
    if (!known.startedAt) continue;
    Napi::Object row = rowOf(info.Env(), known);
    row.Set("onCall", onCall.contains(process));
    rows.Set(rows.Length(), row);
  }
  return rows;
}

Napi::Value describeProcess(const Napi::CallbackInfo& info) {
  const ProcessRow process = describe(int(wholeNumber(info[0], 1, INT32_MAX, "process id")));
  if (!process.startedAt) throw CodedError("AUDIO_PROCESS_EXITED", "Приложение завершилось.");
  Napi::Object row = rowOf(info.Env(), process);
  // Whatever opens its sound later is taken before it can be heard.
  row.Set("prearmPowerPoint", true);
  return row;
}

/* ---------------------------------------------------------------- sources */

std::set<int> processesOf(const Napi::Value& rows) {
  std::set<int> processes;
  if (!rows.IsArray()) throw CodedError("AUDIO_PROCESS_ARGUMENT_INVALID");
  const auto list = rows.As<Napi::Array>();
  for (uint32_t i = 0; i < list.Length(); ++i) {
    const Napi::Value row = list[i];
    if (!row.IsObject()) throw CodedError("AUDIO_PROCESS_ARGUMENT_INVALID");
    processes.insert(int(wholeNumber(row.As<Napi::Object>().Get("pid"), 1, INT32_MAX, "process id")));
  }
  return processes;
}

Napi::Value begin(const Napi::CallbackInfo& info, std::shared_ptr<SoundSource> sound, int root) {
  SoundState now;
  sound->ring().look(now);
  const double position = now.pace == SoundPace::AsItComes ? now.written : now.position;
  sources[info[0].ToString()] = {std::move(sound), root, now.take, position};
  Napi::Object answer = Napi::Object::New(info.Env());
  answer.Set("ok", true);
  answer.Set("channels", now.channels);
  answer.Set("sampleRate", now.rate);
  return answer;
}

Napi::Value start(const Napi::CallbackInfo& info) {
  std::set<int> processes = processesOf(info[1]);
  const int root = std::max(0, info[2].ToNumber().Int32Value());
  if (root) processes.insert(root);
  std::shared_ptr<SoundSource> sound;
  for (const int process : processes)
    if (auto film = sound ? nullptr : DecoderSound::of(process)) sound = std::make_shared<FilmSound>(process, std::move(film));
  if (!sound) sound = std::make_shared<ProgramSound>(Programs{processes}, info[3].ToBoolean(), !info[4].ToBoolean());
  return begin(info, sound, root);
}

/** What all other programs play. The studio's own sound is none of it: in the hall it would come back to itself. */
Napi::Value startScreen(const Napi::CallbackInfo& info) {
  std::set<int> excluded = processesOf(info[1]);
  const int studio = getppid();
  excluded.insert(studio);
  const Programs programs{.processes = excluded, .others = true};
  return begin(info, std::make_shared<ProgramSound>(programs, true, info[2].ToBoolean()), studio);
}

Napi::Value setSuppressed(const Napi::CallbackInfo& info) {
  sourceOf(info[0]).sound->setSuppressed(info[1].ToBoolean());
  return info.Env().Undefined();
}

Napi::Value update(const Napi::CallbackInfo& info) {
  const Source& source = sourceOf(info[0]);
  std::set<int> processes = processesOf(info[1]);
  if (source.root) processes.insert(source.root);
  source.sound->setProcesses(processes);
  return info.Env().Undefined();
}

Napi::Value stop(const Napi::CallbackInfo& info) {
  const std::string id = info[0].ToString();
  Carrier::shared().end(id);
  sources.erase(id);
  return info.Env().Undefined();
}

/* ---------------------------------------------------------------- sound in pieces */

/** How far a source may be read now. */
double readable(const SoundState& state) {
  if (state.pace == SoundPace::AsItComes) return state.written;
  if (state.pace == SoundPace::Standing) return state.position;
  return std::min(state.written, state.position + (nowMicroseconds() + kLead - state.due) * state.rate / 1e6);
}

Napi::Value read(const Napi::CallbackInfo& info) {
  Source& source = sourceOf(info[0]);
  const double most = wholeNumber(info[1], 0, 8192, "frames");
  source.sound->check();
  SoundState state;
  const SoundRing& ring = source.sound->ring();
  double dropped = 0;
  uint32_t frames = 0;
  if (ring.look(state)) {
    if (state.take != std::exchange(source.take, state.take)) source.position = state.position;
    // Films lie there long before they are due; what is about to be written over is left alone.
    const double oldest = state.written - double(SoundRing::kSamples / state.channels) * 0.9;
    dropped = std::max(0.0, oldest - source.position);
    source.position += dropped;
    frames = uint32_t(std::clamp(readable(state) - source.position, 0.0, most));
  }
  Napi::Float32Array samples = Napi::Float32Array::New(info.Env(), size_t{frames} * state.channels);
  ring.take(source.position, samples.Data(), frames, state.channels);
  Napi::Object piece = Napi::Object::New(info.Env());
  piece.Set("frames", frames);
  piece.Set("pcmFloat32", Napi::Uint8Array::New(info.Env(), samples.ByteLength(), samples.ArrayBuffer(), 0));
  piece.Set("position", source.position);
  piece.Set("sampleRate", state.rate);
  piece.Set("droppedFrames", dropped);
  source.position += frames;
  return piece;
}

/* ---------------------------------------------------------------- sound on its way into pages */

Napi::Value carry(const Napi::CallbackInfo& info) {
  const std::string id = info[0].ToString();
  Carrier::shared().begin(id, sourceOf(info[0]).sound, laneAt(info[1]));
  return info.Env().Undefined();
}

Napi::Value listening(const Napi::CallbackInfo& info) {
  sourceOf(info[0]).sound->check();
  const auto heard = Carrier::shared().listening(info[0].ToString());
  if (!heard) return info.Env().Null();
  Napi::Object record = Napi::Object::New(info.Env());
  record.Set("beats", heard->beats);
  record.Set("gaps", heard->gaps);
  record.Set("missing", heard->missing);
  return record;
}

Napi::Value letGo(const Napi::CallbackInfo& info) {
  Carrier::shared().end(info[0].ToString());
  return info.Env().Undefined();
}

/* ---------------------------------------------------------------- films and songs on their way to devices */

/** Until a change of the gain has been heard. */
constexpr auto kFadeOut = std::chrono::milliseconds(100);

/** Never ended: the sound server's thread plays them until the process exits. */
auto& roads = *new std::map<std::string, std::shared_ptr<SoundRoad>>();

/** The same for all its roads. */
std::shared_ptr<SoundSource> songAt(const Napi::Value& place) {
  static auto& songs = *new std::map<std::string, std::weak_ptr<SoundSource>>();
  std::erase_if(songs, [](const auto& song) { return song.second.expired(); });
  auto& known = songs[place.As<Napi::Object>().Get("claim").ToString()];
  std::shared_ptr<SoundSource> song = known.lock();
  if (!song) known = song = std::make_shared<SongSound>(laneAt(place));
  return song;
}

/** A source is named by its id, a song by its place in the file of its page. */
Napi::Value openRoad(const Napi::CallbackInfo& info) {
  return promised(info.Env(), [&]() -> Napi::Value {
    std::shared_ptr<SoundSource> sound = info[1].IsObject() ? songAt(info[1]) : sourceOf(info[1]).sound;
    // Whoever keeps a program's sound keeps the program silent, and a road outlasts its source.
    if (!sound->hasTimes()) throw CodedError("SOUND_HAS_NO_TIMES");
    const auto road = std::make_shared<SoundRoad>(std::move(sound));
    const std::string device = info[2].ToString();
    const auto twin = uint32_t(wholeNumber(info[3], 0, UINT32_MAX, "twin"));
    // From now on it has a gain, and can be closed again.
    roads[info[0].ToString()] = road;
    const auto open = [road, device, twin]() -> Answer {
      road->open(device, twin);
      return [](Napi::Env env) { return env.Undefined(); };
    };
    // A device that does not run keeps its road waiting, and nobody else's.
    return inBackground(info.Env(), open, [](std::function<void()> work) { std::thread(std::move(work)).detach(); });
  });
}

Napi::Value setRoadGain(const Napi::CallbackInfo& info) {
  const auto number = [&](size_t place) { return std::max(0.0, info[place].ToNumber().DoubleValue()); };
  const auto road = roads.find(info[0].ToString());
  if (road != roads.end()) road->second->setGain(float(number(1)), number(2), number(3));
  return info.Env().Undefined();
}

Napi::Value setPictureDelay(const Napi::CallbackInfo& info) {
  SoundRoad::setPictureDelay(std::max(0.0, info[0].ToNumber().DoubleValue()));
  return info.Env().Undefined();
}

Napi::Value roadPlays(const Napi::CallbackInfo& info) {
  const auto road = roads.find(info[0].ToString());
  if (road == roads.end()) return Napi::Boolean::New(info.Env(), false);
  const std::shared_ptr<SoundSource>& sound = road->second->sound();
  const auto isSource = [&](const auto& source) { return source.second.sound == sound; };
  // A song has nothing but its roads.
  bool plays = road->second->plays() && (!sound->hasPicture() || std::ranges::any_of(sources, isSource));
  try {
    sound->check();
  } catch (const CodedError&) {
    plays = false;
  }
  return Napi::Boolean::New(info.Env(), plays);
}

/** What is heard fades before it ends. */
Napi::Value closeRoad(const Napi::CallbackInfo& info) {
  const auto road = roads.extract(info[0].ToString());
  if (road.empty()) return info.Env().Undefined();
  road.mapped()->setGain(0, 0, 0);
  std::thread([road = road.mapped()] { std::this_thread::sleep_for(kFadeOut); }).detach();
  return info.Env().Undefined();
}

Napi::Object init(Napi::Env env, Napi::Object exports) {
  // Their threads are there from now on: whoever loads this may want them to go first.
  SoundServer::shared();
  Carrier::shared();
  const std::pair<const char*, Napi::Value (*)(const Napi::CallbackInfo&)> calls[] = {
      {"list", list},   {"describeProcess", describeProcess}, {"start", start}, {"startScreen", startScreen},
      {"update", update}, {"setSuppressed", setSuppressed},     {"read", read},   {"carry", carry},
      {"listening", listening}, {"letGo", letGo},               {"stop", stop},
      {"openRoad", openRoad},   {"setRoadGain", setRoadGain},   {"setPictureDelay", setPictureDelay},
      {"roadPlays", roadPlays}, {"closeRoad", closeRoad},
  };
  for (const auto& [name, call] : calls) exports.Set(name, Napi::Function::New(env, guarded(call), name));
  return exports;
}

}  // namespace

NODE_API_MODULE(tq_process_audio, init)
