#include "page-surface.h"

#include <pthread.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <chrono>
#include <cmath>
#include <mutex>
#include <thread>
#include <vector>

#include "exchange.h"
#include "picture/kernels.h"
#include "picture/painting.h"
#include "pool/frame-pool.h"

namespace lyr {
namespace {

/** Rows that are painted before they are written: few enough to stay in the nearest cache. */
constexpr uint32_t kBand = 16;
/** How often a page that takes no pictures is asked whether it does again. */
constexpr int64_t kShortestRest = 2'000, kLongestRest = 50'000;
/** Without a picture for so long the page may look less often. */
constexpr int64_t kStillness = 250'000;

}  // namespace

struct PageSurface::Work {
  Work(const std::string& path, std::function<void()> stirred) : exchange(path), stirred(std::move(stirred)) {}

  void run() {
    FrameReader reader;
    std::string provider;
    SurfaceView view;
    uint64_t shown = 0, generation = 0;
    int64_t next = 0, rest = kShortestRest;
    while (!closed) {
      {
        std::lock_guard guard(lock);
        if (std::exchange(changed, false)) {
          if (provider != wantedProvider) {
            provider = wantedProvider;
            reader = FrameReader(provider);
            generation = 0;
          }
          view = wantedView;
          shown = 0;
          inSlots = {};
        }
      }
      if ((view.width == 0 && !view.ownSize) || provider.empty()) {
        pause(kLongestRest);
        continue;
      }
      if (const int64_t early = next - nowMicroseconds(); early > 0) pause(early);
      Exchange::Header header;
      // The page may be one picture behind and take the next one just now.
      if (!exchange.read(header) || header.newest - header.seen > 2) {
        pause(rest);
        rest = std::min(2 * rest, kLongestRest);
        continue;
      }
      rest = kShortestRest;
      // After a change the same picture is painted once more.
      if (shown != 0 && !reader.waitForNews(kLongestRest)) continue;
      const FrameLease picture = reader.newest(shown != 0 ? generation : 0);
      if (!picture) {
        pause(kShortestRest);
        continue;
      }
      generation = picture.generation();
      if (picture.identity() == shown) continue;
      // Half a period of tolerance, so that a source of the same rate loses none.
      next = nowMicroseconds() + 500'000 / view.framesPerSecond;
      shown = paint(picture, view, header) ? picture.identity() : 0;
      if (shown == 0) pause(kLongestRest);
    }
  }

  static void pause(int64_t microseconds) { std::this_thread::sleep_for(std::chrono::microseconds(microseconds)); }

  /** False when the file could not take it, say because shared memory is full. */
  bool paint(const FrameLease& picture, const SurfaceView& view, const Exchange::Header& header) {
    // A surface larger than the file was made for is painted smaller, and the page stretches it.
    const uint32_t wantedWidth = view.ownSize ? picture.width() : view.width;
    const uint32_t wantedHeight = view.ownSize ? picture.height() : view.height;
    const double room = double(header.slotBytes) / 4 / wantedWidth / wantedHeight;
    const double shrink = std::min(1.0, std::sqrt(room));
    const auto width = uint32_t(wantedWidth * shrink), height = uint32_t(wantedHeight * shrink);
    const uint32_t number = header.newest + 1;
    if (width == 0 || height == 0) return false;
    exchange.writeNumber(&Exchange::Header::writing, number);
    // What lies there was painted some pictures ago, and only what has changed since then needs painting.
    Shown& inSlot = inSlots[number % Exchange::kSlots];
    const Shown former = std::exchange(inSlot, {});
    const bool isAlike = former.pictureWidth == picture.width() && former.pictureHeight == picture.height();
    const Bands changes = isAlike ? picture.changesSince(former.identity) : kAllBands;
    const Image image{picture.pixels(), picture.stride(), picture.width(), picture.height(), picture.opaque()};
    const Painting painting(image, picture.identity(), copies, view.placement, true, width, height);
    band.resize(size_t{width} * kBand);
    for (uint32_t top = 0; top < height; top += kBand) {
      const uint32_t rows = std::min(kBand, height - top);
      if (isAlike && !painting.shows(top, top + rows, changes)) continue;
      for (uint32_t row = 0; row < rows; ++row) {
        uint32_t* const line = band.data() + size_t{row} * width;
        const uint32_t* ready = painting.ready(top + row);
        if (!ready) painting.paint(top + row, line);
        kernels().swap(line, ready ? ready : line, width);
      }
      if (!exchange.writePixels(number, header, size_t{top} * width * 4, band.data(), size_t{rows} * width * 4)) return false;
    }
    exchange.writeSize(number, {width, height});
    inSlot = {picture.identity(), picture.width(), picture.height()};
    exchange.writeNumber(&Exchange::Header::newest, number);
    ++painted;
    const int64_t now = nowMicroseconds();
    if (now - std::exchange(paintedAt, now) > kStillness) stirred();
    return true;
  }

  Exchange exchange;
  const std::function<void()> stirred;
  int64_t paintedAt = 0;
  std::atomic<bool> closed{false};
  std::atomic<uint64_t> painted{0};
  std::mutex lock;
  bool changed = false;
  std::string wantedProvider;
  SurfaceView wantedView;
  HalvedCopies copies;
  std::vector<uint32_t> band;
  /** What was painted into each place of the file, all in the present view. */
  struct Shown {
    uint64_t identity = 0;
    uint32_t pictureWidth = 0, pictureHeight = 0;
  };
  std::array<Shown, Exchange::kSlots> inSlots;
};

PageSurface::PageSurface(const std::string& path, std::function<void()> stirred)
    : work_(std::make_shared<Work>(path, std::move(stirred))) {
  std::thread thread([work = work_] { work->run(); });
  pthread_setname_np(thread.native_handle(), "page surface");
  thread.detach();
}

PageSurface::~PageSurface() { work_->closed = true; }

void PageSurface::show(const std::string& provider, const SurfaceView& view) {
  // Checked here, where somebody hears of it.
  FrameReader{provider};
  std::lock_guard guard(work_->lock);
  work_->wantedProvider = provider;
  work_->wantedView = view;
  work_->changed = true;
}

uint64_t PageSurface::painted() const { return work_->painted; }

}  // namespace lyr
