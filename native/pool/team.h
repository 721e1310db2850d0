#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

namespace lyr {

/** Threads that share work, one team of each kind for all components of a process. */
class Team {
 public:
  /** They copy and mix pictures, and wait for nothing. */
  static Team& shared();
  /** For what takes long or waits: memory taken and given back, stills made, threads joined. */
  static Team& patient();

  /** Runs `task` on a thread of the team, after those posted before. It must not throw. */
  void post(std::function<void()> task);

  /** Runs part 0 to `parts` - 1 side by side, this thread taking its share, and returns when all are done. */
  void split(unsigned parts, const std::function<void(unsigned)>& part);

 private:
  Team(const char* name, unsigned threads);
  [[noreturn]] void work();

  std::mutex lock_;
  std::condition_variable posted_;
  std::deque<std::function<void()>> tasks_;
};

}  // namespace lyr
