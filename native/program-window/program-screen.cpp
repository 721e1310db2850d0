#include "program-screen.h"

#include <poll.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <limits>
#include <stdexcept>
#include <string_view>

#include "pool/clock.h"

namespace lyr {
namespace {

/** Other programs may want to be on top as well: no contest, only patience. */
constexpr int64_t kRaiseInterval = 500'000;
/** Pictures that the server may be reading at one time. */
constexpr size_t kMostReadings = 3;
/**
 * Servers without a monitor to follow count periods of such a length on their clock instead, since the machine started. Nobody
 * sees that beat, so nobody needs to wait for it.
 */
constexpr std::array<uint64_t, 2> kPretendedPeriods = {16'666, 16'667};
/** So long a picture has to stand to be seen, and so long the server may take to show it. */
constexpr int64_t kMoment = 8'000, kLongestWay = 50'000;
/** A picture that is older had stood still before, and says nothing of the way to the screen. */
constexpr int64_t kLongestDelay = 200'000;
/** Hiccups count little. */
constexpr double kMostSurprise = 2'000, kDelayShare = 0.1;
/** The first picture is often later than all others: the machine is still starting. */
constexpr double kUsualDelay = 40'000;

struct Free {
  void operator()(void* reply) const { std::free(reply); }
};
template <typename Reply>
using Answer = std::unique_ptr<Reply, Free>;

/** A pointer that nobody sees. */
xcb_cursor_t makeEmptyCursor(xcb_connection_t* connection, xcb_window_t root) {
  const xcb_pixmap_t nothing = xcb_generate_id(connection);
  xcb_create_pixmap(connection, 1, nothing, root, 1, 1);
  const xcb_gcontext_t eraser = xcb_generate_id(connection);
  const uint32_t unset = 0;
  xcb_create_gc(connection, eraser, nothing, XCB_GC_FOREGROUND, &unset);
  const xcb_rectangle_t all{0, 0, 1, 1};
  xcb_poly_fill_rectangle(connection, nothing, eraser, 1, &all);
  const xcb_cursor_t cursor = xcb_generate_id(connection);
  xcb_create_cursor(connection, cursor, nothing, nothing, 0, 0, 0, 0, 0, 0, 0, 0);
  xcb_free_gc(connection, eraser);
  xcb_free_pixmap(connection, nothing);
  return cursor;
}

/**
 * Some compositors leave a window that fills a display to itself, and then paint no other display either: the operator's desk would
 * stand still while he is on air.
 */
void keepComposited(xcb_connection_t* connection, xcb_window_t window) {
  constexpr std::string_view kName = "_NET_WM_BYPASS_COMPOSITOR";
  const Answer<xcb_intern_atom_reply_t> hint(
      xcb_intern_atom_reply(connection, xcb_intern_atom(connection, 0, uint16_t(kName.size()), kName.data()), nullptr));
  const uint32_t never = 2;
  if (hint) xcb_change_property(connection, XCB_PROP_MODE_REPLACE, window, hint->atom, XCB_ATOM_CARDINAL, 32, 1, &never);
}

[[noreturn]] void fail(xcb_connection_t* connection, const char* why) {
  xcb_disconnect(connection);
  throw std::runtime_error(why);
}

}  // namespace

ProgramScreen::ProgramScreen(const std::string& display) {
  int number = 0;
  connection_ = xcb_connect(display.c_str(), &number);
  if (xcb_connection_has_error(connection_)) fail(connection_, "There is no screen to show the program on.");
  xcb_screen_iterator_t roots = xcb_setup_roots_iterator(xcb_get_setup(connection_));
  for (; number > 0 && roots.rem > 1; --number) xcb_screen_next(&roots);
  root_ = roots.data;
  const auto* shm = xcb_get_extension_data(connection_, &xcb_shm_id);
  const auto* present = xcb_get_extension_data(connection_, &xcb_present_id);
  const Answer<xcb_shm_query_version_reply_t> version(
      shm->present ? xcb_shm_query_version_reply(connection_, xcb_shm_query_version(connection_), nullptr) : nullptr);
  const bool takesFiles = version && (version->major_version > 1 || version->minor_version >= 2);
  if (!takesFiles || root_->root_depth < 24)
    fail(connection_, "The screen takes no pictures from shared memory.");
  completion_ = uint8_t(shm->first_event + XCB_SHM_COMPLETION);

  window_ = xcb_generate_id(connection_);
  const xcb_cursor_t pointer = makeEmptyCursor(connection_, root_->root);
  // A click is for nobody: it ends here, and never reaches what lies below.
  constexpr uint32_t kNews = XCB_EVENT_MASK_VISIBILITY_CHANGE | XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_BUTTON_PRESS |
                             XCB_EVENT_MASK_STRUCTURE_NOTIFY;
  const uint32_t values[] = {0, 1, kNews, pointer};
  xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window_, root_->root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT,
                    root_->root_visual, XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT | XCB_CW_EVENT_MASK | XCB_CW_CURSOR, values);
  xcb_free_cursor(connection_, pointer);
  keepComposited(connection_, window_);
  // Under a compositor no window hears that another one covers it, but everybody may hear of windows that open.
  const uint32_t openings = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;
  xcb_change_window_attributes(connection_, root_->root, XCB_CW_EVENT_MASK, &openings);
  context_ = xcb_generate_id(connection_);
  xcb_create_gc(connection_, context_, window_, 0, nullptr);
  if (present->present) {
    const Answer<xcb_present_query_version_reply_t> known(
        xcb_present_query_version_reply(connection_, xcb_present_query_version(connection_, 1, 0), nullptr));
    const uint32_t listener = xcb_generate_id(connection_);
    beats_ = xcb_register_for_special_xge(connection_, &xcb_present_id, listener, nullptr);
    xcb_present_select_input(connection_, listener, window_,
                             XCB_PRESENT_EVENT_MASK_COMPLETE_NOTIFY | XCB_PRESENT_EVENT_MASK_IDLE_NOTIFY);
  }
  xcb_flush(connection_);
}

