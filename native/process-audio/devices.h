#pragma once

#include <pulse/pulseaudio.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "sound-server.h"

namespace lyr {

/** What the server has still to answer when nobody waits any more belongs to the answer itself. */
template <class Answer>
struct Question {
  Answer answer{};
  bool there = false;
  bool givenUp = false;
};

/** Under a hold. False when the server has gone, or takes longer than five seconds. */
template <class Answer>
bool waitFor(const std::shared_ptr<Question<Answer>>& question) {
  SoundServer& server = SoundServer::shared();
  const auto isOver = [&] { return question->there || !PA_CONTEXT_IS_GOOD(pa_context_get_state(server.context())); };
  for (int second = 0; second < 5 && !isOver(); ++second) server.wait(isOver);
  question->givenUp = !question->there;
  return question->there;
}

/** An output of the sound server. */
struct Device {
  std::string name;
  /** As lists of outputs name it. */
  std::string title;
  pa_channel_map map{};
};

/** Under a hold, as the next one. */
std::vector<Device> listDevices();

/** By its title, or the usual one. `twin` counts those of the same title from 0. Throws when it is not there. */
Device findDevice(const std::string& title, uint32_t twin);

}  // namespace lyr
