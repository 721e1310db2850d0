#include "output-keeper.h"

#include <unistd.h>

#include <algorithm>
#include <utility>

#include "process-audio/application.h"
#include "process-audio/sound-server.h"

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
    players_.clear();
    return;
  }
  // Until it has told everything, what is missing may only not have been told yet.
  if (!server.known()) return;
  wasThere_ = true;
  if (std::exchange(lost_, false)) listener_(News::Returned, 0);

  for (const auto& [playback, what] : server.playbacks()) {
    const auto output = server.outputs().find(what.output);
    const bool ours = streams_.contains(playback) || std::ranges::count(ancestorsOf(what.process), getpid()) > 0;
    if (ours && output != server.outputs().end()) keep(playback, output->second, what.process);
  }
  std::erase_if(streams_, [&](const auto& stream) { return !server.playbacks().contains(stream.first); });
  if (outputs_ == server.outputs() && usualOutput_ == server.usualOutput()) return;
  outputs_ = server.outputs();
  usualOutput_ = server.usualOutput();
  listener_(News::Changed, 0);
}

void OutputKeeper::keep(uint32_t playback, const std::string& output, int process) {
  SoundServer& server = SoundServer::shared();
  if (players_.insert(process).second) listener_(News::Plays, process);
  const auto [entry, isNew] = streams_.try_emplace(playback, Stream{output, output == server.usualOutput()});
  Stream& stream = entry->second;
  if (isNew) return;
  const auto home = std::ranges::find_if(server.outputs(), [&](const auto& one) { return one.second == stream.home; });
  if (output == stream.home) {
    if (std::exchange(stream.away, false)) server.mute(playback, false);
  } else if (stream.away) {
    if (home != server.outputs().end()) server.move(playback, home->first);
  } else if (stream.follows || home != server.outputs().end()) {
    // Somebody wants to hear it there.
    stream.home = output;
  } else {
    stream.away = true;
    server.mute(playback, true);
  }
}

}  // namespace lyr
