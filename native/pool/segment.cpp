#include "segment.h"

#include <fcntl.h>
#include <linux/futex.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <map>
#include <stdexcept>

#include "clock.h"
#include "run.h"
#include "team.h"

namespace lyr {
namespace {

constexpr uint64_t kLayout = 0x4c59'5246'0002'0000 + sizeof(Header);
constexpr size_t kHeaderBytes = 16384;
static_assert(sizeof(Header) <= kHeaderBytes);
static_assert(std::atomic<uint64_t>::is_always_lock_free);

constexpr size_t segmentBytes(unsigned slotCount) { return kHeaderBytes + slotCount * kSlotBytes; }

std::mutex openSegmentsLock;
std::map<std::string, std::weak_ptr<Segment>>& openSegments() {
  static auto* segments = new std::map<std::string, std::weak_ptr<Segment>>();
  return *segments;
}

std::atomic<uint32_t> linkChangeCount{0};

/** Whoever makes providers but never opens others must forget the ended ones too. */
void remember(const std::shared_ptr<Segment>& segment) {
  auto& segments = openSegments();
  std::erase_if(segments, [](const auto& entry) { return entry.second.expired(); });
  segments[segment->name()] = segment;
}

/** Unmapping some hundred megabytes takes milliseconds, which whoever lets go last may not have. */
void takeDown(Segment* segment) {
  Team::patient().post([segment] { delete segment; });
}

/** The header alone, or everything when `slotCount` is given. */
Header* map(int file, unsigned slotCount, int protection) {
  const size_t bytes = slotCount ? segmentBytes(slotCount) : kHeaderBytes;
  void* address = mmap(nullptr, bytes, protection, MAP_SHARED | MAP_NORESERVE, file, 0);
  return address == MAP_FAILED ? nullptr : static_cast<Header*>(address);
}

/** How many slots the provider has, or 0 when this is no finished provider of our layout. */
unsigned inspect(int file) {
  struct stat status {};
  if (fstat(file, &status) != 0 || status.st_size < static_cast<off_t>(kHeaderBytes)) return 0;
  Header* header = map(file, 0, PROT_READ);
  if (!header) return 0;
  const unsigned slots = header->layout.load(std::memory_order_acquire) == kLayout ? header->slotCount : 0;
  munmap(header, kHeaderBytes);
  return slots <= kMaxSlots && status.st_size == static_cast<off_t>(segmentBytes(slots)) ? slots : 0;
}

void markClosed(Header& header) {
  header.closed.store(1);
  for (Channel& channel : header.channels) {
    channel.signal.fetch_add(1);
    wakeAll(channel.signal);
    wakeAll(channel.news);
  }
}

}  // namespace

void wakeAll(std::atomic<uint32_t>& word) {
  syscall(SYS_futex, &word, FUTEX_WAKE, INT_MAX, nullptr, nullptr, 0);
}

bool isProviderName(const std::string& name) {
  return name.size() == 16 && name.find_first_not_of("0123456789abcdef") == std::string::npos;
}

Segment::Segment(std::string name, int file, Header* header, unsigned slotCount)
    : name_(std::move(name)), file_(file), header_(header), slotCount_(slotCount) {}

Segment::~Segment() {
  munmap(header_, segmentBytes(slotCount_));
  ::close(file_);
}

std::shared_ptr<Segment> Segment::create(unsigned slotCount, const History& history) {
  const auto sound = [&](unsigned kept) { return kept > 0 && kept <= kMaxHistory && kept < slotCount; };
  if (slotCount > kMaxSlots || !std::ranges::all_of(history, sound)) throw std::invalid_argument("FRAME_PROVIDER_SIZE_INVALID");
  Run& run = Run::current();
  const std::string name = randomName();
  const std::string path = run.folder() + '/' + name;
  const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, 0600);
  Header* header = nullptr;
  // The header gets its memory now: touching a hole in a full file system would kill the process.
  if (file >= 0 && ftruncate(file, segmentBytes(slotCount)) == 0 && fallocate(file, 0, 0, kHeaderBytes) == 0)
    header = map(file, slotCount, PROT_READ | PROT_WRITE);
  if (!header) {
    const std::string reason = std::strerror(errno);
    if (file >= 0) {
      ::close(file);
      unlink(path.c_str());
    }
    throw std::runtime_error("FRAME_POOL_MEMORY_FULL: " + reason);
  }
  header->owner = run.member();
  header->slotCount = slotCount;
  for (unsigned channel = 0; channel < kChannels; ++channel) header->channels[channel].kept = history[channel];
  header->layout.store(kLayout, std::memory_order_release);
  std::shared_ptr<Segment> segment(new Segment(name, file, header, slotCount), takeDown);
  std::lock_guard guard(openSegmentsLock);
  remember(segment);
  return segment;
}

