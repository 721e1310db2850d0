#pragma once

#include <array>
#include <atomic>
#include <condition_variable>
#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <thread>
#include <vector>

#include "configuration.h"
#include "pool/frame-pool.h"
#include "stage.h"

namespace lyr {

/**
 * One direction's program picture. One thread paints what is on air at a steady rate, another one what is staged, each into an
 * output of its own; all calls only exchange what they paint next and return at once. What is on air goes on until the next
 * thing can really be shown.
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
   * from now on and the answer is their generation there. Else it follows as soon as there is something to show; so it does
   * when a source that is on air already would jump.
   */
  std::optional<uint64_t> accept(uint64_t token, uint64_t reservation);
  /** Puts it on air through its own transition. False when it has none or nothing to show yet. */
  bool acceptTransition(uint64_t token);

  struct Commit {
    ProgramCore* core;
    uint64_t token;
    uint64_t reservation = 0;
    bool transition = false;
  };
  /**
   * Puts several on air with one beat, the next one or the first from `atTime` on, and answers its time. Nothing, and nobody
   * changes, when one of them has no painted frame of its token.
   */
  static std::optional<int64_t> commitTogether(const std::vector<Commit>& commits, int64_t atTime = 0);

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
    /** Frames that were painted, shown again unchanged, dropped because there was no slot, and missed by the clock. */
    uint64_t painted, repeated, dropped, late;
    /** There was no memory for the last frame. */
    bool memoryFull;
    /** Microseconds since the last frame, and the longest time without one in the last half minute. */
    int64_t age, longestGap;
    /** Of what is on air, and of what is staged. */
    std::vector<SourceReport> onAir, staged;
    std::vector<ReaderReport> readers;
  };
  Diagnostics diagnostics() const;

  /** Ends the threads; waits for the frames that they are painting. */
  void stop();

 private:
  static constexpr unsigned kCommitted = 0, kStaged = 1;

  /** On its way from one picture to the next. Belongs to the thread that paints what is on air. */
  struct Change {
    std::shared_ptr<Stage> from;
    Transition transition = Transition::cut;
    int64_t duration = 0;
    /** Another change was under way: this one starts from the picture that it had come to. */
    std::shared_ptr<Change> interrupted;
    std::vector<uint32_t> startPicture;
    uint32_t startWidth = 0, startHeight = 0;
    /** 0 until its first frame. */
    int64_t started = 0;

    double progressAt(int64_t time) const { return started ? double(time - started) / double(duration) : 0; }
  };
  /** Goes on air with a beat of its own. */
  struct Due {
    int64_t time;
    std::shared_ptr<Stage> stage;
    bool transition;
    /** Empty: it is painted with that beat. */
    FrameLease first;
  };
  struct Target {
    uint8_t* pixels;
    size_t stride;
    uint32_t width, height;
  };

  void run();
  void paintCommitted(int64_t time);
  void prepare();
  void dropFinished(std::unique_lock<std::mutex>& guard);
  bool prepareStage(std::unique_lock<std::mutex>& guard, const std::shared_ptr<Stage>& stage);
  bool paintStaged(const std::shared_ptr<Stage>& stage, int64_t time);
  FrameDraft beginFrame(const Stage& stage, unsigned channel);
  void paintFrame(Stage& stage, const Change* change, double progress, FrameDraft& draft, bool together, Bands wanted = kAllBands);
  static void paint(Stage& stage, const Change* change, double progress, Scene& scene, const Target& target, bool together);
  static void keepStartPicture(Change& change, int64_t lastTime);

  // With the lock in hand:
  std::shared_ptr<Stage> takeStaged(uint64_t token);
  FrameLease firstFrame(const Stage& stage, uint64_t reservation);
  void putOnAir(const std::shared_ptr<Stage>& stage, bool transition);
  uint64_t showFirst(const FrameLease& first, int64_t time);
  uint64_t announce(uint64_t generation, const Publishing& how);
  void remember(uint64_t generation, uint64_t token) { tokens_[generation % tokens_.size()] = {generation, token}; }

  FrameProvider output_;
  SharedPlate plates_;

  mutable std::mutex lock_;
  std::shared_ptr<Stage> latest_;
  std::shared_ptr<Stage> staged_;
  /** Accepted before it could show anything. */
  std::shared_ptr<Stage> next_;
  /** Accepted and ready: on air with the next beat. */
  std::shared_ptr<Stage> ready_;
  std::optional<Due> due_;
  std::shared_ptr<Stage> onAir_;
  /** What was on air when it was last painted, until `onAir_` has taken over the sources that they share. */
  std::shared_ptr<Stage> before_;
  std::shared_ptr<Change> change_;
  uint64_t lastOrder_ = 0;
  /** All of them, so that no caller pays for taking down what is over. */
  std::vector<std::shared_ptr<Stage>> stages_;
  /** What the newest committed frame shows, and whether it is the whole picture of `onAir_`. */
  Look committedLook_;
  bool isSettled_ = false;
  /** The beat of the newest committed frame, and of the one being painted. */
  int64_t lastTime_ = 0, begunTime_ = 0;
  std::map<uint64_t, FrameLease> reservations_;
  uint64_t lastReservation_ = 0;
  std::array<std::pair<uint64_t, uint64_t>, 1024> tokens_{};
  uint64_t painted_ = 0, repeated_ = 0, dropped_ = 0, late_ = 0;
  int64_t shownAt_ = 0, gapsSince_ = 0;
  /** The longest of this quarter of a minute and of the one before. */
  std::array<int64_t, 2> gaps_{};
  std::array<std::atomic<bool>, kChannels> memoryFull_{};

  /** Readers hold so many frames that the next ones need new memory. */
  bool lacksSpares_ = false;

  std::condition_variable wake_, work_;
  bool stopping_ = false;
  std::once_flag stopped_;
  std::thread painter_, preparer_;
};

}  // namespace lyr
