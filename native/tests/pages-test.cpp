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

  void paint(uint32_t number, const std::vector<uint8_t>& pixels) {
    write(offsetof(Exchange::Header, writing), number);
    const uint32_t slot = number % Exchange::kSlots;
    CHECK(pwrite(file_, pixels.data(), pixels.size(), kPixels + off_t{slot} * kSlotBytes) == ssize_t(pixels.size()));
    write(offsetof(Exchange::Header, sizes) + slot * sizeof(Exchange::Header::Size), kWidth);
    write(offsetof(Exchange::Header, sizes) + slot * sizeof(Exchange::Header::Size) + 4, kHeight);
    write(offsetof(Exchange::Header, newest), number);
  }

  void look() {
    uint32_t newest = 0;
    CHECK(pread(file_, &newest, 4, offsetof(Exchange::Header, newest)) == 4);
    write(offsetof(Exchange::Header, seen), newest);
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

}  // namespace

int main() {
  pagesComeAndGo();
  std::puts("pages: all promises kept");
}