std::shared_ptr<Segment> Segment::open(const std::string& given) {
  if (!isProviderName(given)) throw std::invalid_argument("FRAME_PROVIDER_HANDLE_INVALID");
  std::lock_guard guard(openSegmentsLock);
  auto& segments = openSegments();
  if (const auto known = segments.find(given); known != segments.end())
    if (auto segment = known->second.lock()) return segment;

  // A link leads to the name under which the provider was made; readers by either name must share one mapping.
  std::string name = given;
  char target[17] = {};
  const std::string& folder = Run::current().folder();
  if (readlink((folder + '/' + given).c_str(), target, sizeof target) == 16) {
    name.assign(target, 16);
    if (!isProviderName(name)) return nullptr;
    if (const auto known = segments.find(name); known != segments.end())
      if (auto segment = known->second.lock()) return segment;
  }

  const int file = ::open((folder + '/' + name).c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW);
  if (file < 0) return nullptr;
  const unsigned slotCount = inspect(file);
  Header* header = slotCount ? map(file, slotCount, PROT_READ) : nullptr;
  if (!header) {
    ::close(file);
    return nullptr;
  }
  // A reader marks slots in the header; the pictures themselves are not his to change.
  mprotect(header, kHeaderBytes, PROT_READ | PROT_WRITE);
  std::shared_ptr<Segment> segment(new Segment(name, file, header, slotCount), takeDown);
  remember(segment);
  return segment;
}

uint8_t* Segment::pixels(unsigned slot) const {
  return reinterpret_cast<uint8_t*>(header_) + kHeaderBytes + slot * kSlotBytes;
}

int Segment::openForReading() const {
  return ::open(("/proc/self/fd/" + std::to_string(file_)).c_str(), O_RDONLY | O_CLOEXEC);
}

bool Segment::reserve(unsigned slot, size_t bytes) {
  if (fallocate(file_, 0, kHeaderBytes + slot * kSlotBytes, bytes) != 0) return false;
  // Older systems bring it in when it is touched.
  madvise(pixels(slot), bytes, MADV_POPULATE_WRITE);
  ready_[slot] = bytes;
  return true;
}

void Segment::makeReadable(unsigned slot, size_t bytes) {
  if (ready_[slot] >= bytes) return;
  madvise(pixels(slot), bytes, MADV_POPULATE_READ);
  ready_[slot] = bytes;
}

void Segment::drop(unsigned slot) {
  fallocate(file_, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, kHeaderBytes + slot * kSlotBytes, kSlotBytes);
}

Bands Segment::difference(uint64_t one, uint64_t other) const {
  const uint64_t older = std::min(one, other), newer = std::max(one, other);
  if (older == 0 || newer - older >= kKnownChanges) return kAllBands;
  Bands changes = 0;
  for (uint64_t content = newer; content > older; --content) changes |= header_->changes[content % kKnownChanges];
  // The owner may have gone on meanwhile, and written over the first of them.
  return header_->contents - older < kKnownChanges ? changes : kAllBands;
}

bool Segment::pin(unsigned slot) {
  std::lock_guard guard(pinning_);
  if (pins_[slot] == 0) {
    std::atomic<uint64_t>& state = header_->slots[slot].state;
    const uint64_t mark = uint64_t{1} << Run::current().member();
    uint64_t seen = state.load();
    do {
      if (seen & Slot::kWriting) return false;
    } while (!state.compare_exchange_weak(seen, seen | mark));
  }
  ++pins_[slot];
  return true;
}

void Segment::unpin(unsigned slot) {
  std::lock_guard guard(pinning_);
  if (--pins_[slot] == 0) header_->slots[slot].state.fetch_and(~(uint64_t{1} << Run::current().member()));
}

void Segment::close() {
  unlink((Run::current().folder() + '/' + name_).c_str());
  markClosed(*header_);
}

bool Segment::ended() {
  if (header_->closed.load(std::memory_order_relaxed)) return true;
  // Whether the owner lives costs system calls, so a reader that waits asks only twice a second.
  const int64_t now = nowMicroseconds();
  int64_t due = nextLifeSign_.load(std::memory_order_relaxed);
  if (now < due || !nextLifeSign_.compare_exchange_strong(due, now + 500'000)) return false;
  return Run::current().reclaim(uint64_t{1} << header_->owner) != 0;
}

void linkProvider(const std::string& link, const std::string& provider) {
  if (!isProviderName(link) || !isProviderName(provider)) throw std::invalid_argument("FRAME_PROVIDER_HANDLE_INVALID");
  const std::string path = Run::current().folder() + '/' + link;
  unlink(path.c_str());
  if (symlink(provider.c_str(), path.c_str()) != 0) throw std::runtime_error("FRAME_PROVIDER_LINK_FAILED");
  ++linkChangeCount;
}

void unlinkProvider(const std::string& link) {
  if (isProviderName(link)) unlink((Run::current().folder() + '/' + link).c_str());
  ++linkChangeCount;
}

uint32_t linkChanges() { return linkChangeCount; }

void releaseMembers(const std::string& path, uint64_t members) {
  const int file = open(path.c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW);
  if (file < 0) return;
  if (inspect(file)) {
    if (Header* header = map(file, 0, PROT_READ | PROT_WRITE)) {
      for (Slot& slot : header->slots) slot.state.fetch_and(~members);
      for (Seat& seat : header->seats) {
        const uint32_t member = seat.member;
        if (member == 0 || !(members >> (member - 1) & 1)) continue;
        seat.process = 0;
        seat.member = 0;
      }
      if (members >> header->owner & 1) {
        unlink(path.c_str());
        markClosed(*header);
      }
      munmap(header, kHeaderBytes);
    }
  }
  close(file);
}

}  // namespace lyr
