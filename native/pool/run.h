#pragma once

#include <cstdint>
#include <mutex>
#include <string>

namespace lyr {

/** Processes that may share pictures at one time: each has one bit in the state of every slot. */
constexpr unsigned kMaxMembers = 62;
constexpr uint64_t kAllMembers = (uint64_t{1} << kMaxMembers) - 1;

/** Sixteen hexadecimal digits that nobody can guess. */
std::string randomName();

/**
 * One run of the studio: a private folder in shared memory that holds a file per frame provider, whatever else the run keeps
 * there, and the processes that belong to it. LYR_FRAME_RUN names it, so child processes find their parent's pictures.
 *
 * A member holds a file lock on its own byte of "members". The kernel drops the lock when the process ends in whatever
 * way, so a lock that can be had proves that its member is gone and that its leases and providers can be taken back.
 */
class Run {
 public:
  /** Joins the run on first use. Throws when shared memory is not to be had. */
  static Run& current();

  unsigned member() const { return member_; }
  const std::string& folder() const { return folder_; }

  /**
   * Takes back what dead processes held and answers which of the given members are dead. Producers ask by themselves when
   * they run out of slots; asking for all is worth it when a child process has ended.
   */
  uint64_t reclaim(uint64_t members);

 private:
  Run();
  bool join(const std::string& name);
  void leave();
  void release(uint64_t members);

  std::string folder_;
  unsigned member_ = 0;
  int ownLock_ = -1;
  // Locks belong to the open file, so asking for a lock of our own process needs a second one.
  int otherLocks_ = -1;
  std::mutex reclaiming_;
};

}  // namespace lyr
