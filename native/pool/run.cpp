#include "run.h"

#include <dirent.h>
#include <fcntl.h>
#include <malloc.h>
#include <sys/prctl.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <functional>
#include <stdexcept>
#include <thread>

#include "segment.h"

namespace lyr {
namespace {

constexpr char kSharedMemory[] = "/dev/shm";
constexpr char kPrefix[] = "lyr-frames-";
constexpr char kMembers[] = "members";

bool isRunName(const std::string& name) {
  const size_t prefix = sizeof kPrefix - 1;
  return name.size() == prefix + 16 && name.starts_with(kPrefix) &&
         name.find_first_not_of("0123456789abcdef", prefix) == std::string::npos;
}

/** Length 0 means the whole file. */
bool lockBytes(int file, short type, off_t start, off_t length) {
  struct flock lock {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = start;
  lock.l_len = length;
  return fcntl(file, F_OFD_SETLK, &lock) == 0;
}

int openMembers(const std::string& folder, int flags) {
  return open((folder + '/' + kMembers).c_str(), O_RDWR | O_CLOEXEC | O_NOFOLLOW | flags, 0600);
}

void forEachName(const std::string& folder, const std::function<void(const std::string&)>& visit) {
  DIR* listing = opendir(folder.c_str());
  if (!listing) return;
  while (const dirent* entry = readdir(listing))
    if (entry->d_name[0] != '.') visit(entry->d_name);
  closedir(listing);
}

/** Removes a run none of whose processes lives any more. */
void removeIfDead(const std::string& folder) {
  const int members = openMembers(folder, 0);
  if (members < 0) {
    // A process that died before it could join left an empty folder; a full one is not ours to judge.
    if (errno == ENOENT) rmdir(folder.c_str());
    return;
  }
  if (lockBytes(members, F_WRLCK, 0, 0)) {
    std::error_code ignored;
    forEachName(folder, [&](const std::string& name) {
      if (name != kMembers) std::filesystem::remove_all(folder + '/' + name, ignored);
    });
    unlink((folder + '/' + kMembers).c_str());
    rmdir(folder.c_str());
  }
  close(members);
}

}  // namespace

std::string randomName() {
  uint64_t value = 0;
  if (getrandom(&value, sizeof value, 0) != sizeof value) throw std::runtime_error("FRAME_POOL_NO_RANDOM_NUMBERS");
  char text[17];
  std::snprintf(text, sizeof text, "%016llx", static_cast<unsigned long long>(value));
  return text;
}

Run& Run::current() {
  // Never destroyed: threads may still read pictures while the process ends.
  static Run* run = new Run();
  return *run;
}

Run::Run() {
  // Memory of pictures goes back to the system at once. The allocator would learn to keep it, and never have enough in one piece.
  mallopt(M_MMAP_THRESHOLD, 1 << 20);
  // Encoders ask for huge pages, of which they then use the first few kilobytes.
  prctl(PR_SET_THP_DISABLE, 1, 0, 0, 0);
  forEachName(kSharedMemory, [](const std::string& name) {
    if (isRunName(name)) removeIfDead(std::string(kSharedMemory) + '/' + name);
  });
  const char* given = std::getenv("LYR_FRAME_RUN");
  const std::string name = given ? given : kPrefix + randomName();
  if (!isRunName(name)) throw std::runtime_error("FRAME_POOL_RUN_NAME_INVALID");
  // Another process may be sweeping this very folder because nobody had joined it yet.
  for (int attempt = 0; !join(name); ++attempt) {
    if (attempt == 100) throw std::runtime_error("FRAME_POOL_MEMBERS_FULL");
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
  }
  reclaim(kAllMembers);
  std::atexit([] { current().leave(); });
}

bool Run::join(const std::string& name) {
  folder_ = std::string(kSharedMemory) + '/' + name;
  if (mkdir(folder_.c_str(), 0700) != 0 && errno != EEXIST)
    throw std::runtime_error(std::string("FRAME_POOL_UNAVAILABLE: ") + std::strerror(errno));
  struct stat folder {};
  if (lstat(folder_.c_str(), &folder) != 0) return false;
  if (!S_ISDIR(folder.st_mode) || folder.st_uid != geteuid()) throw std::runtime_error("FRAME_POOL_FOLDER_NOT_OURS");

  ownLock_ = openMembers(folder_, O_CREAT);
  if (ownLock_ < 0) return false;
  for (member_ = 0; member_ < kMaxMembers; ++member_)
    if (lockBytes(ownLock_, F_WRLCK, member_, 1)) break;
  struct stat opened {}, named {};
  const bool stillThere = fstat(ownLock_, &opened) == 0 && stat((folder_ + '/' + kMembers).c_str(), &named) == 0 &&
                          opened.st_ino == named.st_ino;
  if (member_ < kMaxMembers && stillThere) {
    otherLocks_ = openMembers(folder_, 0);
    if (otherLocks_ >= 0) {
      // The place may have belonged to a process that died with leases in its hands.
      release(uint64_t{1} << member_);
      return true;
    }
  }
  close(ownLock_);
  return false;
}

uint64_t Run::reclaim(uint64_t members) {
  members &= ~(uint64_t{1} << member_);
  std::lock_guard guard(reclaiming_);
  uint64_t dead = 0;
  // While we hold its lock no new process can take a place, so nothing living is taken away from.
  for (unsigned member = 0; member < kMaxMembers; ++member)
    if (members >> member & 1 && lockBytes(otherLocks_, F_WRLCK, member, 1)) dead |= uint64_t{1} << member;
  if (dead) release(dead);
  for (unsigned member = 0; member < kMaxMembers; ++member)
    if (dead >> member & 1) lockBytes(otherLocks_, F_UNLCK, member, 1);
  return dead;
}

void Run::release(uint64_t members) {
  forEachName(folder_, [&](const std::string& name) {
    if (name != kMembers) releaseMembers(folder_ + '/' + name, members);
  });
}

void Run::leave() {
  release(uint64_t{1} << member_);
  close(ownLock_);
  close(otherLocks_);
  removeIfDead(folder_);
}

}  // namespace lyr
