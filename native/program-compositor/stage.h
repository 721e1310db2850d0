#pragma once

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <vector>

#include "configuration.h"
#include "picture/plate.h"
#include "pool/frame-pool.h"

namespace lyr {

/** Every source's picture, then the overlay's. Equal looks of one configuration mean equal frames. */
using Look = std::vector<uint64_t>;

enum class SourceState {
  /** Has shown nothing yet. */
  waiting,
  /** Brings one picture after another. */
  live,
  /** Brought one picture, or one now and then. */
  still,
  /** Moved, and has brought nothing for a second. */
  silent,
  /** Its provider has ended. */
  ended,
};

struct SourceReport {
  std::string id, provider;
  SourceState state;
  /** Microseconds since its last picture. */
  int64_t age;
};

/** The newest still overlay of a core, whose configurations mostly have the same one. For any thread. */
class SharedPlate {
 public:
  std::shared_ptr<Plate> of(const FrameLease& overlay, uint32_t width, uint32_t height);

 private:
  std::mutex lock_;
  std::weak_ptr<Plate> last_;
};

/** A configuration at work: its sources, and what they showed last. Belongs to whoever has `work`. */
class Stage {
 public:
  explicit Stage(const Configuration& given);

  /** Takes what is new and tells whether there is everything to paint a frame. */
  bool refresh(int64_t time);
  /** Sources that were on air stay where they are: nothing jumps when something else changes. */
  void continueFrom(const Stage& before);
  /** Makes ready what takes long. */
  void prepare(SharedPlate& plates);
  Look look() const;
  /** Where a frame differs from the last one, which looked like `shown`. */
  Bands changesSince(const Look& shown) const;
  /** Everything but the overlay. */
  Canvas canvas(uint32_t width, uint32_t height, double zoom = 1);
  void addOverlay(Scene& scene, std::optional<Painting>& painting, SharedPlate& plates);

  /** For any thread. */
  std::vector<SourceReport> report(int64_t now) const;
  /** Whether a source shows another picture in `mine` than the same one of `other` does in `theirs`. */
  bool wouldJump(const Look& mine, const Stage& other, const Look& theirs) const;

  const Configuration configuration;
  std::mutex work;

  // Guarded by the core's lock:
  /** It has been painted. */
  bool shown = false;
  /** Its number among the accepted ones: a later one goes before those from earlier. 0 until then. */
  uint64_t order = 0;
  /** Its last frame on the staged output. */
  Look stagedLook;
  uint64_t stagedContent = 0;

 private:
  struct Waiting {
    int64_t due;
    FrameLease picture;
  };
  struct Source {
    explicit Source(const Layer& layer) : layer(layer), reader(layer.provider, layer.delay > 0 ? 2 * kUsualLimit : kUsualLimit) {}
    void refresh(int64_t time);
    void catchUp(int64_t time);
    void take(FrameLease newer, int64_t time);

    const Layer& layer;
    FrameReader reader;
    FrameLease frame;
    /** Newer ones, each with the time of the beat that shows it. */
    std::vector<Waiting> waiting;
    HalvedCopies copies;
    /** The least that it was behind its provider since when. */
    uint64_t leastLag = UINT64_MAX;
    int64_t lagSince = 0;
    /** When it was last as close behind as it should be. */
    int64_t closeAt = 0;
    std::atomic<int64_t> takenAt{0};
    std::atomic<bool> moves{false}, ended{false};
  };
  friend struct Source;

  const Source* counterpart(const Source& source, const Stage& other) const;

  /** One for each layer that is no composition. */
  std::vector<std::unique_ptr<Source>> sources_;
  FrameReader overlay_;
  FrameLease overlayFrame_;
  HalvedCopies overlayCopies_;
  std::shared_ptr<Plate> plate_;
  int64_t waitingSince_ = 0;
};

}  // namespace lyr
