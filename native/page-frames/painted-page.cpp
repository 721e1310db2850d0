#include "painted-page.h"

#include <poll.h>
#include <pthread.h>
#include <sys/inotify.h>
#include <unistd.h>

#include <algorithm>
#include <thread>

namespace lyr {
namespace {

/** Whoever begins to listen while nothing changes hears of the last picture after this time at the latest. */
constexpr int64_t kReminder = 250'000;
/** A page that has changed nothing for so long needs no more than its last picture. */
constexpr int64_t kRestAfter = 2'000'000;
/** Titles over a program stand for a while, and have to begin to fade as soon as they are hidden. */
constexpr int64_t kTitleRestAfter = 30'000'000;

}  // namespace

struct PaintedPage::Work {
  Work(const std::string& path, unsigned framesPerSecond, bool opaque, bool steady)
      : exchange(path),
        opaque(opaque),
        steady(steady),
        framesPerSecond(framesPerSecond),
        changes(inotify_init1(IN_CLOEXEC | IN_NONBLOCK)) {
    watched = inotify_add_watch(changes, path.c_str(), IN_MODIFY) >= 0;
  }
  ~Work() {
    if (changes >= 0) close(changes);
  }

  void run() {
    int64_t due = INT64_MAX, restAt = INT64_MAX;
    while (!closed) {
      const int64_t period = 1'000'000 / framesPerSecond;
      const int64_t pause = steady ? period : kReminder;
      // The system has only so many watches. Without one, the thread looks twice as often as the page may paint, and so it does
      // while a picture finds no place.
      const int64_t left = std::clamp<int64_t>(due - nowMicroseconds(), 0, watched && !unread ? kReminder : period / 2);
      pollfd wish{changes, POLLIN, 0};
      if (poll(&wish, 1, int((left + 999) / 1000)) > 0) {
        char news[4096];
        while (::read(changes, news, sizeof news) > 0) {
        }
        unread = true;
      }
      unread = unread || !watched;
      // A page that paints at this very rate is sometimes a little late, and must not find its place taken.
      if (unread && takePicture()) {
        due = nowMicroseconds() + pause + period / 2;
        restAt = nowMicroseconds() + (opaque ? kRestAfter : kTitleRestAfter);
      }
      const int64_t now = nowMicroseconds();
      if (now > restAt) {
        provider.rest();
        restAt = INT64_MAX;
      }
      if (now < due) continue;
      provider.repeat();
      // What was missed, say while the machine slept, stays missed.
      due = std::max(due + pause, now);
    }
  }

  bool takePicture() {
    Exchange::Header header;
    if (!exchange.read(header)) return false;
    unread = header.newest != last;
    if (!unread) return false;
    const uint32_t number = header.newest;
    const auto [width, height] = header.sizes[number % Exchange::kSlots];
    // The page wrote them.
    if (!fitsSlot(width, height)) return false;
    const FrameLease former = provider.newest(0);
    FrameDraft draft = provider.begin(width, height);
    // All slots are held: the next look finds a free one.
    if (!draft) return false;
    const Bands changes = header.changesSince(last);
    bool isWhole = true;
    forRows(changes | draft.outdated(former), height, [&](uint32_t top, uint32_t bottom) {
      const size_t stride = draft.stride();
      isWhole = isWhole && exchange.readPixels(number, header, top * stride, draft.row(top), (bottom - top) * stride);
    });
    if (!isWhole || !exchange.read(header) || header.writing - number >= Exchange::kSlots) return false;
    provider.publish(std::move(draft), {.opaque = opaque, .base = former ? former.content() : 0, .changes = changes});
    last = number;
    return true;
  }

  Exchange exchange;
  const bool opaque, steady;
  std::atomic<unsigned> framesPerSecond;
  std::atomic<bool> closed{false};
  const int changes;
  bool watched = false;
  // The picture being painted, the newest, and all that a stream's compositor page may have on its way.
  FrameProvider provider{12};
  uint32_t last = 0;
  /** The page wrote, and its newest picture is not taken yet. */
  bool unread = true;
};

PaintedPage::PaintedPage(const std::string& path, unsigned framesPerSecond, bool opaque, bool steady)
    : work_(std::make_shared<Work>(path, framesPerSecond, opaque, steady)) {
  std::thread thread([work = work_] { work->run(); });
  pthread_setname_np(thread.native_handle(), "painted page");
  thread.detach();
}

PaintedPage::~PaintedPage() { work_->closed = true; }

std::string PaintedPage::handle() const { return work_->provider.handle(); }

void PaintedPage::setFrameRate(unsigned framesPerSecond) { work_->framesPerSecond = framesPerSecond; }

}  // namespace lyr