ProgramScreen::~ProgramScreen() {
  xcb_destroy_window(connection_, window_);
  for (Plate& plate : plates_) closePlate(plate);
  if (beats_) xcb_unregister_for_special_event(connection_, beats_);
  xcb_flush(connection_);
  xcb_disconnect(connection_);
}

/**
 * What stands where something lay over the window until it is painted anew: black while there is no program. Else it is what was
 * there, which nobody notices for a moment, while black would flash.
 */
void ProgramScreen::keepGround(bool black) {
  if (isBlack_ == black) return;
  isBlack_ = black;
  const uint32_t nothing = XCB_BACK_PIXMAP_NONE;
  xcb_change_window_attributes(connection_, window_, black ? XCB_CW_BACK_PIXEL : XCB_CW_BACK_PIXMAP, &nothing);
}

void ProgramScreen::place(const ScreenPlace& place) {
  forgetPictures();
  // Where another program stands it is seen until the first picture of this one.
  keepGround(/*black=*/false);
  place_ = place;
  const uint32_t values[] = {uint32_t(place.x), uint32_t(place.y), std::max(1u, place.width), std::max(1u, place.height),
                             XCB_STACK_MODE_ABOVE};
  xcb_configure_window(connection_, window_,
                       XCB_CONFIG_WINDOW_X | XCB_CONFIG_WINDOW_Y | XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT |
                           XCB_CONFIG_WINDOW_STACK_MODE,
                       values);
  if (place.width == 0) {
    xcb_unmap_window(connection_, window_);
  } else {
    xcb_map_window(connection_, window_);
    // The answer tells whose beat it is.
    if (beats_) xcb_present_notify_msc(connection_, window_, 0, 0, 0, 0);
  }
  xcb_flush(connection_);
}

/** What was made for the window's old size. */
void ProgramScreen::forgetPictures() {
  // When this is answered the server has read all that it was given.
  const Answer<xcb_get_input_focus_reply_t> answer(
      xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr));
  follow();
  for (Plate& plate : plates_) closePlate(plate);
  for (Waiting& waiting : waiting_) {
    if (waiting.pixmap) xcb_free_pixmap(connection_, waiting.pixmap);
    waiting = {};
  }
}

void ProgramScreen::clear() {
  keepGround(/*black=*/true);
  xcb_clear_area(connection_, 0, window_, 0, 0, 0, 0);
  xcb_flush(connection_);
}

