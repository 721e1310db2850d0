#include "screen-pictures.h"

#include <sys/mman.h>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/shm.h>

#include <algorithm>
#include <cmath>
#include <stdexcept>

#include "pool/segment.h"

namespace lyr {
namespace {

constexpr uint32_t kAllPlanes = ~0u;

/** What lies between the black borders of a picture of another shape. */
void cutToAspect(double aspect, int32_t& x, int32_t& y, uint32_t& width, uint32_t& height) {
  if (!(aspect > 0) || width == 0 || height == 0) return;
  const auto wanted = uint32_t(std::lround(std::min<double>(width, height * aspect)));
  const auto wantedHeight = uint32_t(std::lround(std::min<double>(height, width / aspect)));
  x += int32_t(width - wanted) / 2;
  y += int32_t(height - wantedHeight) / 2;
  width = std::max(1u, wanted);
  height = std::max(1u, wantedHeight);
}

void cutToMiddle(uint32_t wanted, int32_t& from, uint32_t& length) {
  if (wanted == 0 || wanted >= length) return;
  from += int32_t(length - wanted) / 2;
  length = wanted;
}

}  // namespace

ScreenPictures::ScreenPictures(const std::string& display) : x_(xcb_connect(display.c_str(), nullptr)) {
  const auto refuse = [this](const char* reason) {
    xcb_disconnect(x_);
    throw std::runtime_error(reason);
  };
  if (xcb_connection_has_error(x_)) refuse("SCREEN_CAPTURE_NO_SCREEN");
  root_ = xcb_setup_roots_iterator(xcb_get_setup(x_)).data->root;
  // An extension wants to be asked for its version before anything else.
  const auto composite = owned(xcb_composite_query_version_reply(x_, xcb_composite_query_version(x_, 0, 4), nullptr));
  const auto shared = owned(xcb_shm_query_version_reply(x_, xcb_shm_query_version(x_), nullptr));
  if (!composite || !shared || shared->major_version * 100 + shared->minor_version < 102) refuse("SCREEN_CAPTURE_UNSUPPORTED");
}

ScreenPictures::~ScreenPictures() {
  dropMemory();
  xcb_disconnect(x_);
}

void ScreenPictures::dropMemory() {
  if (!memory_) return;
  munmap(memory_, size_);
  xcb_shm_detach(x_, segment_);
  memory_ = nullptr;
  size_ = 0;
}

bool ScreenPictures::reserve(size_t bytes) {
  if (bytes <= size_) return true;
  dropMemory();
  const int file = memfd_create("screen picture", MFD_CLOEXEC);
  if (file < 0) return false;
  void* memory = ftruncate(file, off_t(bytes)) == 0 ? mmap(nullptr, bytes, PROT_READ, MAP_SHARED, file, 0) : MAP_FAILED;
  if (memory == MAP_FAILED) {
    close(file);
    return false;
  }
  memory_ = static_cast<uint8_t*>(memory);
  size_ = bytes;
  segment_ = xcb_generate_id(x_);
  // Closes the file.
  xcb_shm_attach_fd(x_, segment_, file, 0);
  return true;
}

void ScreenPictures::keep(xcb_window_t window) { xcb_composite_redirect_window(x_, window, XCB_COMPOSITE_REDIRECT_AUTOMATIC); }

void ScreenPictures::forget(xcb_window_t window) {
  xcb_composite_unredirect_window(x_, window, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
}

ScreenImage ScreenPictures::read(const CapturedPlace& place) {
  auto [window, x, y, width, height, cropTop, aspect] = place;
  xcb_drawable_t drawable = root_;
  if (window) {
    // Anew for each picture: after a resize, or once the window was minimised, the one from before stands still for good.
    drawable = xcb_generate_id(x_);
    xcb_composite_name_window_pixmap(x_, window, drawable);
    const auto size = owned(xcb_get_geometry_reply(x_, xcb_get_geometry(x_, drawable), nullptr));
    if (!size) return {};
    x = 0;
    y = int32_t(std::min<uint32_t>(cropTop, size->height - 1u));
    width = size->width;
    height = size->height - uint32_t(y);
    cutToAspect(aspect, x, y, width, height);
    cutToMiddle(place.width, x, width);
    cutToMiddle(place.height, y, height);
  }
  ScreenImage image;
  if (fitsSlot(width, height) && reserve(size_t{width} * height * 4)) {
    const auto cookie = xcb_shm_get_image(x_, drawable, int16_t(x), int16_t(y), uint16_t(width), uint16_t(height), kAllPlanes,
                                          XCB_IMAGE_FORMAT_Z_PIXMAP, segment_, 0);
    const auto reply = owned(xcb_shm_get_image_reply(x_, cookie, nullptr));
    if (reply && (reply->depth == 24 || reply->depth == 32))
      image = {reinterpret_cast<const uint32_t*>(memory_), width, height, reply->depth == 24};
  }
  if (window) xcb_free_pixmap(x_, drawable);
  return image;
}

}  // namespace lyr
