#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>

#include "page-lane.h"
#include "sound-source.h"

namespace lyr {

/** Brings the sound of any number of sources into pages, on a thread of its own that nothing else can hold up. */
class Carrier {
 public:
  static Carrier& shared();

  void begin(const std::string& source, std::shared_ptr<SoundSource> sound, std::unique_ptr<PageLane> lane);
  void end(const std::string& source);
  /** Nothing when this source is not on its way. */
  std::optional<Listening> listening(const std::string& source);

 private:
  Carrier();
  [[noreturn]] void work();

  struct Way {
    std::shared_ptr<SoundSource> sound;
    std::unique_ptr<PageLane> lane;
  };

  std::mutex lock_;
  std::condition_variable begun_;
  std::map<std::string, Way> ways_;
};

}  // namespace lyr
