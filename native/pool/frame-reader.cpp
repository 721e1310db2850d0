#include "frame-reader.h"

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <stdexcept>
#include <thread>

#include "clock.h"
#include "run.h"

namespace lyr {
namespace {

/** The producer may overtake a reader between two looks; it takes milliseconds for a picture, so a second try nearly always does. */
constexpr int kAttempts = 8;

uint64_t kept(const Channel& channel) { return std::clamp<uint64_t>(channel.kept, 1, kMaxHistory); }

}  // namespace

std::string providerHandle(const std::string& provider, unsigned channel) {
  return channel == 0 ? provider : provider + '.' + std::to_string(channel);
}

FrameReader::FrameReader(const std::string& handle, unsigned limit) : name_(handle.substr(0, 16)), limit_(limit) {
  if (handle.size() == 18 && handle[16] == '.' && handle[17] > '0' && handle[17] < char('0' + kChannels))
    channel_ = handle[17] - '0';
  else if (handle.size() != 16)
    name_.clear();
  if (!isProviderName(name_)) throw std::invalid_argument("FRAME_PROVIDER_HANDLE_INVALID");
  // Readers mostly work on threads of their own, where nobody would hear that there is no shared memory.
  Run::current();
}

bool FrameReader::attach() {
  const uint32_t links = linkChanges();
  const bool ended = segment_ && segment_->ended();
  if (segment_ && !ended && links == linkChanges_) return true;
  if (name_.empty()) return false;
  linkChanges_ = links;
  std::shared_ptr<Segment> next = Segment::open(name_);
  // The last pictures of an ended provider stay readable until another one takes its name.
  if (next == segment_ || (!next && ended)) return segment_ != nullptr;
  startsAnew_ = startsAnew_ || segment_;
  segment_ = std::move(next);
  holder_ = segment_ ? std::make_shared<Holder>(segment_, limit_) : nullptr;
  return segment_ != nullptr;
}

FrameLease FrameReader::hold(Channel& channel, uint64_t number) {
  const Publication& entry = channel.at(number);
  const uint32_t slot = entry.slot.load();
  const uint64_t generation = entry.generation.load(), tag = entry.tag.load();
  const int64_t timestamp = entry.timestamp.load();
  if (slot >= segment_->slotCount() || !holder_->take(slot)) return {};
  FrameLease lease(segment_, slot, generation, tag, timestamp, holder_);
  // The owner reuses a slot only after its publication has left the history. It has not yet, and now the pin holds it.
  // The size first: it may grow with the next publication, and never backwards.
  const uint64_t size = kept(channel);
  const bool stillThere = channel.published.load() - number < size;
  if (!stillThere || !lease.sound()) return {};
  segment_->makeReadable(slot, bytesOf(lease.width(), lease.height(), lease.halves()));
  return lease;
}

FrameLease FrameReader::acquire(uint64_t after, unsigned behind) {
  if (!attach()) return {};
  // What the new provider showed under other names before is nobody's business here.
  if (startsAnew_) after = behind = 0;
  Channel& channel = segment_->header().channels[channel_];
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    const uint64_t published = channel.published.load();
    if (published == 0) return {};
    uint64_t number = published - std::min<uint64_t>({behind, kept(channel) - 1, published - 1});
    while (number < published && channel.at(number).generation.load() <= after) ++number;
    if (channel.at(number).generation.load() <= after) return {};
    if (FrameLease lease = hold(channel, number)) {
      startsAnew_ = false;
      last_ = number;
      return lease;
    }
    if (holder_->isFull()) return {};
  }
  return {};
}

FrameLease FrameReader::at(int64_t time) {
  if (!attach()) return {};
  Channel& channel = segment_->header().channels[channel_];
  for (int attempt = 0; attempt < kAttempts; ++attempt) {
    const uint64_t published = channel.published.load();
    const uint64_t oldest = published - std::min(published, kept(channel));
    uint64_t number = published;
    while (number > oldest && channel.at(number).timestamp.load() > time) --number;
    if (number == oldest) return {};
    if (FrameLease lease = hold(channel, number)) return lease;
    if (holder_->isFull()) return {};
  }
  return {};
}

uint64_t FrameReader::lag() const { return segment_ ? segment_->header().channels[channel_].published - last_ : 0; }

/** Until `isThere` answers true; the word changes whenever it may do so. */
template <class IsThere>
bool FrameReader::sleep(std::atomic<uint32_t> Channel::* word, int64_t microseconds, const IsThere& isThere) {
  const int64_t deadline = nowMicroseconds() + microseconds;
  for (;;) {
    const int64_t left = deadline - nowMicroseconds();
    if (!attach() || holder_->isFull()) {
      if (left <= 0) return false;
      std::this_thread::sleep_for(std::chrono::microseconds(std::min<int64_t>(left, 5'000)));
      continue;
    }
    Channel& channel = segment_->header().channels[channel_];
    const uint32_t seen = (channel.*word).load();
    if (isThere(channel, seen)) return true;
    if (left <= 0) return false;
    // Wakes twice a second to see whether the producer still lives.
    const int64_t nap = std::min<int64_t>(left, 500'000);
    const timespec time{nap / 1'000'000, (nap % 1'000'000) * 1000};
    if (segment_->ended())
      std::this_thread::sleep_for(std::chrono::microseconds(std::min<int64_t>(left, 5'000)));
    else
      syscall(SYS_futex, &(channel.*word), FUTEX_WAIT, seen, &time, nullptr, 0);
  }
}

bool FrameReader::wait(uint64_t after, int64_t microseconds) {
  return sleep(&Channel::signal, microseconds, [&](Channel& channel, uint32_t) {
    const uint64_t published = channel.published.load();
    return published > 0 && channel.at(published).generation.load() > (startsAnew_ ? 0 : after);
  });
}

bool FrameReader::waitForNews(int64_t microseconds) {
  return sleep(&Channel::news, microseconds, [&](Channel& channel, uint32_t news) {
    // Never true without such a picture: whoever leaves one out for the next must not wait for it in vain.
    return channel.published.load() > 0 && (startsAnew_ || int32_t(news - uint32_t(last_)) > 0);
  });
}

}  // namespace lyr
