#include "program-core.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>

namespace lyr {
namespace {

/** An overlay that can't be read any more must not keep the program from changing. */
constexpr int64_t kOverlayPatience = 500'000;

Image imageOf(const FrameLease& frame) {
  return {frame.pixels(), frame.stride(), frame.width(), frame.height(), frame.opaque()};
}

}  // namespace

/** A configuration at work. Everything but `configuration` and `shown` belongs to the painting thread. */
struct ProgramCore::Stage {
  explicit Stage(const Configuration& given) : configuration(given), picture(given.picture) {
    if (!given.overlay.empty()) overlay = FrameReader(given.overlay);
  }

  /** Takes what is new and tells whether there is everything to paint a frame. */
  bool refresh(int64_t time) {
    // Starts with the newest picture, then lets itself fall one behind, so that trembling clocks neither skip nor repeat.
    const unsigned behind = !frame ? 0 : configuration.everyPicture ? kMaxHistory : 1;
    if (FrameLease newer = picture.acquire(frame.generation(), behind)) frame = std::move(newer);
    if (configuration.overlay.empty()) return bool(frame);
    if (!overlayFrame || configuration.liveOverlay)
      if (FrameLease newer = overlay.newest(overlayFrame.generation())) overlayFrame = std::move(newer);
    if (!waitingSince) waitingSince = time;
    return frame && (overlayFrame || time - waitingSince > kOverlayPatience);
  }

  Look look() const {
    return {configuration.token, frame ? frame.identity() : 0, overlayFrame ? overlayFrame.identity() : 0};
  }

  Painting painting(const FrameDraft& canvas, double zoom = 1) {
    const Placement& placement = configuration.placement;
    return {imageOf(frame), frame.identity(), pictureCopies, placement, true, canvas.width(), canvas.height(), zoom};
  }

  /** `lastPlate`: the newest of the core, whose configurations mostly have the same overlay. */
  void paint(FrameDraft& canvas, std::weak_ptr<Plate>& lastPlate, const Change* change = nullptr, double progress = 1) {
    Scene scene;
    std::optional<Painting> before, over;
    const Painting after = painting(canvas, change ? zoomAt(change->transition, progress) : 1);
    scene.picture = &after;
    if (change) {
      scene.transition = change->transition;
      scene.progress = progress;
      if (change->from && change->from->frame) scene.before = &before.emplace(change->from->painting(canvas));
    }
    if (overlayFrame && configuration.liveOverlay) {
      scene.overlay = &over.emplace(imageOf(overlayFrame), overlayFrame.identity(), overlayCopies, Placement{.fit = Fit::stretch},
                                    false, canvas.width(), canvas.height());
    } else if (overlayFrame) {
      const uint64_t content = overlayFrame.identity();
      if (!plate) plate = lastPlate.lock();
      if (!plate || !plate->fits(content, canvas.width(), canvas.height()))
        plate = std::make_shared<Plate>(imageOf(overlayFrame), content, canvas.width(), canvas.height());
      lastPlate = plate;
      scene.plate = plate.get();
    }
    paintScene(scene, canvas.pixels(), canvas.stride(), canvas.width(), canvas.height());
  }