bool ProgramScreen::openPlate(Plate& plate) {
  const size_t size = size_t{place_.width} * place_.height * 4;
  const int file = memfd_create("program-window", MFD_CLOEXEC);
  if (file < 0) return false;
  void* const memory = ftruncate(file, off_t(size)) == 0 ? mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                                                          : MAP_FAILED;
  if (memory == MAP_FAILED) {
    close(file);
    return false;
  }
  plate = {xcb_generate_id(connection_), static_cast<uint32_t*>(memory), false};
  // The connection closes the file.
  xcb_shm_attach_fd(connection_, plate.segment, file, /*read_only=*/1);
  return true;
}

void ProgramScreen::closePlate(Plate& plate) {
  if (!plate.pixels) return;
  xcb_shm_detach(connection_, plate.segment);
  munmap(plate.pixels, size_t{place_.width} * place_.height * 4);
  plate = {};
}

/** Lets the server read a provider's memory, one at a time. */
bool ProgramScreen::attach(const Segment& segment) {
  if (attachedName_ == segment.name()) return attached_ != 0;
  if (attached_) xcb_shm_detach(connection_, attached_);
  attached_ = 0;
  attachedName_ = segment.name();
  const int file = segment.openForReading();
  if (file < 0) return false;
  const xcb_shm_seg_t id = xcb_generate_id(connection_);
  const Answer<xcb_generic_error_t> error(
      xcb_request_check(connection_, xcb_shm_attach_fd_checked(connection_, id, file, /*read_only=*/1)));
  if (!error) attached_ = id;
  return !error;
}

/** The program's own pixels where they can be shown as they are, else a plate on which they are laid out. */
bool ProgramScreen::findSource(const FrameLease& picture, const Placement& placement, Source& source) {
  const Painting painting(imageOf(picture), picture.identity(), copies_, placement, true, place_.width, place_.height);
  if (const uint32_t* first = painting.ready(0); first && painting.ready(place_.height - 1)) {
    const size_t offset = picture.segment()->offsetOf(first);
    if (offset <= std::numeric_limits<uint32_t>::max() && attach(*picture.segment())) {
      source = {attached_, uint32_t(offset), picture.stride() / 4, nullptr};
      return true;
    }
  }
  const auto free = std::ranges::find_if(plates_, [](const Plate& plate) { return !plate.busy; });
  if (free == plates_.end() || (!free->pixels && !openPlate(*free))) return false;
  for (uint32_t y = 0; y < place_.height; ++y) {
    uint32_t* const line = free->pixels + size_t{place_.width} * y;
    if (const uint32_t* ready = painting.ready(y)) std::memcpy(line, ready, size_t{place_.width} * 4);
    else painting.paint(y, line);
  }
  source = {free->segment, 0, place_.width, &*free};
  return true;
}

bool ProgramScreen::show(const FrameLease& picture, const Placement& placement) {
  const auto waiting = std::ranges::find_if(waiting_, [](const Waiting& one) { return !one.busy; });
  Source source;
  if (readings_.size() >= kMostReadings || (hasBeat_ && waiting == waiting_.end())) return false;
  if (!findSource(picture, placement, source)) return false;
  xcb_drawable_t target = window_;
  if (hasBeat_) {
    if (!waiting->pixmap) {
      waiting->pixmap = xcb_generate_id(connection_);
      xcb_create_pixmap(connection_, root_->root_depth, waiting->pixmap, window_, uint16_t(place_.width), uint16_t(place_.height));
    }
    target = waiting->pixmap;
  }
  const auto width = uint16_t(place_.width), height = uint16_t(place_.height);
  const size_t rows = source.rowPixels;
  xcb_shm_put_image(connection_, target, context_, uint16_t(rows), height, 0, 0, width, height, 0, 0, root_->root_depth,
                    XCB_IMAGE_FORMAT_Z_PIXMAP, /*send_event=*/1, source.segment, source.offset);
  if (source.plate) source.plate->busy = true;
  readings_.push_back({picture.share(), source.plate});
  if (hasBeat_) {
    waiting->busy = true;
    const uint64_t beat = beat_.beatFor(picture.timestamp(), nowMicroseconds());
    stamps_[++lastNumber_ % stamps_.size()] = picture.timestamp();
    xcb_present_pixmap(connection_, window_, waiting->pixmap, lastNumber_, 0, 0, 0, 0, 0, 0, 0, XCB_PRESENT_OPTION_NONE, beat, 0,
                       0, 0, nullptr);
  }
  keepGround(/*black=*/false);
  xcb_flush(connection_);
  return true;
}

