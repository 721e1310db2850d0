#pragma once

#include <array>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "picture/geometry.h"
#include "picture/transition.h"
#include "pool/frame-pool.h"

namespace lyr {

/** What a program picture is made of. */
struct Configuration {
  std::string picture;
  /** Laid over everything, never part of a transition. Empty: none. */
  std::string overlay;
  uint32_t width = 1920;
  uint32_t height = 1080;
  unsigned rate = 60;
  Placement placement;
  /** Names this configuration: every frame of the output carries the token of what it shows. */
  uint64_t token = 0;
  /** Configurations of one transaction show the same thing: a change among them never disturbs a running transition. */
  uint64_t transaction = 0;
  Transition transition = Transition::cut;
  double durationMs = 0;
  /** The overlay moves. Otherwise it stays as it was when this configuration was made. */
  bool liveOverlay = false;
  /** Every picture of the source is shown, in order, as long as its rate is ours. */
  bool everyPicture = false;
};

/**
 * One direction's program picture. A thread of its own paints at a steady rate into two outputs, the committed one and the
 * staged one; all calls only exchange what it paints next and return at once. What is on air goes on until the next thing
 * can really be shown.
 */
class ProgramCore {
 public:
  ProgramCore();
  ~ProgramCore() { stop(); }

  /** Stages a configuration. An earlier one that was staged and not accepted is forgotten. */
  void start(const Configuration& configuration);
  /** Whether the configuration of the last `start` has been painted. */
  bool hasFrame() const;
  /**
   * Puts a configuration on air. With reserved pixels, or when it has been painted already, the committed output shows them
   * from now on and the answer is their generation there. Else it follows as soon as there is something to show.
   */
  std::optional<uint64_t> accept(uint64_t token, uint64_t reservation);
  /** Puts it on air through its own transition. False when it has none or nothing to show yet. */
  bool acceptTransition(uint64_t token);

  std::string committedHandle() const { return output_.handle(kCommitted); }
  std::string stagedHandle() const { return output_.handle(kStaged); }
  /** The token that a generation of either output carries. */
  std::optional<uint64_t> tokenOf(uint64_t generation) const;

  /** Keeps the pixels of a frame for `accept`. Nothing when they are gone already. */
  std::optional<uint64_t> reserve(uint64_t token, uint64_t generation);
  void releaseReservation(uint64_t reservation);

  struct Diagnostics {
    bool transitionActive;
    uint32_t width, height;
    unsigned rate;
    /** Frames that were painted, shown again unchanged, dropped because readers held all slots, and missed by the clock. */
    uint64_t painted, repeated, dropped, late;
  };
  Diagnostics diagnostics() const;

  /** Ends the thread; waits for the frame that it is painting. */
  void stop();

 private:
  static constexpr unsigned kCommitted = 0, kStaged = 1;

  struct Stage;
  /** Configuration, picture and overlay: equal looks mean equal frames. */
  using Look = std::array<uint64_t, 3>;
  struct Change {
    std::shared_ptr<Stage> from;
    Transition transition = Transition::cut;
    int64_t duration = 0;
    /** 0 until its first frame. */
    int64_t started = 0;
  };

  void run();
  void paintCommitted(int64_t time);
  void paintStaged(int64_t time);
  void remember(uint64_t generation, uint64_t token) { tokens_[generation % tokens_.size()] = {generation, token}; }

  FrameProvider output_;

  mutable std::mutex lock_;
  std::shared_ptr<Stage> latest_;
  std::shared_ptr<Stage> staged_;
  /** Accepted before it could show anything. */
  std::shared_ptr<Stage> next_;
  std::shared_ptr<Stage> onAir_;
  std::optional<Change> change_;
  /** All of them, so that the painting thread and not a caller pays for taking down what is over. */
  std::vector<std::shared_ptr<Stage>> stages_;
  /** What the newest committed frame shows, if this is known. */
  std::optional<Look> committedLook_;
  std::map<uint64_t, FrameLease> reservations_;
  uint64_t lastReservation_ = 0;
  std::array<std::pair<uint64_t, uint64_t>, 1024> tokens_{};
  uint64_t painted_ = 0, repeated_ = 0, dropped_ = 0, late_ = 0;

  /** Belongs to the painting thread. */
  std::weak_ptr<Plate> lastPlate_;

  std::condition_variable wake_;
  bool stopping_ = false;
  std::once_flag stopped_;
  std::thread thread_;
};

}  // namespace lyr
