#include "frame-provider.h"

#include <algorithm>
#include <cstring>
#include <stdexcept>
#include <utility>

#include "clock.h"
#include "run.h"
#include "team.h"

namespace lyr {
namespace {

/** Once in so many pictures. */
constexpr uint64_t kTidying = 60;
/** For the next frame of each output, and one for a reader that holds its picture longer. */
constexpr unsigned kSpares = 3;
constexpr size_t kPage = 4096;

}  // namespace

FrameDraft& FrameDraft::operator=(FrameDraft&& other) noexcept {
  if (this == &other) return *this;
  discard();
  provider_ = std::exchange(other.provider_, nullptr);
  pixels_ = other.pixels_;
  slot_ = other.slot_;
  width_ = other.width_;
  height_ = other.height_;
  stride_ = other.stride_;
  halves_ = other.halves_;
  former_ = other.former_;
  isMemoryFull_ = other.isMemoryFull_;
  return *this;
}

void FrameDraft::discard() {
  if (provider_) provider_->giveBack(slot_);
  provider_ = nullptr;
}

Bands FrameDraft::outdated(const FrameLease& picture) const {
  const bool isAlike = picture && picture.width() == width_ && picture.height() == height_;
  return isAlike ? provider_->segment_->difference(former_, picture.content()) : kAllBands;
}

FrameProvider::FrameProvider(unsigned slots, const History& history)
    : segment_(Segment::create(slots, history)), history_(history) {}

FrameDraft FrameProvider::begin(uint32_t width, uint32_t height, uint32_t halves) {
  if (!fitsSlot(width, height) || halves > kMaxHalves) throw std::invalid_argument("FRAME_SIZE_INVALID");
  const size_t bytes = bytesOf(width, height, halves);
  FrameDraft draft;
  int slot = claimFreeSlot(bytes);
  if (slot < 0 && takeBackFromTheDead()) slot = claimFreeSlot(bytes);
  if (slot < 0) return draft;
  if (!grow(slot, bytes)) {
    giveBack(slot);
    draft.isMemoryFull_ = true;
    return draft;
  }
  draft.provider_ = this;
  draft.pixels_ = segment_->pixels(slot);
  draft.slot_ = slot;
  draft.width_ = width;
  draft.height_ = height;
  draft.stride_ = uint32_t(strideOf(width));
  draft.halves_ = halves;
  // Given back unpublished, the slot would hold something that nobody knows.
  draft.former_ = std::exchange(segment_->header().slots[slot].picture.content, 0);
  return draft;
}

/** Gives a slot that is ours alone the memory for a picture. Not with the lock in hand: new memory takes milliseconds. */
bool FrameProvider::grow(unsigned slot, size_t bytes) {
  if (reserved_[slot] > 2 * bytes) {
    segment_->drop(slot);
    reserved_[slot] = 0;
  }
  if (reserved_[slot] >= bytes) return true;
  if (!segment_->reserve(slot, bytes)) return false;
  reserved_[slot] = bytes;
  segment_->header().slots[slot].picture.content = 0;
  return true;
}

bool FrameProvider::hasSpares(uint32_t width, uint32_t height, bool moves) {
  const size_t bytes = bytesOf(width, height, 0);
  std::lock_guard guard(lock_);
  const std::array<bool, kMaxSlots> shown = shownSlots();
  unsigned spares = 0, fitting = 0;
  for (unsigned slot = 0; slot < segment_->slotCount(); ++slot) {
    if (reserved_[slot] < bytes) continue;
    const bool isFree = !shown[slot] && segment_->header().slots[slot].state == 0;
    spares += isFree;
    fitting += isFree || shown[slot];
  }
  unsigned wanted = kSpares;
  if (moves)
    for (const Channel& channel : segment_->header().channels) wanted += channel.kept;
  return spares >= kSpares && fitting >= wanted;
}

bool FrameProvider::keepSpares(uint32_t width, uint32_t height, bool moves) {
  const size_t bytes = bytesOf(width, height, 0);
  keepsSpares_ = true;
  if (!hasSpares(width, height, moves)) takeBackFromTheDead();
  while (!hasSpares(width, height, moves)) {
    const int slot = claimFreeSlot(bytes, /*growing=*/true);
    if (slot < 0) return true;
    const bool grown = grow(slot, bytes);
    // A machine that is itself a guest of another gets its memory only when it is written.
    for (size_t at = 0; grown && at < bytes; at += kPage) segment_->pixels(slot)[at] = 0;
    giveBack(slot);
    if (!grown) return false;
    // A whole history comes one by one, call after call: who makes it has other pictures to prepare, too.
    if (moves) return true;
  }
  return true;
}

/** A reader may have died with pictures in its hands. Looked at only now and then, since it costs system calls. */
bool FrameProvider::takeBackFromTheDead() {
  const int64_t now = nowMicroseconds();
  int64_t due = nextReclaim_;
  if (now < due || !nextReclaim_.compare_exchange_strong(due, now + 100'000)) return false;
  uint64_t holders = 0;
  for (unsigned slot = 0; slot < segment_->slotCount(); ++slot) holders |= segment_->header().slots[slot].state.load();
  return Run::current().reclaim(holders & kAllMembers) != 0;
}

/** Those that readers may still come for. */
std::array<bool, kMaxSlots> FrameProvider::shownSlots() {
  std::array<bool, kMaxSlots> shown{};
  for (Channel& channel : segment_->header().channels) {
    const uint64_t published = channel.published.load();
    for (uint64_t back = 0; back < std::min<uint64_t>(published, channel.kept); ++back)
      shown[channel.at(published - back).slot.load()] = true;
  }
  return shown;
}

/** Best one that needs no new memory; with `growing` one that does. */
int FrameProvider::claimFreeSlot(size_t bytes, bool growing) {
  std::lock_guard guard(lock_);
  Header& header = segment_->header();
  const std::array<bool, kMaxSlots> shown = shownSlots();
  // Read once: another draft may just be getting its memory.
  struct Candidate {
    bool fits;
    uint64_t lastContent;
    unsigned slot;
  };
  std::array<Candidate, kMaxSlots> candidates;
  auto end = candidates.begin();
  for (unsigned slot = 0; slot < segment_->slotCount(); ++slot)
    if (!shown[slot] && !(growing && reserved_[slot] >= bytes)) *end++ = {reserved_[slot] >= bytes, lastContent_[slot], slot};
  std::sort(candidates.begin(), end, [](const Candidate& a, const Candidate& b) {
    if (a.fits != b.fits) return a.fits;
    // Of those that were never used the first: what a screen can reach lies at the beginning.
    return a.lastContent != b.lastContent ? a.lastContent > b.lastContent : a.slot < b.slot;
  });
  for (auto candidate = candidates.begin(); candidate != end; ++candidate) {
    uint64_t free = 0;
    if (header.slots[candidate->slot].state.compare_exchange_strong(free, Slot::kWriting)) return int(candidate->slot);
  }
  return -1;
}

/** What readers leave behind: pictures in the hands of dead ones, and memory of slots that were only needed for a while. */
void FrameProvider::tidy() {
  if (content_ % kTidying != 0) return;
  const std::array<bool, kMaxSlots> shown = shownSlots();
  uint64_t holders = 0;
  unsigned spares = keepsSpares_ ? 0 : kSpares;
  for (unsigned slot = 0; slot < segment_->slotCount(); ++slot) {
    std::atomic<uint64_t>& state = segment_->header().slots[slot].state;
    const uint64_t free = state;
    holders |= free & kAllMembers;
    const bool isCold = content_ - lastContent_[slot] >= 2 * kTidying;
    if (free == 0 && !shown[slot] && reserved_[slot] != 0 && isCold && ++spares > kSpares) dropFree(slot);
  }
  if (holders != 0) Team::patient().post([holders] { Run::current().reclaim(holders); });
}

/** Unless somebody has just taken it. */
void FrameProvider::dropFree(unsigned slot) {
  uint64_t free = 0;
  if (!segment_->header().slots[slot].state.compare_exchange_strong(free, Slot::kWriting)) return;
  reserved_[slot] = 0;
  segment_->header().slots[slot].picture.content = 0;
  Team::patient().post([segment = segment_, slot] {
    segment->drop(slot);
    segment->header().slots[slot].state.fetch_and(~Slot::kWriting);
  });
}

void FrameProvider::rest() {
  std::lock_guard guard(lock_);
  for (Channel& channel : segment_->header().channels) channel.kept = 1;
  const std::array<bool, kMaxSlots> shown = shownSlots();
  for (unsigned slot = 0; slot < segment_->slotCount(); ++slot)
    if (!shown[slot] && reserved_[slot] != 0) dropFree(slot);
}

void FrameProvider::giveBack(unsigned slot) { segment_->header().slots[slot].state.fetch_and(~Slot::kWriting); }

uint64_t FrameProvider::publish(FrameDraft&& draft, const Publishing& how) {
  if (draft.provider_ != this) throw std::invalid_argument("FRAME_DRAFT_FOREIGN");
  std::lock_guard guard(lock_);
  const unsigned slot = draft.slot_;
  const std::array<uint32_t, 2> size = {draft.width_, draft.height_};
  const Bands changes = size == std::exchange(size_, size) ? how.changes | segment_->difference(how.base, content_) : kAllBands;
  segment_->header().slots[slot].picture = {draft.width_, draft.height_, draft.stride_,
                                                     how.opaque,   draft.halves_,  ++content_};
  lastContent_[slot] = content_;
  // In this order, so that whoever reads changes finds out that they were overwritten.
  segment_->header().contents = content_;
  segment_->header().changes[content_ % kKnownChanges] = changes;
  draft.provider_ = nullptr;
  // Free for readers first: whoever hears of the picture must be able to hold it. No other draft can start meanwhile.
  giveBack(slot);
  const uint64_t generation = announce(slot, how);
  tidy();
  return generation;
}

uint64_t FrameProvider::publish(const FrameLease& picture, const Publishing& how) {
  if (picture.segment_ != segment_) throw std::invalid_argument("FRAME_LEASE_FOREIGN");
  std::lock_guard guard(lock_);
  return announce(picture.slot_, how);
}

uint64_t FrameProvider::announce(unsigned slot, const Publishing& how) {
  Channel& channel = segment_->header().channels.at(how.channel);
  const uint64_t number = channel.published.load() + 1;
  // The slot of the newest picture never gets another one.
  const bool isNew = number == 1 || channel.at(number - 1).slot.load() != slot;
  Publication& entry = channel.at(number);
  entry.generation.store(++generation_);
  entry.slot.store(slot);
  entry.tag.store(how.tag);
  entry.timestamp.store(how.timestamp ? how.timestamp : nowMicroseconds());
  channel.published.store(number);
  // What came before a rest is gone: the history grows again from there.
  if (channel.kept < history_[how.channel]) ++channel.kept;
  channel.signal.fetch_add(1);
  wakeAll(channel.signal);
  if (isNew) {
    channel.news.store(uint32_t(number));
    wakeAll(channel.news);
  }
  return generation_;
}

uint64_t FrameProvider::repeat(const Publishing& how) {
  std::lock_guard guard(lock_);
  Channel& channel = segment_->header().channels.at(how.channel);
  const uint64_t published = channel.published.load();
  return published ? announce(channel.at(published).slot.load(), how) : 0;
}

FrameLease FrameProvider::newest(unsigned channel) {
  std::lock_guard guard(lock_);
  Channel& shown = segment_->header().channels.at(channel);
  return shown.published ? leaseOf(shown.at(shown.published)) : FrameLease();
}

FrameLease FrameProvider::find(uint64_t generation) {
  std::lock_guard guard(lock_);
  for (Channel& channel : segment_->header().channels) {
    const uint64_t published = channel.published;
    for (uint64_t back = 0; back < std::min<uint64_t>(published, channel.kept); ++back)
      if (const Publication& entry = channel.at(published - back); entry.generation == generation) return leaseOf(entry);
  }
  return {};
}

/** Nobody can be writing into a slot that is shown, as long as we have the lock. */
FrameLease FrameProvider::leaseOf(const Publication& entry) {
  segment_->pin(entry.slot);
  return {segment_, entry.slot, entry.generation, entry.tag, entry.timestamp};
}

std::vector<ReaderReport> FrameProvider::readers() const {
  std::vector<ReaderReport> reports;
  for (const Seat& seat : segment_->header().seats) {
    const uint32_t process = seat.process;
    if (process == 0) continue;
    char name[17] = {};
    for (size_t i = 0; i < seat.name.size(); ++i) {
      const uint64_t letters = seat.name[i];
      std::memcpy(name + i * sizeof letters, &letters, sizeof letters);
    }
    reports.push_back({name, process, seat.held, seat.limit, seat.refused, seat.takenAt});
  }
  return reports;
}

}  // namespace lyr
