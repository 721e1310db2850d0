#include "program-core.h"

#include <pthread.h>

#include <algorithm>
#include <chrono>
#include <utility>

namespace lyr {
namespace {

constexpr int64_t kSecond = 1'000'000;
constexpr int64_t kGapWindow = 15 * kSecond;
/** How soon a source is asked again that has shown nothing yet. */
constexpr int64_t kShortestPause = 4'000;
/** So many beats that the machine let pass are painted after all, one right after the other: nobody misses a frame then. */
constexpr int64_t kMostMadeUp = 3;
/** The one that reads for everybody in JavaScript may hold eleven pictures, every other reader five. */
constexpr unsigned kSlots = 60;
constexpr History kHistory = {6, 1};

/** Every core beats on the same multiples of its period, so one that feeds another keeps its distance to it. */
int64_t beatAt(int64_t time, int64_t rate) { return time * rate / kSecond; }
int64_t timeOf(int64_t beat, int64_t rate) { return (beat * kSecond + rate - 1) / rate; }
int64_t nextBeat(int64_t time, int64_t rate) { return timeOf(beatAt(time, rate) + 1, rate); }

}  // namespace

ProgramCore::ProgramCore()
    : output_(kSlots, kHistory), painter_([this] { run(); }), preparer_([this] { prepare(); }) {
  pthread_setname_np(painter_.native_handle(), "program-core");
  pthread_setname_np(preparer_.native_handle(), "program-stage");
}

void ProgramCore::start(const Configuration& configuration) {
  auto stage = std::make_shared<Stage>(configuration);
  std::lock_guard guard(lock_);
  stages_.push_back(stage);
  latest_ = staged_ = std::move(stage);
  memoryFull_[kStaged] = false;
  work_.notify_one();
}

bool ProgramCore::hasFrame() const {
  std::lock_guard guard(lock_);
  return latest_ && latest_->shown;
}

std::optional<uint64_t> ProgramCore::accept(uint64_t token, uint64_t reservation) {
  std::lock_guard guard(lock_);
  const std::shared_ptr<Stage> stage = takeStaged(token);
  if (!stage) return std::nullopt;
  if (const FrameLease first = firstFrame(*stage, reservation)) {
    const int64_t rate = stage->configuration.rate, now = nowMicroseconds();
    putOnAir(stage, false);
    // It comes between two beats, and takes the place of the one whose frame is not there yet.
    return showFirst(first, std::max(timeOf(beatAt(now, rate), rate), nextBeat(lastTime_, rate)));
  }
  if (stage->shown) {
    ready_ = stage;
  } else {
    next_ = stage;
    work_.notify_one();
  }
  return std::nullopt;
}

bool ProgramCore::acceptTransition(uint64_t token) {
  std::lock_guard guard(lock_);
  if (!staged_ || !staged_->shown || !staged_->configuration.isTimed()) return false;
  const std::shared_ptr<Stage> stage = takeStaged(token);
  if (stage) putOnAir(stage, true);
  return stage != nullptr;
}

std::optional<int64_t> ProgramCore::commitTogether(const std::vector<Commit>& commits, int64_t atTime) {
  // Always in the same order, so that two callers can't wait for each other.
  std::vector<ProgramCore*> cores;
  for (const Commit& commit : commits) cores.push_back(commit.core);
  std::ranges::sort(cores);
  if (cores.empty() || std::ranges::adjacent_find(cores) != cores.end()) return std::nullopt;
  std::vector<std::unique_lock<std::mutex>> guards;
  for (ProgramCore* core : cores) guards.emplace_back(core->lock_);

  const int64_t now = nowMicroseconds();
  int64_t after = std::max(now, atTime - 1), rate = INT64_MAX;
  for (const auto& [core, token, reservation, transition] : commits) {
    const std::shared_ptr<Stage>& stage = core->staged_;
    if (!stage || stage->configuration.token != token || !stage->shown) return std::nullopt;
    rate = std::min<int64_t>(rate, stage->configuration.rate);
    after = std::max({after, core->begunTime_, core->lastTime_});
    // Its next staged frame is being painted: the beat after the next is early enough.
    if (!std::unique_lock(stage->work, std::try_to_lock)) after = std::max(after, nextBeat(now, rate));
  }
  const int64_t time = nextBeat(after, rate);
  for (const auto& [core, token, reservation, transition] : commits) {
    const std::shared_ptr<Stage> stage = core->takeStaged(token);
    const bool changes = transition && stage->configuration.isTimed();
    core->due_ = Due{time, stage, changes, changes ? FrameLease() : core->firstFrame(*stage, reservation)};
  }
  return time;
}

std::shared_ptr<Stage> ProgramCore::takeStaged(uint64_t token) {
  if (!staged_ || staged_->configuration.token != token) return nullptr;
  staged_->order = ++lastOrder_;
  return std::exchange(staged_, nullptr);
}

/** The picture that it can go on air with at once. */
FrameLease ProgramCore::firstFrame(const Stage& stage, uint64_t reservation) {
  if (onAir_) {
    // A change within what is on air comes with the next frame, so that a running transition shows no whole picture between.
    if (onAir_->configuration.transaction == stage.configuration.transaction) return {};
    if (stage.shown && stage.wouldJump(stage.stagedLook, *onAir_, committedLook_)) return {};
  }
  // Of a film the newest was compared with what is on air; the one that was kept may be older.
  if (FrameLease newest = output_.newest(kStaged); stage.shown && newest.content() == stage.stagedContent) return newest;
  const auto reserved = reservations_.find(reservation);
  return reserved == reservations_.end() ? FrameLease() : reserved->second.share();
}

void ProgramCore::putOnAir(const std::shared_ptr<Stage>& stage, bool transition) {
  if (transition) {
    const Configuration& configuration = stage->configuration;
    const Change change{onAir_, configuration.transition, int64_t(configuration.durationMs * 1000), change_};
    change_ = std::make_shared<Change>(change);
  } else if (!onAir_ || onAir_->configuration.transaction != stage->configuration.transaction) {
    change_.reset();
  }
  if (!before_) before_ = onAir_;
  onAir_ = stage;
  isSettled_ = false;
  // Whatever was accepted earlier comes too late now.
  if (ready_ && ready_->order <= stage->order) ready_.reset();
  if (next_ && next_->order <= stage->order) next_.reset();
  if (due_ && due_->stage->order <= stage->order) due_.reset();
}

uint64_t ProgramCore::showFirst(const FrameLease& first, int64_t time) {
  isSettled_ = first.content() == onAir_->stagedContent;
  committedLook_ = isSettled_ ? onAir_->stagedLook : Look();
  const uint64_t token = onAir_->configuration.token;
  const Publishing how{.channel = kCommitted, .tag = token, .timestamp = time};
  return announce(output_.publish(first, how), how);
}

uint64_t ProgramCore::announce(uint64_t generation, const Publishing& how) {
  lastTime_ = how.timestamp;
  remember(generation, how.tag);
  const int64_t now = nowMicroseconds();
  if (now - gapsSince_ > kGapWindow) {
    gaps_ = {0, gaps_[0]};
    gapsSince_ = now;
  }
  if (shownAt_) gaps_[0] = std::max(gaps_[0], now - shownAt_);
  shownAt_ = now;
  return generation;
}

std::optional<uint64_t> ProgramCore::tokenOf(uint64_t generation) const {
  std::lock_guard guard(lock_);
  const auto& [known, token] = tokens_[generation % tokens_.size()];
  return known == generation && generation ? std::optional(token) : std::nullopt;
}

std::optional<uint64_t> ProgramCore::reserve(uint64_t token, uint64_t generation) {
  FrameLease frame = output_.find(generation);
  if (!frame || frame.tag() != token) return std::nullopt;
  std::lock_guard guard(lock_);
  reservations_.emplace(++lastReservation_, std::move(frame));
  return lastReservation_;
}

void ProgramCore::releaseReservation(uint64_t reservation) {
  std::lock_guard guard(lock_);
  reservations_.erase(reservation);
}

ProgramCore::Diagnostics ProgramCore::diagnostics() const {
  Diagnostics state;
  state.readers = output_.readers();
  std::lock_guard guard(lock_);
  const int64_t now = nowMicroseconds();
  const Configuration none;
  const Configuration& configuration = latest_ ? latest_->configuration : none;
  state.width = configuration.width;
  state.height = configuration.height;
  state.rate = configuration.rate;
  state.transitionActive = change_ != nullptr;
  state.painted = painted_;
  state.repeated = repeated_;
  state.dropped = dropped_;
  state.late = late_;
  state.memoryFull = memoryFull_[kCommitted] || memoryFull_[kStaged];
  state.age = shownAt_ ? now - shownAt_ : 0;
  state.longestGap = std::max({gaps_[0], gaps_[1], state.age});
  if (onAir_) state.onAir = onAir_->report(now);
  if (const auto& waiting = next_ ? next_ : staged_) state.staged = waiting->report(now);
  return state;
}

void ProgramCore::stop() {
  std::call_once(stopped_, [this] {
    {
      std::lock_guard guard(lock_);
      stopping_ = true;
    }
    wake_.notify_all();
    work_.notify_all();
    painter_.join();
    preparer_.join();
    std::lock_guard guard(lock_);
    latest_ = staged_ = next_ = ready_ = onAir_ = before_ = nullptr;
    due_.reset();
    change_.reset();
    stages_.clear();
    reservations_.clear();
    // JavaScript may hold on to this program for a while.
    output_.rest();
  });
}

/* ---------------------------------------------------------------- the thread that paints what is on air */

void ProgramCore::run() {
  int64_t beat = 0, lastRate = 0;
  std::unique_lock guard(lock_);
  while (!stopping_) {
    const std::shared_ptr<Stage>& pace = onAir_ ? onAir_ : latest_;
    const int64_t rate = pace ? pace->configuration.rate : 60;
    const int64_t now = nowMicroseconds(), reached = beatAt(now, rate);
    if (!onAir_ || rate != lastRate) beat = reached;
    const int64_t next = std::max(beat, reached - kMostMadeUp) + 1;
    late_ += uint64_t(next - beat - 1);
    lastRate = rate;
    beat = next;
    const int64_t time = timeOf(beat, rate);
    if (wake_.wait_for(guard, std::chrono::microseconds(time - now), [this] { return stopping_; })) return;
    guard.unlock();
    paintCommitted(time);
    guard.lock();
  }
}

void ProgramCore::paintCommitted(int64_t time) {
  std::unique_lock guard(lock_);
  begunTime_ = time;
  if (due_ && due_->time <= time) {
    const Due due = std::move(*due_);
    due_.reset();
    putOnAir(due.stage, due.transition);
    if (due.first) {
      showFirst(due.first, time);
      return;
    }
  }
  std::unique_lock<std::mutex> own;
  if (const std::shared_ptr<Stage> ready = ready_) {
    own = std::unique_lock(ready->work, std::try_to_lock);
    if (own) putOnAir(ready, false);
  }
  // Accepted between two beats, it has taken this one's place.
  if (!onAir_ || time <= lastTime_) return;
  const std::shared_ptr<Stage> stage = onAir_;
  if (!own) own = std::unique_lock(stage->work, std::try_to_lock);
  Publishing how{.opaque = true, .channel = kCommitted, .tag = stage->configuration.token, .timestamp = time};
  if (!own) {
    // Its last staged frame is still being painted.
    if (shownAt_) announce(output_.repeat(how), how);
    ++repeated_;
    return;
  }
  const std::shared_ptr<Stage> before = std::exchange(before_, nullptr);
  const std::shared_ptr<Change> change = change_;
  const Look shown = isSettled_ ? committedLook_ : Look();
  const FrameLease last = output_.newest(kCommitted);
  const int64_t lastTime = lastTime_;
  guard.unlock();

  if (before)
    if (const std::unique_lock whole(before->work, std::try_to_lock); whole) stage->continueFrom(*before);
  stage->refresh(time);
  double progress = 1;
  const std::shared_ptr<Stage> from = change ? change->from : nullptr;
  std::unique_lock<std::mutex> ownFrom;
  if (from) ownFrom = std::unique_lock(from->work);
  if (change) {
    if (change->interrupted) keepStartPicture(*change, lastTime);
    if (change->from) change->from->refresh(time);
    if (!change->started) change->started = time;
    progress = change->progressAt(time);
  }
  const bool changing = progress < 1;
  const Look look = stage->look();
  const bool unchanged = !changing && shown == look;
  FrameDraft draft;
  if (!unchanged) draft = beginFrame(*stage, kCommitted);
  if (draft) {
    how.base = last ? last.content() : 0;
    how.changes = changing ? kAllBands : stage->changesSince(shown);
    paintFrame(*stage, changing ? change.get() : nullptr, progress, draft, true, how.changes | draft.outdated(last));
  }

  guard.lock();
  // Something newer was shown meanwhile: this frame would be a step back.
  if (time <= lastTime_) return;
  if (!changing && change_ == change) change_.reset();
  if (!unchanged && !draft) {
    ++dropped_;
    return;
  }
  ++(unchanged ? repeated_ : painted_);
  announce(unchanged ? output_.repeat(how) : output_.publish(std::move(draft), how), how);
  stage->shown = true;
  if (onAir_ == stage) {
    committedLook_ = look;
    isSettled_ = !changing;
  }
  if (unchanged || output_.hasSpares(stage->configuration.width, stage->configuration.height, true)) return;
  lacksSpares_ = true;
  work_.notify_one();
}

FrameDraft ProgramCore::beginFrame(const Stage& stage, unsigned channel) {
  FrameDraft draft = output_.begin(stage.configuration.width, stage.configuration.height);
  memoryFull_[channel] = draft.isMemoryFull();
  return draft;
}

void ProgramCore::paintFrame(Stage& stage, const Change* change, double progress, FrameDraft& draft, bool together,
                             Bands wanted) {
  Scene scene;
  scene.wanted = wanted;
  std::optional<Painting> overlay;
  stage.addOverlay(scene, overlay, plates_);
  paint(stage, change, progress, scene, {draft.pixels(), draft.stride(), draft.width(), draft.height()}, together);
}

void ProgramCore::paint(Stage& stage, const Change* change, double progress, Scene& scene, const Target& target, bool together) {
  const Canvas after = stage.canvas(target.width, target.height, change ? zoomAt(change->transition, progress) : 1);
  std::optional<Canvas> before;
  scene.picture = &after;
  if (change) {
    scene.transition = change->transition;
    scene.progress = progress;
    if (!change->startPicture.empty()) {
      const auto* pixels = reinterpret_cast<const uint8_t*>(change->startPicture.data());
      const Image image{pixels, size_t{change->startWidth} * 4, change->startWidth, change->startHeight, true};
      HalvedCopies none;
      before.emplace(target.width, target.height);
      before->lay(Painting(image, 1, none, {.fit = Fit::stretch}, before->area()));
    } else if (change->from) {
      before.emplace(change->from->canvas(target.width, target.height));
    }
    if (before) scene.before = &*before;
  }
  paintScene(scene, target.pixels, target.stride, target.width, target.height, together);
}

/** Keeps what the interrupted change had come to. The overlay is no part of it, as in every transition. */
void ProgramCore::keepStartPicture(Change& change, int64_t lastTime) {
  const std::shared_ptr<Change> interrupted = std::exchange(change.interrupted, nullptr);
  const std::shared_ptr<Stage> from = std::exchange(change.from, nullptr);
  const double progress = interrupted->progressAt(lastTime);
  change.startWidth = from->configuration.width;
  change.startHeight = from->configuration.height;
  change.startPicture.resize(size_t{change.startWidth} * change.startHeight);
  const Target target{reinterpret_cast<uint8_t*>(change.startPicture.data()), size_t{change.startWidth} * 4, change.startWidth,
                      change.startHeight};
  Scene scene;
  paint(*from, progress < 1 ? interrupted.get() : nullptr, progress, scene, target, true);
}

/* ---------------------------------------------------------------- the thread that prepares what comes next */

void ProgramCore::prepare() {
  std::unique_lock guard(lock_);
  while (!stopping_) {
    dropFinished(guard);
    const auto wanted = std::pair(next_, staged_);
    if (std::exchange(lacksSpares_, false)) {
      const Configuration& shown = onAir_->configuration;
      const auto [width, height] = std::pair(shown.width, shown.height);
      guard.unlock();
      output_.keepSpares(width, height, true);
      guard.lock();
    }
    bool isWaiting = false;
    for (const auto& stage : {wanted.first, wanted.second})
      if (stage) isWaiting = !prepareStage(guard, stage) || isWaiting;
    const auto isOver = [&] { return stopping_ || lacksSpares_ || wanted != std::pair(next_, staged_); };
    const int64_t now = nowMicroseconds();
    if (isWaiting) work_.wait_for(guard, std::chrono::microseconds(kShortestPause), isOver);
    else if (staged_) work_.wait_for(guard, std::chrono::microseconds(nextBeat(now, staged_->configuration.rate) - now), isOver);
    // Nobody tells when the last one lets go of what was on air.
    else if (stages_.size() > 1) work_.wait_for(guard, std::chrono::milliseconds(50), isOver);
    else work_.wait(guard, isOver);
  }
}

void ProgramCore::dropFinished(std::unique_lock<std::mutex>& guard) {
  const auto over = std::partition(stages_.begin(), stages_.end(), [](const auto& stage) { return stage.use_count() > 1; });
  std::vector<std::shared_ptr<Stage>> finished(over, stages_.end());
  stages_.erase(over, stages_.end());
  if (finished.empty()) return;
  guard.unlock();
  finished.clear();
  guard.lock();
}

/** False while something is missing. */
bool ProgramCore::prepareStage(std::unique_lock<std::mutex>& guard, const std::shared_ptr<Stage>& stage) {
  const int64_t rate = stage->configuration.rate;
  std::unique_lock own(stage->work, std::try_to_lock);
  if (!own) return false;
  guard.unlock();
  const bool isReady = paintStaged(stage, timeOf(beatAt(nowMicroseconds(), rate), rate));
  own.unlock();
  guard.lock();
  if (!isReady || stage->order == 0) return isReady;
  // Accepted while it was not there yet. A newer one may be on its way already; until then this one shows.
  if (next_ == stage) next_.reset();
  const auto isOlder = [&](const std::shared_ptr<Stage>& other) { return !other || other->order < stage->order; };
  if (isOlder(onAir_) && isOlder(ready_)) ready_ = stage;
  return true;
}

/** Paints its next frame unless it would look the same. False while something is missing. */
bool ProgramCore::paintStaged(const std::shared_ptr<Stage>& stage, int64_t time) {
  if (!stage->refresh(time)) return false;
  stage->prepare(plates_);
  const Look look = stage->look();
  bool shownBefore;
  {
    std::lock_guard guard(lock_);
    // An unchanged picture needs no second frame here, and one that was accepted none at all.
    shownBefore = stage->shown;
    if (stage->order != 0 || (shownBefore && stage->stagedLook == look)) return true;
  }
  output_.keepSpares(stage->configuration.width, stage->configuration.height, /*moves=*/shownBefore);
  FrameDraft draft = beginFrame(*stage, kStaged);
  if (!draft) return false;
  paintFrame(*stage, nullptr, 1, draft, false);
  std::lock_guard guard(lock_);
  if (staged_ != stage) return true;
  const Publishing how{.opaque = true, .channel = kStaged, .tag = stage->configuration.token, .timestamp = time};
  remember(output_.publish(std::move(draft), how), how.tag);
  stage->shown = true;
  stage->stagedLook = look;
  stage->stagedContent = output_.newest(kStaged).content();
  return true;
}

}  // namespace lyr
