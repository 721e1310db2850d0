#include "screen-window.h"

#include <poll.h>
#include <pthread.h>
#include <sys/mman.h>
#include <unistd.h>
#include <xcb/shape.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <mutex>
#include <stdexcept>
#include <thread>

#include "picture/painting.h"
#include "pool/clock.h"
#include "pool/frame-pool.h"

namespace lyr {
namespace {

/** How long a thread sleeps at most, so that it notices changes and a lost screen. */
constexpr int64_t kLongestRest = 50'000;
/** Other programs may want to be on top as well: no contest, only patience. */
constexpr int64_t kRaiseInterval = 500'000;

struct Free {
  void operator()(void* reply) const { std::free(reply); }
};
template <typename Reply>
using Answer = std::unique_ptr<Reply, Free>;

/** Memory that the X server reads as well. */
class SharedImage {
 public:
  SharedImage() = default;
  SharedImage(const SharedImage&) = delete;
  SharedImage& operator=(const SharedImage&) = delete;

  bool open(xcb_connection_t* screen, uint32_t width, uint32_t height) {
    close(screen);
    const size_t size = size_t{width} * height * 4;
    const int file = memfd_create("program-window", MFD_CLOEXEC);
    if (file < 0) return false;
    void* const memory = ftruncate(file, off_t(size)) == 0 ? mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                                                            : MAP_FAILED;
    if (memory == MAP_FAILED) {
      ::close(file);
      return false;
    }
    segment_ = xcb_generate_id(screen);
    // The server takes the file over.
    const Answer<xcb_generic_error_t> error(
        xcb_request_check(screen, xcb_shm_attach_fd_checked(screen, segment_, file, /*read_only=*/1)));
    pixels_ = static_cast<uint32_t*>(memory);
    size_ = size;
    if (!error) return true;
    close(screen);
    return false;
  }

  void close(xcb_connection_t* screen) {
    if (segment_ != 0) xcb_shm_detach(screen, segment_);
    if (pixels_) munmap(pixels_, size_);
    segment_ = 0;
    pixels_ = nullptr;
  }

  uint32_t* row(uint32_t width, uint32_t y) const { return pixels_ + size_t{width} * y; }
  xcb_shm_seg_t segment() const { return segment_; }

  /** The server still reads it. */
  bool busy = false;

 private:
  xcb_shm_seg_t segment_ = 0;
  uint32_t* pixels_ = nullptr;
  size_t size_ = 0;
};

}  // namespace

struct ScreenWindow::Work {
  explicit Work(const std::string& name) {
    int number = 0;
    screen = xcb_connect(name.c_str(), &number);
    if (xcb_connection_has_error(screen)) fail("There is no screen to show the program on.");
    xcb_screen_iterator_t roots = xcb_setup_roots_iterator(xcb_get_setup(screen));
    for (; number > 0 && roots.rem > 1; --number) xcb_screen_next(&roots);
    root = roots.data;
    const auto* shm = xcb_get_extension_data(screen, &xcb_shm_id);
    const auto* shape = xcb_get_extension_data(screen, &xcb_shape_id);
    const Answer<xcb_shm_query_version_reply_t> version(
        shm->present ? xcb_shm_query_version_reply(screen, xcb_shm_query_version(screen), nullptr) : nullptr);
    const bool takesFiles = version && (version->major_version > 1 || version->minor_version >= 2);
    if (!takesFiles || !shape->present || root->root_depth < 24) fail("The screen takes no pictures from shared memory.");
    completion = uint8_t(shm->first_event + XCB_SHM_COMPLETION);

    window = xcb_generate_id(screen);
    const uint32_t values[] = {0, 1, XCB_EVENT_MASK_VISIBILITY_CHANGE | XCB_EVENT_MASK_EXPOSURE};
    xcb_create_window(screen, XCB_COPY_FROM_PARENT, window, root->root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                      root->root_visual, XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK, values);
    // Every click belongs to whatever lies below.
    xcb_shape_rectangles(screen, XCB_SHAPE_SO_SET, XCB_SHAPE_SK_INPUT, XCB_CLIP_ORDERING_UNSORTED, window, 0, 0, 0, nullptr);
    context = xcb_generate_id(screen);
    xcb_create_gc(screen, context, window, 0, nullptr);
    xcb_flush(screen);
  }

  ~Work() {
    for (SharedImage& image : images) image.close(screen);
    xcb_disconnect(screen);
  }

  [[noreturn]] void fail(const char* why) {
    xcb_disconnect(screen);
    throw std::runtime_error(why);
  }

