#pragma once

#include <mpv/client.h>
#include <mpv/render.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <limits>
#include <mutex>
#include <string>
#include <thread>

#include "pool/frame-pool.h"

namespace lyr {

struct VideoStatus {
  /** A picture of the current input, and after a seek of the new position, has been published. */
  bool ready = false;
  bool seekPending = false;
  bool paused = false;
  bool endReached = false;
  bool parked = true;
  bool resizeFailed = false;
  /** Of the newest published picture. */
  uint64_t generation = 0;
  uint32_t width = 0;
  uint32_t height = 0;
  /** Seconds. */
  double position = 0;
  double duration = 0;
  double framesPerSecond = 0;
  std::string error;
};

struct VideoInput {
  /** A file, or what libmpv takes as one. */
  std::string address;
  uint32_t width = 0;
  uint32_t height = 0;
  double start = 0;
  double end = std::numeric_limits<double>::infinity();
  /** Quarter turns, clockwise, that bring its pictures upright. */
  unsigned turns = 0;
  bool hdr = false;
  bool silent = false;
  /** Seconds that one of its pictures may stand, where it has few of them; else 0. */
  double longestPicture = 0;
};

/**
 * Plays one video at a time into a frame provider. Orders return at once and are carried out in their order; `status` tells
 * what has become of them. One thread of its own renders the pictures and reads the player's news, so whatever news tells of
 * a picture finds that picture published.
 */
class VideoSource {
 public:
  VideoSource();
  ~VideoSource();
  VideoSource(const VideoSource&) = delete;
  VideoSource& operator=(const VideoSource&) = delete;

  void load(const VideoInput& input);
  void unload();
  /** Sets a property of libmpv. */
  void set(const std::string& name, const std::string& value);
  /** Takes effect with the next picture; a paused one is drawn anew. */
  void resize(uint32_t width, uint32_t height);

  VideoStatus status() const;
  std::string handle() const { return provider_.handle(); }

 private:
  struct Size {
    uint32_t width, height;
  };

  static Size plainSize(const mpv_node& parameters);

  void work();
  void wake();
  bool waitForNews(std::chrono::milliseconds limit);
  void render(bool fresh);
  void refuse(const Size& size, bool forGood);
  void readNews();
  void forgetPicture();
  // From here on with `lock_` held.
  void begin(uint64_t generation);
  void arrive(const mpv_event& event);
  void learn(const mpv_event_property& property);
  void settle();
  void chooseConversion();

  /** Eight pictures of memory as long as readers keep up; up to 14 while one is behind. */
  FrameProvider provider_{14, {6, 1}};
  mpv_handle* player_ = nullptr;
  mpv_render_context* renderer_ = nullptr;

  std::mutex waking_;
  std::condition_variable woken_;
  bool news_ = false;
  std::atomic<bool> closing_{false};

  mutable std::mutex lock_;
  VideoStatus status_;
  VideoInput input_;
  Size wanted_{0, 0};
  /** The picture on show must be drawn again: its size changed, or there was no free slot for it. */
  bool redraw_ = false;
  /** When pictures of the wanted size began to find no room. */
  int64_t refusedSince_ = 0;
  /** Each load and each seek has a number; what the player says of an earlier one is of no interest any more. */
  uint64_t order_ = 0;
  /** The player has taken the latest order up, has begun with it, plays again. */
  bool taken_ = false, begun_ = false, arrived_ = false;
  uint64_t generationBefore_ = 0;
  unsigned pauseOrders_ = 0;
  /** Of the film's own pictures, when the quick conversion can read them; and whether it is in use. */
  Size plain_{0, 0};
  bool converting_ = false;
  /** The film may have transparent places. */
  bool clear_ = false;
  /** Seconds that a repeating input lasts before it starts anew, and those of its past rounds. */
  double round_ = 0;
  double pastRounds_ = 0;

  std::thread thread_;
};

}  // namespace lyr
