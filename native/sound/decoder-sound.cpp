#include "decoder-sound.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <charconv>
#include <cstdlib>
#include <new>
#include <stdexcept>
#include <string>

#include "pool/run.h"
#include "process.h"

namespace lyr {
namespace {

constexpr uint64_t kLayout = 0x4c59'5253'0001'0000 + sizeof(DecoderSound);
constexpr char kPrefix[] = "sound-";

std::string pathOf(int process) { return Run::current().folder() + '/' + kPrefix + std::to_string(process); }

void* map(int file, int protection) {
  void* address = mmap(nullptr, sizeof(DecoderSound), protection, MAP_SHARED, file, 0);
  close(file);
  return address == MAP_FAILED ? nullptr : address;
}

DecoderSound* create() {
  const std::string path = pathOf(getpid());
  // Left by a process that had this id before.
  unlink(path.c_str());
  const int file = open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC | O_NOFOLLOW, 0600);
  // All of it at once: touching a hole in a full file system would kill the process.
  if (file < 0 || posix_fallocate(file, 0, sizeof(DecoderSound)) != 0) throw std::runtime_error("SOUND_MEMORY_FULL");
  void* memory = map(file, PROT_READ | PROT_WRITE);
  if (!memory) throw std::runtime_error("SOUND_MEMORY_FULL");
  auto* sound = new (memory) DecoderSound();
  sound->startedAt = startOf(getpid());
  sound->layout = kLayout;
  std::atexit([] { unlink(pathOf(getpid()).c_str()); });
  return sound;
}

}  // namespace

DecoderSound& DecoderSound::own() {
  static DecoderSound* sound = create();
  return *sound;
}

std::shared_ptr<const DecoderSound> DecoderSound::of(int process) {
  const std::string path = pathOf(process);
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW);
  if (file < 0) return {};
  struct stat status {};
  if (fstat(file, &status) != 0 || status.st_size != off_t(sizeof(DecoderSound))) {
    close(file);
    return {};
  }
  const auto* sound = static_cast<const DecoderSound*>(map(file, PROT_READ));
  if (!sound) return {};
  std::shared_ptr<const DecoderSound> shared(
      sound, [](const DecoderSound* gone) { munmap(const_cast<DecoderSound*>(gone), sizeof *gone); });
  if (sound->layout != kLayout) return {};
  if (sound->startedAt == startOf(process)) return shared;
  unlink(path.c_str());
  return {};
}

std::vector<int> DecoderSound::processes() {
  std::vector<int> found;
  DIR* listing = opendir(Run::current().folder().c_str());
  if (!listing) return found;
  while (const dirent* entry = readdir(listing)) {
    const std::string name = entry->d_name;
    int process = 0;
    if (name.starts_with(kPrefix) &&
        std::from_chars(name.data() + sizeof kPrefix - 1, name.data() + name.size(), process).ec == std::errc())
      found.push_back(process);
  }
  closedir(listing);
  return found;
}

}  // namespace lyr
