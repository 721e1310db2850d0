#include "output-keeper.h"

#include <unistd.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "process-audio/application.h"

namespace lyr {

OutputKeeper::OutputKeeper(Listener listener) : listener_(std::move(listener)) {
  SoundServer::Hold hold;
  SoundServer::shared().follow(this, [this] { look(); });
  look();
}

OutputKeeper::~OutputKeeper() {
  SoundServer::Hold hold;
  SoundServer::shared().forget(this);
}

void OutputKeeper::look() {
  SoundServer& server = SoundServer::shared();
  if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(server.context()))) {
    // Browsers that began without a server look for none later: it must be told as one that is back.
    if (!std::exchange(lost_, true) && wasThere_) listener_(News::Lost, 0);
    streams_.clear();
    byName_.clear();
    players_.clear();
    return;
  }
  // Until it has told everything, what is missing may only not have been told yet.
  if (!server.known()) return;
  wasThere_ = true;
  if (std::exchange(lost_, false)) listener_(News::Returned, 0);
  const bool isOther = usualOutput_.learn(server.usualOutput());
  const bool changed = isOther || outputs_ != server.outputs();

  for (const auto& [playback, what] : server.playbacks()) {
    const auto output = server.outputs().find(what.output);
    const bool ours = streams_.contains(playback) || std::ranges::count(ancestorsOf(what.process), getpid()) > 0;
    if (!ours || output == server.outputs().end()) continue;
    keep(playback, what, output->second.name);
    keepVolume(playback, what, output->second);
  }
  std::erase_if(streams_, [&](const auto& stream) { return !server.playbacks().contains(stream.first); });
  std::erase_if(byName_, [&](uint32_t playback) { return !server.playbacks().contains(playback); });
  outputs_ = server.outputs();
  if (changed) listener_(News::Changed, 0);
}

void OutputKeeper::stay(uint32_t first, const std::string& wanted) {
  for (const auto& [playback, what] : SoundServer::shared().playbacks()) {
    // What the studio plays without the browser can't be moved if it was sent somewhere by name.
    if (playback >= first && what.name != SoundServer::kProgram) byName_.insert(playback);
  }
  // The system may have chosen another output while they were opened, and taken them along, even before anybody saw where they were.
  // Or nothing has begun: browsers keep an output for some seconds and go on with it, and what begins beside it belongs elsewhere.
  std::vector<Stream*> astray;
  bool isThere = wanted.empty();
  for (auto& [playback, stream] : streams_) {
    if (playback < first || !byName_.contains(playback)) continue;
    isThere |= stream.home == wanted;
    if (stream.follows) astray.push_back(&stream);
  }
  if (!isThere && usualOutput_.was(wanted) && astray.size() == 1) astray.front()->home = wanted;
  look();
}

void OutputKeeper::keep(uint32_t playback, const Playback& what, const std::string& output) {
  SoundServer& server = SoundServer::shared();
  if (players_.insert(what.process).second) listener_(News::Plays, what.process);
  const bool isByName = byName_.contains(playback);
  const auto [entry, isNew] = streams_.try_emplace(playback, Stream{output, !isByName && output == server.usualOutput()});
  Stream& stream = entry->second;
  // The server begins it as silent as it remembers one that was away, and may do so a moment after it has told of it.
  if (what.muted && !stream.away && isRecent(stream.began)) server.mute(playback, false);
  if (isNew) return;
  if (stream.follows && !isByName) return;
  const auto home = std::ranges::find_if(server.outputs(), [&](const auto& one) { return one.second.name == stream.home; });
  if (output == stream.home) {
    stream.follows = false;
    if (!std::exchange(stream.away, false)) return;
    server.mute(playback, false);
    stream.back = pa_rtclock_now();
  } else if (home == server.outputs().end()) {
    if (!std::exchange(stream.away, true)) server.mute(playback, true);
  } else if (stream.away || stream.follows || isRecent(stream.back) || usualOutput_.tookAlong(stream.home, output)) {
    server.move(playback, home->first);
  } else {
    // Somebody wants to hear it there.
    stream.home = output;
  }
}

void OutputKeeper::keepVolume(uint32_t playback, const Playback& what, const Output& output) {
  Stream& stream = streams_[playback];
  if (stream.away || !output.hasVolumes) return;
  const pa_volume_t now = pa_cvolume_max(&what.volume);
  const pa_volume_t before = std::exchange(stream.volume, now);
  const std::pair own{output.name, what.name}, elsewhere{std::string(), what.name};
  if (!isRecent(stream.began)) {
    if (now == before) return;
    volumes_.try_emplace(elsewhere, before);
    volumes_[own] = now;
    return;
  }
  // The server begins it as loud as the program was set last, on whichever output: headphones would take the hall along.
  auto wanted = volumes_.find(own);
  if (wanted == volumes_.end()) wanted = volumes_.find(elsewhere);
  if (wanted == volumes_.end() || wanted->second == now) return;
  SoundServer::shared().setVolume(playback, wanted->second);
  stream.volume = wanted->second;
}

}  // namespace lyr
