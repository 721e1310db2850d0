#include "grabber.h"

#include <poll.h>
#include <pthread.h>
#include <xcb/xfixes.h>

#include <algorithm>
#include <atomic>
#include <mutex>
#include <thread>

#include "pool/clock.h"
#include "pool/frame-pool.h"

namespace lyr {
namespace {

/** How long a thread sleeps at most, so that it notices that it is to end. */
constexpr int64_t kLongestRest = 100'000;
/** How long a window that has appeared may be bare: its program draws in it only then. */
constexpr int64_t kFirstDrawing = 250'000;

/** Hears what is drawn in one window or on the screen. */
class DrawingWatch {
 public:
  DrawingWatch(ScreenPictures& screen, xcb_window_t window) : x_(screen.connection()), window_(window ? window : screen.root()) {
    owned(xcb_damage_query_version_reply(x_, xcb_damage_query_version(x_, 1, 1), nullptr));
    owned(xcb_xfixes_query_version_reply(x_, xcb_xfixes_query_version(x_, 5, 0), nullptr));
    const auto* extension = xcb_get_extension_data(x_, &xcb_damage_id);
    if (!extension || !extension->present) throw std::runtime_error("SCREEN_CAPTURE_UNSUPPORTED");
    drawn_ = extension->first_event;
    if (window) {
      const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
      const auto change = xcb_change_window_attributes_checked(x_, window, XCB_CW_EVENT_MASK, &events);
      gone = owned(xcb_request_check(x_, change)) != nullptr;
      screen.keep(window);
    }
    damage_ = xcb_generate_id(x_);
    xcb_damage_create(x_, damage_, window_, XCB_DAMAGE_REPORT_LEVEL_NON_EMPTY);
    if (window) return;
    region_ = xcb_generate_id(x_);
    xcb_xfixes_create_region(x_, region_, 0, nullptr);
  }

  /** Sleeps until there are news, at most that long. */
  void wait(int64_t microseconds) {
    xcb_flush(x_);
    // The last answer may have brought events along, which wake nobody any more.
    listen();
    if (news || gone) return;
    pollfd wish{xcb_get_file_descriptor(x_), POLLIN, 0};
    if (poll(&wish, 1, int((microseconds + 999) / 1000)) > 0) listen();
    if (xcb_connection_has_error(x_)) gone = true;
  }

  /** Begins to gather anew. False when all that was drawn lies outside the place. */
  bool take(const CapturedPlace& place) {
    news = false;
    xcb_damage_subtract(x_, damage_, XCB_NONE, region_);
    if (!region_) return true;
    const auto drawn = owned(xcb_xfixes_fetch_region_reply(x_, xcb_xfixes_fetch_region(x_, region_), nullptr));
    if (!drawn) return true;
    const xcb_rectangle_t* areas = xcb_xfixes_fetch_region_rectangles(drawn.get());
    return std::any_of(areas, areas + xcb_xfixes_fetch_region_rectangles_length(drawn.get()), [&](const xcb_rectangle_t& area) {
      return area.x < place.x + int32_t(place.width) && area.x + area.width > place.x &&
             area.y < place.y + int32_t(place.height) && area.y + area.height > place.y;
    });
  }

  /** Until when a picture that was read just now may show a bare window: what happened before it was told with it. */
  int64_t bareUntil() {
    listen();
    return bareUntil_;
  }

  bool news = true;
  bool gone = false;

 private:
  void listen() {
    while (const auto event = owned(xcb_poll_for_event(x_))) {
      const int type = event->response_type & 0x7f;
      if (type == XCB_MAP_NOTIFY) bareUntil_ = nowMicroseconds() + kFirstDrawing;
      news = news || type == drawn_ || type == XCB_CONFIGURE_NOTIFY || type == XCB_MAP_NOTIFY;
      gone = gone || type == XCB_DESTROY_NOTIFY;
    }
  }

  xcb_connection_t* const x_;
  const xcb_window_t window_;
  int drawn_ = 0;
  xcb_damage_damage_t damage_ = 0;
  xcb_xfixes_region_t region_ = XCB_NONE;
  int64_t bareUntil_ = 0;
};

/** The mouse pointer, which no picture of the screen holds. */
class Pointer {
 public:
  explicit Pointer(xcb_connection_t* x) : x_(x) {}

  /** Whether it looks different now or stands elsewhere. */
  bool look() {
    auto image = owned(xcb_xfixes_get_cursor_image_reply(x_, xcb_xfixes_get_cursor_image(x_), nullptr));
    const bool same = image && image_ && image->x == image_->x && image->y == image_->y &&
                      image->cursor_serial == image_->cursor_serial;
    image_ = std::move(image);
    return !same;
  }