bool ProgramScreen::follow() {
  while (const Answer<xcb_generic_event_t> event{xcb_poll_for_event(connection_)}) hear(*event);
  while (beats_) {
    const Answer<xcb_generic_event_t> event{xcb_poll_for_special_event(connection_, beats_)};
    if (!event) break;
    hearBeat(*reinterpret_cast<const xcb_present_generic_event_t*>(event.get()));
  }
  if (covered_ && nowMicroseconds() > raisedAt_ + kRaiseInterval) {
    covered_ = false;
    raisedAt_ = nowMicroseconds();
    const uint32_t above = XCB_STACK_MODE_ABOVE;
    xcb_configure_window(connection_, window_, XCB_CONFIG_WINDOW_STACK_MODE, &above);
    xcb_flush(connection_);
  }
  return !destroyed_ && xcb_connection_has_error(connection_) == 0;
}

bool ProgramScreen::giveMoment() {
  if (hasBeat_) return false;
  for (const int64_t start = nowMicroseconds();;) {
    const int64_t now = nowMicroseconds(), over = readings_.empty() ? shownAt_ + kMoment : start + kLongestWay;
    if (now >= over) return true;
    pollfd server{xcb_get_file_descriptor(connection_), POLLIN, 0};
    const timespec left{0, (over - now) * 1000};
    ppoll(&server, 1, &left, nullptr);
    if (!follow()) return true;
  }
}

void ProgramScreen::hear(const xcb_generic_event_t& event) {
  const uint8_t type = event.response_type & 0x7f;
  if (type == completion_ && !readings_.empty()) {
    // They come in the order in which the pictures were given.
    if (Plate* const plate = readings_.front().plate) plate->busy = false;
    const int64_t stamp = readings_.front().picture.timestamp();
    readings_.pop_front();
    if (!hasBeat_) stood(stamp, nowMicroseconds());
  } else if (type == XCB_VISIBILITY_NOTIFY) {
    const auto& change = reinterpret_cast<const xcb_visibility_notify_event_t&>(event);
    if (change.state != XCB_VISIBILITY_UNOBSCURED) covered_ = true;
  } else if (type == XCB_MAP_NOTIFY) {
    // One that opens doesn't contend for the top. Without a program it may be the next one's window.
    if (reinterpret_cast<const xcb_map_notify_event_t&>(event).window == window_ || isBlack_) return;
    covered_ = true;
    raisedAt_ = 0;
  } else if (type == XCB_EXPOSE) {
    uncovered_ = true;
  } else if (type == XCB_DESTROY_NOTIFY) {
    if (reinterpret_cast<const xcb_destroy_notify_event_t&>(event).window == window_) destroyed_ = true;
  }
}

void ProgramScreen::hearBeat(const xcb_present_generic_event_t& event) {
  if (event.evtype == XCB_PRESENT_IDLE_NOTIFY) {
    const auto& idle = reinterpret_cast<const xcb_present_idle_notify_event_t&>(event);
    for (Waiting& waiting : waiting_)
      if (waiting.pixmap == idle.pixmap) waiting.busy = false;
  }
  if (event.evtype != XCB_PRESENT_COMPLETE_NOTIFY) return;
  const auto& done = reinterpret_cast<const xcb_present_complete_notify_event_t&>(event);
  if (done.kind == XCB_PRESENT_COMPLETE_KIND_NOTIFY_MSC) {
    hasBeat_ = std::ranges::none_of(kPretendedPeriods,
                                    [&](uint64_t period) { return done.msc == (done.ust + period / 2) / period; });
  } else if (done.mode != XCB_PRESENT_COMPLETE_MODE_SKIP) {
    beat_.stood(done.msc, int64_t(done.ust));
    stood(stamps_[done.serial % stamps_.size()], int64_t(done.ust));
  }
}

void ProgramScreen::stood(int64_t stamp, int64_t time) {
  ++shown_;
  shownAt_ = time;
  const int64_t delay = time - stamp;
  if (delay <= 0 || delay > kLongestDelay) return;
  if (delay_ == 0) delay_ = std::min(double(delay), kUsualDelay);
  delay_ += std::clamp(double(delay) - delay_, -kMostSurprise, kMostSurprise) * kDelayShare;
}

}  // namespace lyr
