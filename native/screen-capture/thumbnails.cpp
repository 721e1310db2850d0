#include "thumbnails.h"

#include <png.h>

#include <algorithm>
#include <map>
#include <mutex>

#include "pool/clock.h"

namespace lyr {
namespace {

/** Of a window that nobody has looked at for so long the screen need not keep a picture. */
constexpr int64_t kForgottenAfter = 10'000'000;
/** More pixels than that say nothing about the colour of one small one. */
constexpr uint32_t kSamples = 4;

struct Session {
  explicit Session(const std::string& display) : display(display), screen(display) {}

  const std::string display;
  ScreenPictures screen;
  std::map<xcb_window_t, int64_t> watched;
};

std::mutex sessionLock;
std::unique_ptr<Session> session;

/** Beginning to keep a window costs the screen a copy of it, so it goes on for those that are asked for again and again. */
void watch(Session& now, xcb_window_t window) {
  const int64_t time = nowMicroseconds();
  std::erase_if(now.watched, [&](const auto& entry) {
    if (entry.first == window || time - entry.second < kForgottenAfter) return false;
    now.screen.forget(entry.first);
    return true;
  });
  if (window == 0) return;
  if (!now.watched.contains(window)) now.screen.keep(window);
  now.watched[window] = time;
}

std::vector<uint8_t> shrink(const ScreenImage& image, uint32_t width, uint32_t height) {
  std::vector<uint8_t> small(size_t{width} * height * 3);
  uint8_t* to = small.data();
  for (uint32_t y = 0; y < height; ++y)
    for (uint32_t x = 0; x < width; ++x) {
      uint32_t blue = 0, green = 0, red = 0;
      for (uint32_t v = 0; v < kSamples; ++v)
        for (uint32_t u = 0; u < kSamples; ++u) {
          const uint32_t row = uint32_t(uint64_t{y * kSamples + v} * image.height / (height * kSamples));
          const uint32_t column = uint32_t(uint64_t{x * kSamples + u} * image.width / (width * kSamples));
          const uint32_t pixel = image.pixels[size_t{row} * image.width + column];
          blue += pixel & 255;
          green += pixel >> 8 & 255;
          red += pixel >> 16 & 255;
        }
      constexpr uint32_t count = kSamples * kSamples;
      *to++ = uint8_t(red / count);
      *to++ = uint8_t(green / count);
      *to++ = uint8_t(blue / count);
    }
  return small;
}

std::vector<uint8_t> encode(const std::vector<uint8_t>& pixels, uint32_t width, uint32_t height) {
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  png.width = width;
  png.height = height;
  png.format = PNG_FORMAT_RGB;
  png.flags = PNG_IMAGE_FLAG_FAST;
  png_alloc_size_t size = PNG_IMAGE_PNG_SIZE_MAX(png);
  std::vector<uint8_t> file(size);
  if (!png_image_write_to_memory(&png, file.data(), &size, 0, pixels.data(), 0, nullptr)) return {};
  file.resize(size);
  return file;
}

}  // namespace

std::vector<uint8_t> readThumbnail(const std::string& display, const CapturedPlace& place, uint32_t width) {
  std::lock_guard guard(sessionLock);
  const auto read = [&] {
    if (!session || session->display != display || xcb_connection_has_error(session->screen.connection()))
      session = std::make_unique<Session>(display);
    watch(*session, place.window);
    return session->screen.read(place);
  };
  ScreenImage image = read();
  // The screen has ended, which only asking it shows. Another one may have its number by now.
  if (!image && xcb_connection_has_error(session->screen.connection())) image = read();
  if (!image) return {};
  const uint32_t shown = std::min(width, image.width);
  const uint32_t height = std::max(1u, uint32_t(uint64_t{image.height} * shown / image.width));
  return encode(shrink(image, shown, height), shown, height);
}

}  // namespace lyr
