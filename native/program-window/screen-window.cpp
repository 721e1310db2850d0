#include "screen-window.h"

#include <pthread.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <thread>

#include "pool/frame-pool.h"
#include "program-screen.h"

namespace lyr {
namespace {

/** So many pictures that came during a hiccup are still shown, one after the other. */
constexpr unsigned kMostMadeUp = 4;
/** How long a thread sleeps at most, so that it notices changes and a lost screen. */
constexpr int64_t kLongestRest = 50'000;

void pause(int64_t microseconds) { std::this_thread::sleep_for(std::chrono::microseconds(microseconds)); }

}  // namespace

struct ScreenWindow::Work {
  struct Wish {
    std::string provider;
    Placement placement;
    ScreenPlace place;
    unsigned rate = 60;
  };

  explicit Work(const std::string& display) : screen(display) {}

  void run() {
    FrameReader reader;
    Wish now;
    // Of what was shown last; 0: it has to be shown anew.
    uint64_t identity = 0, generation = 0;
    int64_t due = 0;
    while (!closed) {
      if (!screen.follow()) {
        lost = true;
        return;
      }
      shown = screen.shown();
      shownAt = screen.shownAt();
      delay = screen.delay();
      if (screen.wasUncovered()) identity = 0;
      if (changed.exchange(false)) {
        const Wish former = std::exchange(now, wish());
        if (now.provider != former.provider) {
          reader = now.provider.empty() ? FrameReader() : FrameReader(now.provider);
          generation = 0;
        }
        if (now.place != former.place) screen.place(now.place);
        if (now.provider.empty()) screen.clear();
        identity = due = 0;
      }
      if (now.provider.empty() || now.place.width == 0) {
        pause(kLongestRest / 2);
        continue;
      }
      if (identity != 0 && !reader.waitForNews(kLongestRest)) continue;
      const bool inTurn = generation != 0 && screen.giveMoment();
      FrameLease picture = reader.acquire(generation, inTurn ? kMostMadeUp : 0);
      if (!picture && identity == 0) picture = reader.newest();
      if (!picture) {
        pause(2'000);
        continue;
      }
      // A program that stands still comes again and again.
      if (picture.identity() != identity) {
        // Of one that is faster than wanted every second or third is shown, and the last in any case.
        if (picture.timestamp() < due && reader.waitForNews(1'000'000 / now.rate)) {
          generation = picture.generation();
          continue;
        }
        if (!screen.show(picture, now.placement)) {
          identity = 0;
          pause(1'000);
          continue;
        }
        identity = picture.identity();
        due = picture.timestamp() + 750'000 / now.rate;
      }
      generation = picture.generation();
    }
  }

  Wish wish() {
    std::lock_guard guard(lock);
    return wanted;
  }

  template <class Change>
  void change(const Change& apply) {
    std::lock_guard guard(lock);
    apply(wanted);
    changed = true;
  }

  ProgramScreen screen;
  std::atomic<bool> closed{false}, lost{false}, changed{false};
  std::atomic<uint64_t> shown{0};
  std::atomic<int64_t> shownAt{0}, delay{0};
  std::mutex lock;
  Wish wanted;
};

ScreenWindow::ScreenWindow(const std::string& display) : work_(std::make_shared<Work>(display)) {
  std::thread thread([work = work_] { work->run(); });
  pthread_setname_np(thread.native_handle(), "program window");
  thread.detach();
}

ScreenWindow::~ScreenWindow() { work_->closed = true; }

void ScreenWindow::place(const ScreenPlace& place) {
  work_->change([&](Work::Wish& wish) { wish.place = place; });
}

void ScreenWindow::show(const std::string& provider, const Placement& placement, unsigned framesPerSecond) {
  // Checked here, where somebody hears of it.
  if (!provider.empty()) FrameReader{provider};
  work_->change([&](Work::Wish& wish) {
    wish.provider = provider;
    wish.placement = placement;
    wish.rate = framesPerSecond;
  });
}

ScreenWindow::Figures ScreenWindow::figures() const { return {work_->shown, work_->shownAt, work_->delay, work_->lost}; }

}  // namespace lyr
