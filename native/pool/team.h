#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

namespace lyr {

/** The threads that copy and mix pictures, one team for all components of a process. */
class Team {
 public:
  static Team& shared();

  /** Runs `task` on a thread of the team, after those posted before. It must not throw. */
  void post(std::function<void()> task);

  /** Runs part 0 to `parts` - 1 side by side, this thread taking its share, and returns when all are done. */
  void split(unsigned parts, const std::function<void(unsigned)>& part);

 private:
  Team();
  [[noreturn]] void work();

  std::mutex lock_;
  std::condition_variable posted_;
  std::deque<std::function<void()>> tasks_;
};

}  // namespace lyr
