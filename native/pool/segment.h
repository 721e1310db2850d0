#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <mutex>
#include <string>

#include "bands.h"

namespace lyr {

constexpr unsigned kMaxSlots = 64;
constexpr unsigned kMaxHistory = 8;
/** A provider may show two sequences of pictures out of one set of slots: a core's committed and its staged output. */
constexpr unsigned kChannels = 2;
using History = std::array<unsigned, kChannels>;
/** Of so many contents it is known what changed with them. */
constexpr unsigned kKnownChanges = 64;
constexpr unsigned kMaxHalves = 8;
constexpr size_t kMaxPictureBytes = size_t{8192} * 4608 * 4;
/** Address space only: memory is taken when a picture first needs it. Enough for the largest picture and its smaller copies. */
constexpr size_t kSlotBytes = kMaxPictureBytes / 2 * 3;

/** Bytes from row to row. */
constexpr size_t strideOf(uint32_t width) { return (size_t{width} * 4 + 63) / 64 * 64; }

/** Whether there are pictures of that size at all. */
constexpr bool fitsSlot(uint32_t width, uint32_t height) {
  return width > 0 && height > 0 && strideOf(width) <= kMaxPictureBytes / height;
}

/** Bytes of a picture with its smaller copies, which lie behind it one after another. */
constexpr size_t bytesOf(uint32_t width, uint32_t height, uint32_t halves) {
  size_t bytes = strideOf(width) * height;
  for (; halves > 0; --halves) bytes += strideOf(width /= 2) * (height /= 2);
  return bytes;
}

/** What lies in a slot. Written while the owner has the slot for itself, constant as long as anybody holds it. */
struct Picture {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t stride = 0;
  /** Every alpha byte is 255, so that nobody needs to blend it. */
  uint32_t opaque = 0;
  /** So many smaller copies lie behind it, each half the size of the one before. */
  uint32_t halves = 0;
  /** Rises with every new picture of the provider; equal numbers mean equal pixels. */
  uint64_t content = 0;
};

struct alignas(64) Slot {
  static constexpr uint64_t kWriting = uint64_t{1} << 63;
  /** Nobody, the owner writing, or one bit for every process that reads. */
  std::atomic<uint64_t> state;
  Picture picture;
};

/** A reader as its provider sees it, in whatever process it reads. */
struct alignas(64) Seat {
  /** The process's place in the run plus one; 0 while nobody sits here. */
  std::atomic<uint32_t> member;
  /** 0 until the rest is written. */
  std::atomic<uint32_t> process;
  std::atomic<uint32_t> limit;
  std::atomic<uint32_t> held;
  /** Pictures that it did not get because it held too many. */
  std::atomic<uint64_t> refused;
  /** When it took its last one. */
  std::atomic<int64_t> takenAt;
  /** What its thread is called. */
  std::array<std::atomic<uint64_t>, 2> name;
};
constexpr unsigned kMaxSeats = 64;

struct Publication {
  std::atomic<uint64_t> generation;
  std::atomic<uint64_t> tag;
  std::atomic<int64_t> timestamp;
  std::atomic<uint32_t> slot;
};

struct alignas(64) Channel {
  /**
   * How many pictures were published. Number n stands in history[n % size], and its slot is safe from the owner as long as
   * n is among the last `kept` numbers.
   */
  std::atomic<uint64_t> published;
  /** How many of the last pictures readers may still come for. */
  std::atomic<uint32_t> kept;
  /** Changes with every publication; consumers sleep on it. */
  std::atomic<uint32_t> signal;
  /** For those who need no picture twice: the number, cut to its size, of the last publication that was no repetition. */
  std::atomic<uint32_t> news;
  std::array<Publication, 2 * kMaxHistory> history;

  Publication& at(uint64_t number) { return history[number % history.size()]; }
};

struct Header {
  /** Written last by the owner: before that the rest means nothing. */
  std::atomic<uint64_t> layout;
  uint32_t owner;
  uint32_t slotCount;
  std::atomic<uint32_t> closed;
  /** The newest content. Content n differs from the one before it only in the bands `changes[n % size]`. */
  std::atomic<uint64_t> contents;
  std::array<std::atomic<Bands>, kKnownChanges> changes;
  std::array<Channel, kChannels> channels;
  std::array<Slot, kMaxSlots> slots;
  std::array<Seat, kMaxSeats> seats;
};

/** Wakes everybody in any process who sleeps on a word. */
void wakeAll(std::atomic<uint32_t>& word);

/** One provider's shared memory as this process sees it. All readers and the owner of a process share one mapping. */
class Segment {
 public:
  static std::shared_ptr<Segment> create(unsigned slotCount, const History& history);
  /** Nothing when no such provider is there (yet, or any more). `name` may be a link made by `linkProvider`. */
  static std::shared_ptr<Segment> open(const std::string& name);
  ~Segment();
  Segment(const Segment&) = delete;
  Segment& operator=(const Segment&) = delete;

  const std::string& name() const { return name_; }
  unsigned slotCount() const { return slotCount_; }
  Header& header() const { return *header_; }
  uint8_t* pixels(unsigned slot) const;
  /** A handle of its file that can only read, or a negative number: for a program outside the run that shows its pictures. */
  int openForReading() const;
  /** Where in that file something lies that this mapping points to. */
  size_t offsetOf(const void* place) const { return size_t(static_cast<const uint8_t*>(place) - reinterpret_cast<uint8_t*>(header_)); }
  /** Takes memory for a picture and makes it ready to write. False when shared memory is full. */
  bool reserve(unsigned slot, size_t bytes);
  /** Brings a picture's memory into this process in one go: page by page that takes longer than reading it. */
  void makeReadable(unsigned slot, size_t bytes);
  /** Gives the memory of a slot back to the system. */
  void drop(unsigned slot);

  /** Where the pictures of two contents may differ: everywhere when that is not known any more. */
  Bands difference(uint64_t one, uint64_t other) const;

  /** Keeps the slot from being written. False while it is. Each success needs one `unpin`. */
  bool pin(unsigned slot);
  void unpin(unsigned slot);

  /** Ends the provider: its pictures stay for those who hold them, nobody new finds it. Owner only. */
  void close();
  /** True when the provider has ended, also by the death of its process. */
  bool ended();

 private:
  Segment(std::string name, int file, Header* header, unsigned slotCount);

  std::string name_;
  int file_;
  Header* header_;
  // Copied once: what stands in shared memory may change under us.
  unsigned slotCount_;
  std::mutex pinning_;
  /** Leases of this process; the shared state only knows whether there are any. */
  std::array<uint32_t, kMaxSlots> pins_{};
  /** So much of each slot is at hand in this process. */
  std::array<std::atomic<size_t>, kMaxSlots> ready_{};
  std::atomic<int64_t> nextLifeSign_{0};
};

/** Clears the marks of dead members in one provider's file and removes the file when its owner is among them. */
void releaseMembers(const std::string& path, uint64_t members);

/** True for what `randomName` makes: names come from other processes and become parts of a path. */
bool isProviderName(const std::string& name);

/**
 * Makes a provider readable under a second name that somebody gave out before the provider existed. Readers of that name
 * simply see no picture until then.
 */
void linkProvider(const std::string& link, const std::string& provider);
/** Readers of the name get no more pictures, even if the provider goes on under another one. */
void unlinkProvider(const std::string& link);
/** Rises with every link that this process makes or removes: then readers look anew where their name leads. */
uint32_t linkChanges();

}  // namespace lyr