  const Configuration configuration;
  FrameReader picture, overlay;
  FrameLease frame, overlayFrame;
  HalvedCopies pictureCopies, overlayCopies;
  std::shared_ptr<Plate> plate;
  int64_t waitingSince = 0;
  /** What its last frame on the staged output shows. */
  std::optional<Look> stagedLook;
  /** Guarded by the core's lock. */
  bool shown = false;
};

// Fourteen pictures: the history of both outputs, one being painted and whatever windows, pages and encoders hold.
ProgramCore::ProgramCore() : output_(14, {4, 1}), thread_([this] { run(); }) {
  pthread_setname_np(thread_.native_handle(), "program-core");
}

void ProgramCore::start(const Configuration& configuration) {
  auto stage = std::make_shared<Stage>(configuration);
  std::lock_guard guard(lock_);
  stages_.push_back(stage);
  latest_ = staged_ = std::move(stage);
}

bool ProgramCore::hasFrame() const {
  std::lock_guard guard(lock_);
  return latest_ && latest_->shown;
}

std::optional<uint64_t> ProgramCore::accept(uint64_t token, uint64_t reservation) {
  std::lock_guard guard(lock_);
  if (!staged_ || staged_->configuration.token != token) return std::nullopt;
  std::shared_ptr<Stage> stage = std::exchange(staged_, nullptr);
  FrameLease first;
  // A change within what is on air comes with the next frame, so that a running transition shows no whole picture between.
  if (!onAir_ || onAir_->configuration.transaction != stage->configuration.transaction) {
    if (const auto reserved = reservations_.find(reservation); reserved != reservations_.end())
      first = reserved->second.share();
    else if (stage->shown)
      first = FrameReader(output_.handle(kStaged)).newest();
  }
  if (!first) {
    next_ = std::move(stage);
    return std::nullopt;
  }
  next_.reset();
  change_.reset();
  committedLook_.reset();
  onAir_ = std::move(stage);
  const uint64_t generation = output_.publish(first, {.channel = kCommitted, .tag = token});
  remember(generation, token);
  return generation;
}

bool ProgramCore::acceptTransition(uint64_t token) {
  std::lock_guard guard(lock_);
  if (!staged_ || staged_->configuration.token != token || !staged_->shown) return false;
  const Configuration& configuration = staged_->configuration;
  if (configuration.transition == Transition::cut || !(configuration.durationMs > 0)) return false;
  next_.reset();
  change_ = Change{onAir_, configuration.transition, int64_t(configuration.durationMs * 1000)};
  onAir_ = std::exchange(staged_, nullptr);
  return true;
}

std::optional<uint64_t> ProgramCore::tokenOf(uint64_t generation) const {
  std::lock_guard guard(lock_);
  const auto& [known, token] = tokens_[generation % tokens_.size()];
  return known == generation && generation ? std::optional(token) : std::nullopt;
}

std::optional<uint64_t> ProgramCore::reserve(uint64_t token, uint64_t generation) {
  if (generation == 0) return std::nullopt;
  for (const unsigned channel : {kStaged, kCommitted}) {
    FrameLease frame = FrameReader(output_.handle(channel)).acquire(generation - 1, kMaxHistory);
    if (!frame || frame.generation() != generation || frame.tag() != token) continue;
    std::lock_guard guard(lock_);
    reservations_.emplace(++lastReservation_, std::move(frame));
    return lastReservation_;
  }
  return std::nullopt;
}

void ProgramCore::releaseReservation(uint64_t reservation) {
  std::lock_guard guard(lock_);
  reservations_.erase(reservation);
}

ProgramCore::Diagnostics ProgramCore::diagnostics() const {
  std::lock_guard guard(lock_);
  const Configuration configuration = latest_ ? latest_->configuration : Configuration{};
  return {change_.has_value(), configuration.width, configuration.height, configuration.rate,
          painted_,            repeated_,           dropped_,             late_};
}

void ProgramCore::stop() {
  std::call_once(stopped_, [this] {
    {
      std::lock_guard guard(lock_);
      stopping_ = true;
    }
    wake_.notify_all();
    thread_.join();
    std::lock_guard guard(lock_);
    latest_ = staged_ = next_ = onAir_ = nullptr;
    stages_.clear();
    change_.reset();
    reservations_.clear();
  });
}

void ProgramCore::run() {
  int64_t beat = 0, lastRate = 0;
  std::unique_lock guard(lock_);
  while (!stopping_) {
    // Every core beats on the same multiples of its period, so one that feeds another keeps its distance to it.
    const int64_t rate = latest_ ? latest_->configuration.rate : 60;
    const int64_t now = nowMicroseconds();
    const int64_t reached = now * rate / 1'000'000;
    if (onAir_ && rate == lastRate) late_ += std::max<int64_t>(0, reached - beat);
    lastRate = rate;
    beat = reached + 1;
    const int64_t time = (beat * 1'000'000 + rate - 1) / rate;
    if (wake_.wait_for(guard, std::chrono::microseconds(time - now), [this] { return stopping_; })) return;

    const auto over = std::partition(stages_.begin(), stages_.end(), [](const auto& stage) { return stage.use_count() > 1; });
    std::vector<std::shared_ptr<Stage>> finished(over, stages_.end());
    stages_.erase(over, stages_.end());
    guard.unlock();
    finished.clear();
    paintCommitted(time);
    paintStaged(time);
    guard.lock();
  }
}

void ProgramCore::paintCommitted(int64_t time) {
  std::unique_lock guard(lock_);
  if (const std::shared_ptr<Stage> next = next_) {
    guard.unlock();
    const bool ready = next->refresh(time);
    guard.lock();
    if (ready && next_ == next) {
      if (!onAir_ || onAir_->configuration.transaction != next->configuration.transaction) change_.reset();
      onAir_ = std::move(next_);
    }
  }
  const std::shared_ptr<Stage> stage = onAir_;
  if (!stage) return;
  std::optional<Change> change = change_;
  const std::optional<Look> shown = committedLook_;
  guard.unlock();

  stage->refresh(time);
  double progress = 1;
  if (change) {
    if (change->from) change->from->refresh(time);
    if (!change->started) change->started = time;
    progress = double(time - change->started) / double(change->duration);
  }
  const bool changing = progress < 1;
  const bool unchanged = !changing && shown == stage->look();
  FrameDraft draft;
  if (!unchanged) draft = output_.begin(stage->configuration.width, stage->configuration.height);
  if (draft) stage->paint(draft, lastPlate_, changing ? &*change : nullptr, progress);

  guard.lock();
  // Somebody else went on air meanwhile: this frame would be a step back.
  if (onAir_ != stage) return;
  if (change_) change_->started = change->started;
  if (!changing) change_.reset();
  if (!unchanged && !draft) {
    ++dropped_;
    return;
  }
  const Publishing how{.opaque = true, .channel = kCommitted, .tag = stage->configuration.token, .timestamp = time};
  ++(unchanged ? repeated_ : painted_);
  remember(unchanged ? output_.repeat(how) : output_.publish(std::move(draft), how), how.tag);
  stage->shown = true;
  committedLook_ = changing ? std::nullopt : std::optional(stage->look());
}

void ProgramCore::paintStaged(int64_t time) {
  std::unique_lock guard(lock_);
  const std::shared_ptr<Stage> stage = staged_;
  guard.unlock();
  // An unchanged picture needs no second frame here: it stays ready until it is accepted.
  if (!stage || !stage->refresh(time) || stage->stagedLook == stage->look()) return;
  FrameDraft draft = output_.begin(stage->configuration.width, stage->configuration.height);
  if (!draft) return;
  stage->paint(draft, lastPlate_);
  guard.lock();
  if (staged_ != stage) return;
  const Publishing how{.opaque = true, .channel = kStaged, .tag = stage->configuration.token, .timestamp = time};
  remember(output_.publish(std::move(draft), how), how.tag);
  stage->shown = true;
  stage->stagedLook = stage->look();
}

}  // namespace lyr