  void draw(FrameDraft& picture, const CapturedPlace& place) const {
    if (!image_) return;
    // Premultiplied, as all pictures here.
    const uint32_t* from = xcb_xfixes_get_cursor_image_cursor_image(image_.get());
    const int32_t left = image_->x - image_->xhot - place.x, top = image_->y - image_->yhot - place.y;
    for (int32_t v = std::max(0, -top); v < image_->height && top + v < int32_t(picture.height()); ++v)
      for (int32_t u = std::max(0, -left); u < image_->width && left + u < int32_t(picture.width()); ++u) {
        uint8_t* to = picture.row(uint32_t(top + v)) + size_t(left + u) * 4;
        const uint32_t over = from[v * image_->width + u], rest = 255 - (over >> 24);
        for (int part = 0; part < 4; ++part) to[part] = uint8_t(std::min(255u, (over >> 8 * part & 255) + to[part] * rest / 255));
      }
  }

 private:
  xcb_connection_t* const x_;
  std::unique_ptr<xcb_xfixes_get_cursor_image_reply_t, FreeReply<xcb_xfixes_get_cursor_image_reply_t>> image_;
};

}  // namespace

struct Grabber::Work {
  Work(const std::string& display, const CapturedPlace& place, unsigned rate) : display(display), place(place), rate(rate) {}

  void run() {
    try {
      ScreenPictures screen(display);
      DrawingWatch drawing(screen, place.window);
      grab(screen, drawing);
    } catch (const std::exception& error) {
      fail(error.what());
    }
  }

  void grab(ScreenPictures& screen, DrawingWatch& drawing) {
    Pointer pointer(screen.connection());
    int64_t due = 0;
    while (!closed) {
      const int64_t period = 1'000'000 / rate;
      if (const int64_t early = due - nowMicroseconds(); early > 0)
        std::this_thread::sleep_for(std::chrono::microseconds(std::min(early, kLongestRest)));
      if (nowMicroseconds() < due) continue;
      const CapturedPlace now = wish();
      drawing.wait(now.window ? kLongestRest : period);
      if (drawing.gone) return fail(now.window ? "CAPTURE_WINDOW_CLOSED" : "SCREEN_CAPTURE_NO_SCREEN");
      bool changed = moved.exchange(false);
      // A moving pointer draws nothing.
      if (!now.window && pointer.look()) changed = true;
      if (drawing.news && drawing.take(now)) changed = true;
      if (!changed) continue;
      const int64_t began = nowMicroseconds();
      // A little faster than asked: so it falls into step with whatever it follows.
      due = std::max(due + period * 97 / 100, began + period / 2);
      const ScreenImage image = screen.read(now);
      if (const int64_t drawn = drawing.bareUntil(); began < drawn) {
        drawing.news = true;
        due = drawn;
        continue;
      }
      if (publish(image, now, pointer)) continue;
      // A minimised window has no picture now; the last one stands.
      drawing.news = true;
      due = began + kLongestRest;
    }
  }

  bool publish(const ScreenImage& image, const CapturedPlace& now, const Pointer& pointer) {
    if (!image) return false;
    FrameDraft draft = provider.begin(image.width, image.height);
    if (!draft) return false;
    const uint32_t solid = image.opaque ? 0xff000000 : 0;
    for (uint32_t y = 0; y < image.height; ++y) {
      const uint32_t* from = image.pixels + size_t{y} * image.width;
      auto* to = reinterpret_cast<uint32_t*>(draft.row(y));
      for (uint32_t x = 0; x < image.width; ++x) to[x] = from[x] | solid;
    }
    if (!now.window) pointer.draw(draft, now);
    provider.publish(std::move(draft), {.opaque = image.opaque});
    ++frames;
    return true;
  }

  CapturedPlace wish() {
    std::lock_guard guard(lock);
    return place;
  }

  void fail(const std::string& reason) {
    std::lock_guard guard(lock);
    failure = reason;
  }

  const std::string display;
  std::mutex lock;
  CapturedPlace place;
  std::string failure;
  std::atomic<unsigned> rate;
  std::atomic<bool> closed{false}, moved{false};
  std::atomic<uint64_t> frames{0};
  // The picture being read, the newest, and what programs, pages and views may hold of those before.
  FrameProvider provider{16};
};

Grabber::Grabber(const std::string& display, const CapturedPlace& place, unsigned framesPerSecond)
    : work_(std::make_shared<Work>(display, place, framesPerSecond)) {
  std::thread thread([work = work_] { work->run(); });
  pthread_setname_np(thread.native_handle(), "screen capture");
  thread.detach();
}

Grabber::~Grabber() { work_->closed = true; }

std::string Grabber::handle() const { return work_->provider.handle(); }

void Grabber::setFrameRate(unsigned framesPerSecond) { work_->rate = framesPerSecond; }

void Grabber::move(const CapturedPlace& place) {
  std::lock_guard guard(work_->lock);
  if (work_->place == place) return;
  work_->place = place;
  work_->moved = true;
}

Grabber::Status Grabber::status() const {
  std::lock_guard guard(work_->lock);
  return {work_->frames, work_->failure};
}

}  // namespace lyr
