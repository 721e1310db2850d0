#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>

#include "frame-lease.h"

namespace lyr {

/**
 * Follows one provider by its handle. The handle may be known before the provider is there, and a provider may come back
 * under it: until a picture can be had, `acquire` answers an empty lease. Not for several threads at once.
 */
class FrameReader {
 public:
  FrameReader() = default;
  /**
   * Throws when `handle` is none, or when shared memory is not to be had. `limit`: how many different pictures it may hold at
   * once; then it gets no new one until one of them is let go.
   */
  explicit FrameReader(const std::string& handle, unsigned limit = kUsualLimit);

  /** The newest picture above generation `after`. */
  FrameLease newest(uint64_t after = 0) { return acquire(after, 0); }
  /**
   * The oldest kept picture above generation `after` that is at most `behind` publications older than the newest. Who
   * reads at the producer's rate with `behind` 1 sees every picture once although the two clocks jitter.
   */
  FrameLease acquire(uint64_t after, unsigned behind);
  /** The newest kept picture that is stamped `time` or earlier: the one that was on air then. */
  FrameLease at(int64_t time);
  /** Sleeps until there is something above `after`, at most that long; a dead producer never holds its readers. */
  bool wait(uint64_t after, int64_t microseconds);
  /**
   * The same for who shows each picture once and needs no repetition: sleeps until there is another picture after the one that
   * it gave last.
   */
  bool waitForNews(int64_t microseconds);
  /** How many pictures have come after the one that it gave last. */
  uint64_t lag() const;
  /** The provider was there, and is no more. */
  bool hasEnded() const { return segment_ ? segment_->ended() : startsAnew_; }
  /** Whether pictures that it gave are still held somewhere. */
  bool holdsAny() const { return holder_ && holder_->holdsAny(); }

 private:
  bool attach();
  template <class IsThere>
  bool sleep(std::atomic<uint32_t> Channel::* word, int64_t microseconds, const IsThere& isThere);
  /** Holds one publication. Empty when its slot has been taken again. */
  FrameLease hold(Channel& channel, uint64_t number);

  std::string name_;
  unsigned channel_ = 0;
  unsigned limit_ = kUsualLimit;
  uint32_t linkChanges_ = 0;
  std::shared_ptr<Segment> segment_;
  std::shared_ptr<Holder> holder_;
  /** Number of the last publication that it gave. */
  uint64_t last_ = 0;
  /** Another provider has taken the name: its generations say nothing about those of the one before. */
  bool startsAnew_ = false;
};

/** "<provider>" or "<provider>.1". */
std::string providerHandle(const std::string& provider, unsigned channel);

}  // namespace lyr
