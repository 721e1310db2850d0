#include "frame-provider.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <stdexcept>

#include "clock.h"
#include "run.h"

namespace lyr {

FrameDraft& FrameDraft::operator=(FrameDraft&& other) noexcept {
  if (this == &other) return *this;
  discard();
  provider_ = std::exchange(other.provider_, nullptr);
  pixels_ = other.pixels_;
  slot_ = other.slot_;
  width_ = other.width_;
  height_ = other.height_;
  stride_ = other.stride_;
  return *this;
}

void FrameDraft::discard() {
  if (provider_) provider_->giveBack(slot_);
  provider_ = nullptr;
}

FrameProvider::FrameProvider(unsigned slots, const History& history) : segment_(Segment::create(slots, history)) {}

FrameDraft FrameProvider::begin(uint32_t width, uint32_t height) {
  if (!fitsSlot(width, height)) throw std::invalid_argument("FRAME_SIZE_INVALID");
  const size_t stride = strideOf(width), bytes = stride * height;
  int slot = claimFreeSlot(bytes);
  if (slot < 0) {
    slot = takeBackFromTheDead() ? claimFreeSlot(bytes) : -1;
    if (slot < 0) return {};
  }
  // Outside the lock, because new memory takes milliseconds. The slot is ours alone by now.
  if (reserved_[slot] > 2 * bytes) {
    segment_->drop(slot);
    reserved_[slot] = 0;
  }
  if (reserved_[slot] < bytes) {
    if (!segment_->reserve(slot, bytes)) {
      giveBack(slot);
      return {};
    }
    reserved_[slot] = bytes;
  }
  FrameDraft draft;
  draft.provider_ = this;
  draft.pixels_ = segment_->pixels(slot);
  draft.slot_ = slot;
  draft.width_ = width;
  draft.height_ = height;
  draft.stride_ = stride;
  return draft;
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

int FrameProvider::claimFreeSlot(size_t bytes) {
  std::lock_guard guard(lock_);
  Header& header = segment_->header();
  std::array<bool, kMaxSlots> shown{};
  for (Channel& channel : header.channels) {
    const uint64_t published = channel.published.load();
    for (uint64_t back = 0; back < std::min<uint64_t>(published, channel.kept); ++back)
      shown[channel.at(published - back).slot.load()] = true;
  }
  // Read once: another draft may just be getting its memory.
  struct Candidate {
    bool fits;
    uint64_t lastContent;
    unsigned slot;
  };
  std::array<Candidate, kMaxSlots> candidates;
  auto end = candidates.begin();
  for (unsigned slot = 0; slot < segment_->slotCount(); ++slot)
    if (!shown[slot]) *end++ = {reserved_[slot] >= bytes, lastContent_[slot], slot};
  std::sort(candidates.begin(), end, [](const Candidate& a, const Candidate& b) {
    return a.fits != b.fits ? a.fits : a.lastContent > b.lastContent;
  });
  for (auto candidate = candidates.begin(); candidate != end; ++candidate) {
    uint64_t free = 0;
    if (header.slots[candidate->slot].state.compare_exchange_strong(free, Slot::kWriting)) return int(candidate->slot);
  }
  return -1;
}

void FrameProvider::giveBack(unsigned slot) { segment_->header().slots[slot].state.fetch_and(~Slot::kWriting); }

uint64_t FrameProvider::publish(FrameDraft&& draft, const Publishing& how) {
  if (draft.provider_ != this) throw std::invalid_argument("FRAME_DRAFT_FOREIGN");
  std::lock_guard guard(lock_);
  const unsigned slot = draft.slot_;
  segment_->header().slots[slot].picture = {draft.width_, draft.height_, draft.stride_, how.opaque, ++content_};
  lastContent_[slot] = content_;
  draft.provider_ = nullptr;
  // Free for readers first: whoever hears of the picture must be able to hold it. No other draft can start meanwhile.
  giveBack(slot);
  return announce(slot, how);
}

uint64_t FrameProvider::publish(const FrameLease& picture, const Publishing& how) {
  if (picture.segment_ != segment_) throw std::invalid_argument("FRAME_LEASE_FOREIGN");
  std::lock_guard guard(lock_);
  return announce(picture.slot_, how);
}

uint64_t FrameProvider::announce(unsigned slot, const Publishing& how) {
  Channel& channel = segment_->header().channels.at(how.channel);
  const uint64_t number = channel.published.load() + 1;
  Publication& entry = channel.at(number);
  entry.generation.store(++generation_);
  entry.slot.store(slot);
  entry.tag.store(how.tag);
  entry.timestamp.store(how.timestamp ? how.timestamp : nowMicroseconds());
  channel.published.store(number);
  channel.signal.fetch_add(1);
  syscall(SYS_futex, &channel.signal, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
  return generation_;
}

uint64_t FrameProvider::repeat(const Publishing& how) {
  std::lock_guard guard(lock_);
  Channel& channel = segment_->header().channels.at(how.channel);
  const uint64_t published = channel.published.load();
  return published ? announce(channel.at(published).slot.load(), how) : 0;
}

}  // namespace lyr