  void run() {
    FrameReader reader;
    std::string provider;
    Placement placement;
    ScreenPlace place;
    uint64_t shownIdentity = 0, generation = 0;
    unsigned rate = 60;
    int64_t next = 0;
    bool black = true;
    while (!closed) {
      bool isNew = false;
      {
        std::lock_guard guard(lock);
        if (std::exchange(changed, false)) {
          isNew = true;
          if (provider != wantedProvider) {
            provider = wantedProvider;
            reader = provider.empty() ? FrameReader() : FrameReader(provider);
            generation = 0;
          }
          placement = wantedPlacement;
          rate = wantedRate;
          if (std::memcmp(&place, &wantedPlace, sizeof place) != 0) {
            place = wantedPlace;
            move(place);
          }
        }
      }
      if (isNew) shownIdentity = 0;
      if (!follow()) {
        lost = true;
        return;
      }
      if (provider.empty() || place.width == 0) {
        if (isNew && !std::exchange(black, true)) clear();
        pause(kLongestRest / 2);
        continue;
      }
      if (const int64_t early = next - nowMicroseconds(); early > 0) {
        pause(std::min(early, kLongestRest));
        continue;
      }
      if (shownIdentity != 0 && !reader.wait(generation, kLongestRest)) continue;
      const FrameLease picture = reader.newest(shownIdentity != 0 ? generation : 0);
      if (!picture) {
        pause(2'000);
        continue;
      }
      generation = picture.generation();
      if (picture.identity() == shownIdentity) continue;
      SharedImage* const image = freeImage();
      if (!image) {
        pause(1'000);
        continue;
      }
      // Half a period of tolerance, so that a source of the same rate loses none.
      next = nowMicroseconds() + 500'000 / rate;
      paint(picture, placement, *image, place);
      shownIdentity = picture.identity();
      black = false;
    }
    xcb_destroy_window(screen, window);
    xcb_flush(screen);
  }

  static void pause(int64_t microseconds) { std::this_thread::sleep_for(std::chrono::microseconds(microseconds)); }

  void move(const ScreenPlace& place) {
    const uint32_t values[] = {uint32_t(place.x), uint32_t(place.y), std::max(1u, place.width), std::max(1u, place.height),
                               XCB_STACK_MODE_ABOVE};
    xcb_configure_window(screen, window,
                         XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT |
                             XCB_CONFIG_WINDOW_STACK_MODE,
                         values);
    for (SharedImage& image : images) {
      image.busy = false;
      if (place.width != 0 && !image.open(screen, place.width, place.height)) lost = true;
    }
    if (place.width != 0) xcb_map_window(screen, window);
    else xcb_unmap_window(screen, window);
    xcb_flush(screen);
  }

  void clear() {
    xcb_clear_area(screen, 0, window, 0, 0, 0, 0);
    xcb_flush(screen);
  }

  /** Hears what the screen has to say. False when it is gone. */
  bool follow() {
    while (const Answer<xcb_generic_event_t> event{xcb_poll_for_event(screen)}) {
      const uint8_t type = event->response_type & 0x7f;
      if (type == completion) {
        const auto* done = reinterpret_cast<const xcb_shm_completion_event_t*>(event.get());
        for (SharedImage& image : images)
          if (image.segment() == done->shmseg) image.busy = false;
        ++shown;
        shownAt = nowMicroseconds();
      } else if (type == XCB_VISIBILITY_NOTIFY) {
        const auto* change = reinterpret_cast<const xcb_visibility_notify_event_t*>(event.get());
        if (change->state != XCB_VISIBILITY_UNOBSCURED) isCovered = true;
      } else if (type == XCB_EXPOSE) {
        std::lock_guard guard(lock);
        changed = true;
      }
    }
    if (isCovered && nowMicroseconds() > raised + kRaiseInterval) {
      isCovered = false;
      raised = nowMicroseconds();
      const uint32_t above = XCB_STACK_MODE_ABOVE;
      xcb_configure_window(screen, window, XCB_CONFIG_WINDOW_STACK_MODE, &above);
      xcb_flush(screen);
    }
    return xcb_connection_has_error(screen) == 0;
  }

  SharedImage* freeImage() {
    for (SharedImage& image : images)
      if (!image.busy && image.segment() != 0) return &image;
    return nullptr;
  }

  void paint(const FrameLease& picture, const Placement& placement, SharedImage& image, const ScreenPlace& place) {
    const Image source{picture.pixels(), picture.stride(), picture.width(), picture.height(), picture.opaque()};
    const Painting painting(source, picture.identity(), copies, placement, true, place.width, place.height);
    for (uint32_t y = 0; y < place.height; ++y) {
      uint32_t* const line = image.row(place.width, y);
      if (const uint32_t* ready = painting.ready(y)) std::memcpy(line, ready, size_t{place.width} * 4);
      else painting.paint(y, line);
    }
    image.busy = true;
    xcb_shm_put_image(screen, window, context, uint16_t(place.width), uint16_t(place.height), 0, 0, uint16_t(place.width),
                      uint16_t(place.height), 0, 0, root->root_depth, XCB_IMAGE_FORMAT_Z_PIXMAP, /*send_event=*/1,
                      image.segment(), 0);
    xcb_flush(screen);
  }

  xcb_connection_t* screen = nullptr;
  xcb_screen_t* root = nullptr;
  xcb_window_t window = 0;
  xcb_gcontext_t context = 0;
  uint8_t completion = 0;
  std::array<SharedImage, 3> images;
  HalvedCopies copies;
  bool isCovered = false;
  int64_t raised = 0;

  std::atomic<bool> closed{false}, lost{false};
  std::atomic<uint64_t> shown{0};
  std::atomic<int64_t> shownAt{0};
  std::mutex lock;
  bool changed = false;
  std::string wantedProvider;
  Placement wantedPlacement;
  ScreenPlace wantedPlace;
  unsigned wantedRate = 60;
};

ScreenWindow::ScreenWindow(const std::string& display) : work_(std::make_shared<Work>(display)) {
  std::thread thread([work = work_] { work->run(); });
  pthread_setname_np(thread.native_handle(), "program window");
  thread.detach();
}

ScreenWindow::~ScreenWindow() { work_->closed = true; }

void ScreenWindow::place(const ScreenPlace& place) {
  std::lock_guard guard(work_->lock);
  work_->wantedPlace = place;
  work_->changed = true;
}

void ScreenWindow::show(const std::string& provider, const Placement& placement, unsigned framesPerSecond) {
  // Checked here, where somebody hears of it.
  if (!provider.empty()) FrameReader{provider};
  std::lock_guard guard(work_->lock);
  work_->wantedProvider = provider;
  work_->wantedPlacement = placement;
  work_->wantedRate = framesPerSecond;
  work_->changed = true;
}

ScreenWindow::Figures ScreenWindow::figures() const { return {work_->shown, work_->shownAt, work_->lost}; }

}  // namespace lyr
