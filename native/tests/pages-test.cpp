// Pictures from and to pages, while the page writes and looks as it likes and everything around it changes.
#include <fcntl.h>
#include <unistd.h>

#include <atomic>
#include <filesystem>
#include <string>
#include <thread>
#include <vector>

#include "check.h"
#include "page-frames/page-surface.h"
#include "page-frames/painted-page.h"
#include "program-compositor/program-core.h"

using namespace lyr;

namespace {

constexpr uint32_t kWidth = 320, kHeight = 180, kSlotBytes = kWidth * kHeight * 4;
constexpr off_t kPixels = 4096;

/** The page's side of an exchange file. */
class PageFile {
 public:
  PageFile() : path_(std::filesystem::temp_directory_path() / "lyr-pages-XXXXXX"), file_(mkstemp(path_.data())) {
    CHECK(file_ >= 0 && ftruncate(file_, kPixels + Exchange::kSlots * kSlotBytes) == 0);
    write(offsetof(Exchange::Header, slotBytes), kSlotBytes);
  }
  ~PageFile() {
    close(file_);
    unlink(path_.c_str());
  }

  const std::string& path() const { return path_; }

  void paint(uint32_t number, const std::vector<uint8_t>& pixels, Bands changed = kAllBands) {
    write(offsetof(Exchange::Header, writing), number);
    const uint32_t slot = number % Exchange::kSlots;
    CHECK(pwrite(file_, pixels.data(), pixels.size(), kPixels + off_t{slot} * kSlotBytes) == ssize_t(pixels.size()));
    write(offsetof(Exchange::Header, sizes) + slot * sizeof(Exchange::Header::Size), kWidth);
    write(offsetof(Exchange::Header, sizes) + slot * sizeof(Exchange::Header::Size) + 4, kHeight);
    const size_t changes = offsetof(Exchange::Header, changes) + number % Exchange::kKnownChanges * sizeof(Bands);
    write(changes, uint32_t(changed));
    write(changes + 4, uint32_t(changed >> 32));
    write(offsetof(Exchange::Header, newest), number);
  }

  /** Answers the newest picture. */
  std::vector<uint8_t> look() {
    uint32_t newest = 0;
    CHECK(pread(file_, &newest, 4, offsetof(Exchange::Header, newest)) == 4);
    write(offsetof(Exchange::Header, seen), newest);
    std::vector<uint8_t> pixels(newest == 0 ? 0 : kSlotBytes);
    CHECK(pread(file_, pixels.data(), pixels.size(), kPixels + off_t{newest % Exchange::kSlots} * kSlotBytes) >= 0);
    return pixels;
  }

 private:
  void write(size_t offset, uint32_t value) { CHECK(pwrite(file_, &value, 4, off_t(offset)) == 4); }

