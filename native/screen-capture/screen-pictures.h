#pragma once

#include <xcb/damage.h>
#include <xcb/xcb.h>

#include <cstdint>
#include <cstdlib>
#include <memory>
#include <string>

namespace lyr {

/** A window, or with none a part of the screen. */
struct CapturedPlace {
  xcb_window_t window = 0;
  int32_t x = 0, y = 0;
  /** Of a window its middle; 0: all of it. */
  uint32_t width = 0, height = 0;
  /** Rows that are left out at a window's top. */
  uint32_t cropTop = 0;
  /** Width by height of what lies in the middle of a window between black borders; 0: all of it. */
  double aspect = 0;

  bool operator==(const CapturedPlace&) const = default;
};

/** Pixels as the X server has them: BGRA, row after row. There until the next picture is read. */
struct ScreenImage {
  const uint32_t* pixels = nullptr;
  uint32_t width = 0, height = 0;
  /** The fourth byte means nothing. */
  bool opaque = true;

  explicit operator bool() const { return pixels != nullptr; }
};

template <class Reply>
struct FreeReply {
  void operator()(Reply* reply) const { std::free(reply); }
};
/** Answers of the X server belong to whoever asked. */
template <class Reply>
std::unique_ptr<Reply, FreeReply<Reply>> owned(Reply* reply) {
  return std::unique_ptr<Reply, FreeReply<Reply>>(reply);
}

/** One connection to the screen that reads pictures from it, for one thread. Windows are read also where others cover them. */
class ScreenPictures {
 public:
  /** Throws when there is no screen, or when it can't share its pictures. */
  explicit ScreenPictures(const std::string& display);
  ~ScreenPictures();
  ScreenPictures(const ScreenPictures&) = delete;
  ScreenPictures& operator=(const ScreenPictures&) = delete;

  xcb_connection_t* connection() const { return x_; }
  xcb_window_t root() const { return root_; }

  /** Has the window painted where nothing covers it, for as long as this connection lives or until `forget`. */
  void keep(xcb_window_t window);
  void forget(xcb_window_t window);
  /** Nothing when there is no picture, say because the window is minimised or gone. */
  ScreenImage read(const CapturedPlace& place);

 private:
  bool reserve(size_t bytes);
  void dropMemory();

  xcb_connection_t* x_;
  xcb_window_t root_ = 0;
  uint8_t* memory_ = nullptr;
  size_t size_ = 0;
  uint32_t segment_ = 0;
};

}  // namespace lyr
