#pragma once

#include <xcb/present.h>
#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <array>
#include <cstdint>
#include <deque>
#include <memory>
#include <string>

#include "picture/painting.h"
#include "pool/frame-pool.h"
#include "screen-beat.h"
#include "screen-place.h"

namespace lyr {

/**
 * One window on an X screen, over everything else and without taking a click. The server reads pictures out of shared memory,
 * where they are as large as the window out of the program's own. Belongs to one thread.
 */
class ProgramScreen {
 public:
  /** Throws when the screen can't take pictures out of shared memory. */
  explicit ProgramScreen(const std::string& display);
  ~ProgramScreen();
  ProgramScreen(const ProgramScreen&) = delete;
  ProgramScreen& operator=(const ProgramScreen&) = delete;

  void place(const ScreenPlace& place);
  void clear();
  /** False while the screen is still busy with the ones before. */
  bool show(const FrameLease& picture, const Placement& placement);

  /** Hears what the screen has to say. False when it is gone. */
  bool follow();
  /**
   * Whether every picture can have its moment, however closely they come after one another: then this waits until the last one
   * has had it. A monitor shows one with each of its beats, and nothing helps those that come too late for theirs.
   */
  bool giveMoment();
  /** Whether what it showed may have been painted over since the last call. */
  bool wasUncovered() { return std::exchange(uncovered_, false); }

  /** Pictures that stood on the screen, and when the newest did. */
  uint64_t shown() const { return shown_; }
  int64_t shownAt() const { return shownAt_; }
  /** How long after their stamps pictures stand on the screen, in microseconds. 0 until it is known. */
  int64_t delay() const { return int64_t(delay_); }

 private:
  /** Memory of our own, for pictures that have to be scaled or moved first. */
  struct Plate {
    xcb_shm_seg_t segment = 0;
    uint32_t* pixels = nullptr;
    bool busy = false;
  };
  /** Keeps a picture between its copy and the beat of the screen. */
  struct Waiting {
    xcb_pixmap_t pixmap = 0;
    bool busy = false;
  };
  /** What the server reads now. */
  struct Reading {
    FrameLease picture;
    Plate* plate;
  };
  struct Source {
    xcb_shm_seg_t segment;
    uint32_t offset;
    uint32_t rowPixels;
    Plate* plate;
  };

  bool openPlate(Plate& plate);
  void closePlate(Plate& plate);
  void forgetPictures();
  void keepGround(bool black);
  bool attach(const Segment& segment);
  bool findSource(const FrameLease& picture, const Placement& placement, Source& source);
  void hear(const xcb_generic_event_t& event);
  void hearBeat(const xcb_present_generic_event_t& event);
  void stood(int64_t stamp, int64_t time);

  xcb_connection_t* connection_ = nullptr;
  xcb_screen_t* root_ = nullptr;
  xcb_window_t window_ = 0;
  xcb_gcontext_t context_ = 0;
  xcb_special_event_t* beats_ = nullptr;
  uint8_t completion_ = 0;
  ScreenPlace place_;

  /** The program's memory as the server knows it. */
  std::string attachedName_;
  xcb_shm_seg_t attached_ = 0;
  std::array<Plate, 3> plates_;
  std::array<Waiting, 3> waiting_;
  std::deque<Reading> readings_;
  HalvedCopies copies_;

  ScreenBeat beat_;
  bool hasBeat_ = false;
  bool covered_ = false, uncovered_ = false;
  /** Somebody else closed the window. */
  bool destroyed_ = false;
  bool isBlack_ = true;
  int64_t raisedAt_ = 0;
  uint64_t shown_ = 0;
  int64_t shownAt_ = 0;
  double delay_ = 0;
  /** Of the pictures that wait for their beat, by their number. */
  std::array<int64_t, 8> stamps_{};
  uint32_t lastNumber_ = 0;
};

}  // namespace lyr