  std::string path_;
  int file_;
};

void pagesComeAndGo() {
  for (int round = 0; round < 5; ++round) {
    PageFile painted, shown;
    ProgramCore core;
    PaintedPage page(painted.path(), 60, false, true);
    PageSurface surface(shown.path());
    Configuration configuration;
    configuration.layers = {{.provider = page.handle()}};
    configuration.overlay = page.handle();
    configuration.liveOverlay = true;
    configuration.width = kWidth;
    configuration.height = kHeight;
    configuration.token = configuration.transaction = 1;
    core.start(configuration);
    core.accept(1, 0);
    std::atomic<bool> running{true};
    std::thread script([&] {
      const std::vector<uint8_t> pixels(kSlotBytes, 9);
      for (uint32_t number = 1; running; ++number) {
        painted.paint(number, pixels);
        shown.look();
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      }
    });
    for (int i = 0; i < 40; ++i) {
      surface.show(core.committedHandle(), {.width = kWidth / 4 * (i % 5), .height = kHeight / 4 * (i % 5)});
      page.setFrameRate(30 + i);
      std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    for (int i = 0; surface.painted() == 0; ++i) {
      CHECK(i < 5000);
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    running = false;
    script.join();
  }
}

template <class Condition>
void await(const Condition& isTrue) {
  for (int i = 0; !isTrue(); ++i) {
    CHECK(i < 10'000);
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
}

/** A title that wanders over a still picture: whoever has followed it shows the same as who has just come. */
void wanderingTitlesLeaveNothingBehind() {
  FrameProvider still;
  FrameDraft draft = still.begin(kWidth, kHeight);
  for (uint32_t y = 0; y < kHeight; ++y) std::fill_n(reinterpret_cast<uint32_t*>(draft.row(y)), kWidth, 0xff000000 + y);
  still.publish(std::move(draft), {.opaque = true});

  PageFile painted;
  PaintedPage page(painted.path(), 240, false, false);
  Configuration configuration{.layers = {{.provider = still.handle()}}, .overlay = page.handle(), .width = kWidth,
                              .height = kHeight, .rate = 240, .token = 1, .transaction = 1, .liveOverlay = true};
  std::vector<uint8_t> pixels(kSlotBytes);
  painted.paint(1, pixels);
  ProgramCore core;
  core.start(configuration);
  core.accept(1, 0);

  const std::vector<SurfaceView> views = {
      {.width = kWidth, .height = kHeight, .placement = {}, .framesPerSecond = 240},
      {.width = 130, .height = 70, .placement = {}, .framesPerSecond = 240},
      {.width = 60, .height = 31, .placement = {.scale = 140, .offsetY = 20}, .framesPerSecond = 240},
      {.width = 200, .height = 150, .placement = {.cropTop = 10, .rotate = 30}, .framesPerSecond = 240},
  };
  std::vector<PageFile> followers(views.size());
  std::vector<std::unique_ptr<PageSurface>> surfaces;
  for (size_t i = 0; i < views.size(); ++i) {
    surfaces.push_back(std::make_unique<PageSurface>(followers[i].path()));
    surfaces[i]->show(core.committedHandle(), views[i]);
  }

  FrameReader program(core.committedHandle());
  /** Rows that don't show the still picture: those of one title, as long as it can be seen. */
  const auto isWhole = [](const FrameLease& picture) {
    uint32_t covered = 0;
    for (uint32_t y = 0; y < kHeight; ++y) covered += *reinterpret_cast<const uint32_t*>(picture.row(y)) != 0xff000000 + y;
    return covered == 20 || covered == 0;
  };
  uint32_t top = 0;
  for (uint32_t number = 2; number < 300; ++number) {
    const uint32_t next = number * 37 % (kHeight - 20);
    const auto fill = [&](uint32_t from, uint8_t value) {
      std::fill_n(pixels.begin() + from * kWidth * 4, 20 * kWidth * 4, value);
      return bandsBetween(from, from + 20, kHeight);
    };
    const Bands left = fill(std::exchange(top, next), 0);
    painted.paint(number, pixels, left | fill(next, uint8_t(number)));
    for (PageFile& follower : followers) follower.look();
    std::this_thread::sleep_for(std::chrono::milliseconds(number % 7));
    if (const FrameLease picture = program.newest()) CHECK(isWhole(picture));
  }
  std::this_thread::sleep_for(std::chrono::milliseconds(300));

  ProgramCore fresh;
  fresh.start(configuration);
  fresh.accept(1, 0);
  for (size_t i = 0; i < views.size(); ++i) {
    PageFile newcomer;
    PageSurface surface(newcomer.path());
    surface.show(fresh.committedHandle(), views[i]);
    await([&] {
      const std::vector<uint8_t> shown = newcomer.look();
      return !shown.empty() && shown == followers[i].look();
    });
  }
}

}  // namespace

int main() {
  wanderingTitlesLeaveNothingBehind();
  pagesComeAndGo();
  std::puts("pages: all promises kept");
}
