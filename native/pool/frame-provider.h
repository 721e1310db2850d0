#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "frame-reader.h"

namespace lyr {

class FrameProvider;

/** A slot that its producer fills. Published or given back, never both. */
class FrameDraft {
 public:
  FrameDraft() = default;
  FrameDraft(FrameDraft&& other) noexcept { *this = std::move(other); }
  FrameDraft& operator=(FrameDraft&& other) noexcept;
  ~FrameDraft() { discard(); }

  explicit operator bool() const { return provider_ != nullptr; }
  /** Why there is none: shared memory is full. Else readers hold every slot. */
  bool isMemoryFull() const { return isMemoryFull_; }
  uint8_t* pixels() const { return pixels_; }
  uint8_t* row(uint32_t y) const { return pixels_ + size_t{y} * stride_; }
  uint32_t width() const { return width_; }
  uint32_t height() const { return height_; }
  /** Bytes from row to row: the width times 4, rounded up to 64. */
  uint32_t stride() const { return stride_; }
  /** Smaller copies that its maker promised to write behind it. */
  uint32_t halves() const { return halves_; }
  /** Where the memory shows something else than a picture of the same provider: the rest of that need not be written again. */
  Bands outdated(const FrameLease& picture) const;
  void discard();

 private:
  friend class FrameProvider;

  FrameProvider* provider_ = nullptr;
  uint8_t* pixels_ = nullptr;
  uint32_t slot_ = 0;
  uint32_t width_ = 0;
  uint32_t height_ = 0;
  uint32_t stride_ = 0;
  uint32_t halves_ = 0;
  /** What was written into the slot last, if that is still there. */
  uint64_t former_ = 0;
  bool isMemoryFull_ = false;
};

struct Publishing {
  /** Promises that every alpha byte is 255. */
  bool opaque = false;
  unsigned channel = 0;
  uint64_t tag = 0;
  /** Microseconds; 0 is now. */
  int64_t timestamp = 0;
  /** A draft may promise that it differs from an earlier content of its provider only in some bands. */
  uint64_t base = 0;
  Bands changes = kAllBands;
};

/** What a provider knows of one of its readers. */
struct ReaderReport {
  /** What its thread is called. */
  std::string name;
  uint32_t process = 0;
  /** Different pictures that it holds and may hold, and how often it got none because of that. */
  uint32_t held = 0, limit = 0;
  uint64_t refused = 0;
  /** When it took its last picture, in microseconds; 0: never. */
  int64_t takenAt = 0;
};

/** The writing end. Every call may come from any thread; none ever waits for a reader. Outlives its drafts. */
class FrameProvider {
 public:
  /**
   * `slots`: the newest picture, the one being written and every picture that readers hold at once.
   * `history`: how many of the last pictures of each channel stay readable for consumers that want every one.
   */
  explicit FrameProvider(unsigned slots = 8, const History& history = {2, 1});
  ~FrameProvider() { segment_->close(); }
  FrameProvider(const FrameProvider&) = delete;
  FrameProvider& operator=(const FrameProvider&) = delete;

  /** What consumers in any process of the run need to find this provider. */
  std::string handle(unsigned channel = 0) const { return providerHandle(segment_->name(), channel); }

  /**
   * A free slot, or nothing when readers hold all of them or memory is short: then this picture is dropped. Throws when no slot
   * could ever hold that size. `halves`: room for so many smaller copies, each half the size of the one before.
   */
  FrameDraft begin(uint32_t width, uint32_t height, uint32_t halves = 0);
  /** Makes the draft the newest picture and answers its generation. */
  uint64_t publish(FrameDraft&& draft, const Publishing& how = {});
  /** Shows a picture of this provider again, under a new generation, without touching a pixel. */
  uint64_t publish(const FrameLease& picture, const Publishing& how = {});

  /** The channel's newest picture once more. Answers 0 when it has none. */
  uint64_t repeat(const Publishing& how = {});

  /**
   * Takes memory for some pictures ahead and keeps it, so that none has to wait for it, whatever else fills it. Takes a while.
   * False when there is none. `moves`: enough for a whole history of different pictures, of which each call adds one.
   */
  bool keepSpares(uint32_t width, uint32_t height, bool moves = false);
  bool hasSpares(uint32_t width, uint32_t height, bool moves = false);
  /** Gives the memory of all but the newest picture back until there is another one: for providers that stand still. */
  void rest();
  /** The producer's own look at the channel's newest picture, or at any kept one by its generation. */
  FrameLease newest(unsigned channel);
  FrameLease find(uint64_t generation);
  std::vector<ReaderReport> readers() const;

 private:
  friend class FrameDraft;

  std::array<bool, kMaxSlots> shownSlots();
  int claimFreeSlot(size_t bytes, bool growing = false);
  bool grow(unsigned slot, size_t bytes);
  void tidy();
  void dropFree(unsigned slot);
  bool takeBackFromTheDead();
  FrameLease leaseOf(const Publication& entry);
  uint64_t announce(unsigned slot, const Publishing& how);
  void giveBack(unsigned slot);

  std::shared_ptr<Segment> segment_;
  const History history_;
  std::mutex lock_;
  uint64_t generation_ = 0;
  uint64_t content_ = 0;
  /** Size of the picture written last. */
  std::array<uint32_t, 2> size_{};
  /** Memory that each slot has, and when it was last written: a slot that is still warm is the cheapest to fill. */
  std::array<std::atomic<size_t>, kMaxSlots> reserved_{};
  std::array<uint64_t, kMaxSlots> lastContent_{};
  std::atomic<bool> keepsSpares_{false};
  std::atomic<int64_t> nextReclaim_{0};
};

}  // namespace lyr
