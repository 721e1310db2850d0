// The promises of the frame pool, between threads and between processes that get killed.
#include <signal.h>
#include <spawn.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <filesystem>
#include <random>
#include <thread>
#include <vector>

#include "check.h"
#include "pool/frame-pool.h"

extern char** environ;

using namespace lyr;

namespace {

constexpr uint32_t kWidth = 200;
constexpr uint32_t kHeight = 100;

/** Every pixel carries the picture's number, so any mixture of two pictures shows. */
void paint(FrameDraft& draft, uint32_t number) {
  for (uint32_t y = 0; y < draft.height(); ++y) {
    auto* row = reinterpret_cast<uint32_t*>(draft.row(y));
    std::fill(row, row + draft.width(), number);
  }
}

uint32_t readNumber(const FrameLease& picture) {
  uint32_t first;
  std::memcpy(&first, picture.pixels(), 4);
  for (uint32_t y = 0; y < picture.height(); ++y) {
    const auto* row = reinterpret_cast<const uint32_t*>(picture.row(y));
    CHECK(std::all_of(row, row + picture.width(), [&](uint32_t pixel) { return pixel == first; }));
  }
  return first;
}

uint64_t show(FrameProvider& provider, uint32_t number, const Publishing& how = {}) {
  FrameDraft draft = provider.begin(kWidth, kHeight);
  if (!draft) return 0;
  paint(draft, number);
  return provider.publish(std::move(draft), how);
}

pid_t startSelf(const char* role, const std::string& handle) {
  const std::string self = std::filesystem::read_symlink("/proc/self/exe");
  const char* arguments[] = {self.c_str(), role, handle.c_str(), nullptr};
  pid_t child = 0;
  CHECK(posix_spawn(&child, self.c_str(), nullptr, nullptr, const_cast<char**>(arguments), environ) == 0);
  return child;
}

void killAndWait(pid_t child) {
  kill(child, SIGKILL);
  waitpid(child, nullptr, 0);
}

void leasesHoldTheirPictures() {
  FrameProvider provider(4, {2, 1});
  FrameReader reader(provider.handle());
  CHECK(!reader.newest());
  const uint64_t first = show(provider, 1);
  FrameLease one = reader.newest();
  CHECK(one && one.generation() == first && readNumber(one) == 1);
  CHECK(!reader.newest(first));

  for (uint32_t number = 2; number < 50; ++number) CHECK(show(provider, number));
  CHECK(readNumber(one) == 1);
  FrameLease again = FrameLease::of(one.surface());
  CHECK(again && readNumber(again) == 1);

  // Two pictures held and two in the history: nothing is left to write into.
  FrameLease newest = reader.newest();
  CHECK(readNumber(newest) == 49);
  CHECK(show(provider, 50) && show(provider, 51));
  CHECK(show(provider, 52) == 0);
  const Surface gone = one.surface();
  one.release();
  again.release();
  CHECK(show(provider, 52));
  CHECK(!FrameLease::of(gone));
}

void everyPictureInOrder() {
  FrameProvider provider(8, {4, 1});
  FrameReader reader(provider.handle());
  for (uint32_t number = 1; number <= 6; ++number) show(provider, number, {.tag = number * 10, .timestamp = number});
  FrameLease picture = reader.acquire(0, 8);
  CHECK(readNumber(picture) == 3);  // four are kept
  for (uint32_t number = 4; number <= 6; ++number) {
    picture = reader.acquire(picture.generation(), 8);
    CHECK(readNumber(picture) == number && picture.tag() == number * 10 && picture.timestamp() == number);
  }
  CHECK(!reader.acquire(picture.generation(), 8));

  // Shown again: a new generation, the same pixels. The other channel has its own sequence and the same counter.
  const uint64_t repeated = provider.publish(picture, {.channel = 1, .tag = 7});
  CHECK(repeated == picture.generation() + 1 && !reader.newest(picture.generation()));
  FrameLease other = FrameReader(provider.handle(1)).newest();
  CHECK(other.generation() == repeated && other.content() == picture.content() && other.tag() == 7);
}

/** Whoever shows every picture once sleeps as long as nothing moves. */
void repetitionsAreNoNews() {
  FrameProvider provider(8, {4, 1});
  FrameReader reader(provider.handle());
  for (uint32_t number = 1; number <= 2; ++number) show(provider, number);
  FrameLease picture = reader.acquire(0, 1);
  CHECK(reader.waitForNews(1'000));  // it was not the newest
  picture = reader.newest();
  provider.repeat();
  CHECK(reader.wait(picture.generation(), 1'000) && !reader.waitForNews(1'000));
  std::thread producer([&] { show(provider, 3); });
  CHECK(reader.waitForNews(10'000'000) && readNumber(reader.newest()) == 3);
  producer.join();
  CHECK(!reader.waitForNews(1'000));

  // There is such a picture whenever it says so, and the last one is never missed.
  const uint32_t last = 2'000;
  std::thread busy([&] {
    for (uint32_t number = 4; number <= last; ++number) {
      show(provider, number);
      provider.repeat();
      if (number % 4 == 0) std::this_thread::sleep_for(std::chrono::microseconds(100));
    }
  });
  picture = reader.newest();
  while (readNumber(picture) < last) {
    const uint32_t former = readNumber(picture);
    CHECK(reader.waitForNews(10'000'000));
    picture = reader.newest(picture.generation());
    CHECK(picture && readNumber(picture) > former);
  }
  busy.join();
}

void restingProvidersKeepOnlyWhatTheyShow() {
  FrameProvider provider(8, {4, 1});
  FrameReader reader(provider.handle());
  for (uint32_t number = 1; number <= 6; ++number) show(provider, number);
  const FrameLease held = reader.acquire(0, 1);
  const Surface unheld = reader.acquire(0, 2).surface();
  provider.rest();
  while (held.segment()->header().slots[unheld.slot].state != 0) std::this_thread::yield();
  CHECK(!FrameLease::of(unheld));
  CHECK(readNumber(held) == 5 && readNumber(reader.acquire(0, 8)) == 6);
  show(provider, 7);
  CHECK(readNumber(reader.acquire(0, 8)) == 6);
}

/** Whoever writes and reads only what has changed has whole pictures all the same. */
void changesTellWhatToWrite() {
  FrameProvider provider(6, {2, 1});
  FrameReader reader(provider.handle());
  std::mt19937 random(1);
  const auto below = [&](uint32_t end) { return uint32_t(random() % end); };
  std::vector<uint32_t> wanted, copy;
  uint64_t copied = 0;
  for (uint32_t number = 1; number <= 5000; ++number) {
    const uint32_t height = number / 100 % 3 == 0 ? kHeight / 2 : kHeight;
    const FrameLease former = provider.newest(0);
    FrameDraft draft = provider.begin(kWidth, height);
    // On a busy machine slots may still be on their way back from a rest.
    if (!draft) continue;
    if (below(10) == 0) {
      paint(draft, ~0u);
      continue;
    }
    const bool isAlike = former && former.height() == height;
    const uint32_t top = isAlike ? below(height) : 0, bottom = isAlike ? top + below(height - top) : height;
    wanted.resize(height);
    std::fill(wanted.begin() + top, wanted.begin() + bottom, number);
    const Bands changes = bandsBetween(top, bottom, height);
    forRows(changes | draft.outdated(former), height, [&](uint32_t from, uint32_t to) {
      for (uint32_t y = from; y < to; ++y) std::fill_n(reinterpret_cast<uint32_t*>(draft.row(y)), kWidth, wanted[y]);
    });
    provider.publish(std::move(draft), {.base = former ? former.content() : 0, .changes = changes});
    if (below(10) == 0) show(provider, number, {.channel = 1});
    if (below(100) == 0) provider.rest();
    if (below(5) != 0) continue;

    const FrameLease picture = reader.newest();
    const auto shownAt = [&](uint32_t y) { return reinterpret_cast<const uint32_t*>(picture.row(y))[kWidth - 1]; };
    copy.resize(height);
    forRows(picture.changesSince(copied), height, [&](uint32_t from, uint32_t to) {
      for (uint32_t y = from; y < to; ++y) copy[y] = shownAt(y);
    });
    copied = picture.identity();
    CHECK(copy == wanted);
    for (uint32_t y = 0; y < height; ++y) CHECK(shownAt(y) == wanted[y]);
  }
}

void threadsNeverSeeTornPictures() {
  FrameProvider provider(8, {3, 1});
  std::atomic<bool> running = true;
  std::atomic<uint32_t> seen = 0;
  std::vector<std::thread> readers;
  for (unsigned i = 0; i < 4; ++i)
    readers.emplace_back([&, i] {
      FrameReader reader(provider.handle());
      uint64_t last = 0;
      uint32_t number = 0;
      while (running) {
        if (!reader.wait(last, 20'000)) continue;
        FrameLease picture = reader.acquire(last, i);
        if (!picture) continue;
        const uint32_t next = readNumber(picture);
        CHECK(next > number && picture.generation() > last);
        number = next;
        last = picture.generation();
        ++seen;
      }
    });
  // On a busy machine the readers may get their turn only later.
  const auto limit = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  const auto isSeen = [&](uint32_t published) { return published > 100 && seen > 100; };
  uint32_t published = 0;
  for (uint32_t number = 1; number <= 3000 || (!isSeen(published) && std::chrono::steady_clock::now() < limit); ++number) {
    published += show(provider, number) != 0;
    if (number % 20 == 0) provider.rest();
  }
  running = false;
  for (std::thread& reader : readers) reader.join();
  CHECK(isSeen(published));
}

void killedReadersGiveTheirSlotsBack() {
  FrameProvider provider(4, {1, 1});
  CHECK(show(provider, 1));
  for (int round = 0; round < 3; ++round) {
    const pid_t greedy = startSelf("hold-all", provider.handle());
    // The child keeps every picture that it gets, until there is no slot left.
    uint32_t number = 1;
    int refused = 0;
    while (refused < 5) {
      refused = show(provider, ++number) ? 0 : refused + 1;
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    killAndWait(greedy);
    std::this_thread::sleep_for(std::chrono::milliseconds(110));
    for (int i = 0; i < 20; ++i) CHECK(show(provider, ++number));
  }
}

void killedProvidersNeverBlockTheirReaders() {
  const std::string link = randomName();
  FrameReader reader(link);
  CHECK(!reader.newest());
  uint64_t last = 0;
  const pid_t producer = startSelf("produce", link);
  for (int i = 0; i < 20; ++i) {
    CHECK(reader.wait(last, 5'000'000));
    FrameLease picture = reader.newest(last);
    readNumber(picture);
    last = picture.generation();
  }
  FrameLease held = reader.newest();
  killAndWait(producer);
  readNumber(held);
  const std::string file = Run::current().folder() + '/' + held.surface().provider;
  CHECK(std::filesystem::exists(file));
  last = 1'000'000;
  const int64_t start = nowMicroseconds();
  CHECK(!reader.wait(last, 700'000));
  CHECK(nowMicroseconds() - start < 2'000'000);
  CHECK(!std::filesystem::exists(file));

  // A new process may take the name over, and its readers need not do anything.
  const pid_t successor = startSelf("produce", link);
  CHECK(reader.wait(last, 5'000'000));
  CHECK(reader.newest(last).surface().provider != held.surface().provider);
  killAndWait(successor);
  unlinkProvider(link);
}

/** A decoder plays one film after another into the same provider, and each goes by a name of its own. */
void aClosedNameShowsNothingOfWhatComesNext() {
  FrameProvider provider;
  const std::string film = randomName(), next = randomName();
  show(provider, 1);
  linkProvider(film, provider.handle());
  FrameReader reader(film);
  FrameLease last = reader.newest();
  CHECK(readNumber(last) == 1);
  unlinkProvider(film);
  show(provider, 2);
  linkProvider(next, provider.handle());
  CHECK(!reader.newest(last.generation()) && !reader.wait(last.generation(), 10'000));
  CHECK(readNumber(FrameReader(next).newest()) == 2);

  // The name may lead on; nothing from before that is shown under it.
  linkProvider(film, provider.handle());
  CHECK(readNumber(reader.acquire(last.generation(), kMaxHistory)) == 2);
  unlinkProvider(film);
  unlinkProvider(next);
}

void deadRunsAreSwept() {
  const std::string name = "lyr-frames-" + randomName();
  const std::string own = Run::current().folder();
  setenv("LYR_FRAME_RUN", name.c_str(), 1);
  const pid_t other = startSelf("produce", randomName());
  const std::string folder = "/dev/shm/" + name;
  while (!std::filesystem::exists(folder) || std::distance(std::filesystem::directory_iterator(folder), {}) < 2)
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  struct stat status {};
  for (const auto& entry : std::filesystem::directory_iterator(folder)) {
    CHECK(lstat(entry.path().c_str(), &status) == 0);
    CHECK(S_ISLNK(status.st_mode) || (status.st_mode & 0777) == 0600);
  }
  CHECK(stat(folder.c_str(), &status) == 0 && (status.st_mode & 0777) == 0700);

  // A third run starts and ends: it may take away what is dead, and nothing else.
  const auto visit = [] {
    unsetenv("LYR_FRAME_RUN");
    int status = 0;
    waitpid(startSelf("visit", "-"), &status, 0);
    CHECK(status == 0);
  };
  // Other parts of the studio keep folders of their own there.
  std::filesystem::create_directories(folder + "/pages/files");
  visit();
  CHECK(std::filesystem::exists(folder + "/pages/files"));
  killAndWait(other);
  visit();
  CHECK(!std::filesystem::exists(folder) && std::filesystem::exists(own));
}

int play(const std::string& role, const std::string& handle) {
  if (role == "visit") {
    Run::current();
    return 0;
  }
  if (role == "produce") {
    FrameProvider provider;
    linkProvider(handle, provider.handle());
    for (uint32_t number = 1;; ++number) {
      show(provider, number);
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
  }
  FrameReader reader(handle);
  std::vector<FrameLease> held;
  for (;;) {
    if (FrameLease picture = reader.newest(held.empty() ? 0 : held.back().generation())) held.push_back(std::move(picture));
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

}  // namespace

int main(int count, char** arguments) {
  if (count == 3) return play(arguments[1], arguments[2]);
  const std::string run = "lyr-frames-" + randomName();
  setenv("LYR_FRAME_RUN", run.c_str(), 1);
  leasesHoldTheirPictures();
  everyPictureInOrder();
  repetitionsAreNoNews();
  restingProvidersKeepOnlyWhatTheyShow();
  changesTellWhatToWrite();
  threadsNeverSeeTornPictures();
  killedReadersGiveTheirSlotsBack();
  killedProvidersNeverBlockTheirReaders();
  aClosedNameShowsNothingOfWhatComesNext();
  deadRunsAreSwept();
  std::puts("pool: all promises kept");
}
