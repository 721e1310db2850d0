#include "stage.h"

#include <algorithm>

namespace lyr {
namespace {

/** An overlay that can't be read any more must not keep the program from changing. */
constexpr int64_t kOverlayPatience = 500'000;
/** Pictures that come faster than this after one another are a movement. */
constexpr int64_t kMovement = 250'000;
constexpr int64_t kSecond = 1'000'000;
/** Further behind than so many pictures, lips and sound are seen to part. */
constexpr uint64_t kMostLag = 2;

}  // namespace

std::shared_ptr<Plate> SharedPlate::of(const FrameLease& overlay, uint32_t width, uint32_t height) {
  std::shared_ptr<Plate> plate;
  {
    std::lock_guard guard(lock_);
    plate = last_.lock();
  }
  if (plate && plate->fits(overlay.identity(), width, height)) return plate;
  plate = std::make_shared<Plate>(imageOf(overlay), overlay.identity(), width, height);
  std::lock_guard guard(lock_);
  last_ = plate;
  return plate;
}

Stage::Stage(const Configuration& given) : configuration(given) {
  for (const Layer& layer : configuration.layers)
    if (!layer.provider.empty()) sources_.push_back(std::make_unique<Source>(layer));
  if (!given.overlay.empty()) overlay_ = FrameReader(given.overlay);
}

void Stage::Source::take(FrameLease newer, int64_t time) {
  if (!newer) return;
  moves = moves || (frame && time - takenAt < kMovement);
  takenAt = time;
  frame = std::move(newer);
}

void Stage::Source::refresh(int64_t time) {
  // Starts with the newest picture, then lets itself fall one behind, so that trembling clocks neither skip nor repeat.
  const unsigned behind = !frame ? 0 : layer.everyPicture ? kMaxHistory : 1;
  const uint64_t last = (waiting.empty() ? frame : waiting.back().picture).generation();
  if (FrameLease newer = reader.acquire(last, behind)) waiting.push_back({frame ? time + layer.delay : time, std::move(newer)});
  while (!waiting.empty() && waiting.front().due <= time) {
    take(std::move(waiting.front().picture), time);
    waiting.erase(waiting.begin());
  }
  if (layer.everyPicture) catchUp(time);
  ended = reader.hasEnded();
}

/**
 * A hiccup of the source or of the machine leaves it behind for good, and lips and sound apart: then one picture is left out
 * after the other, quickly as long as anybody can see that it is late.
 */
void Stage::Source::catchUp(int64_t time) {
  const uint64_t lag = reader.lag();
  leastLag = std::min(leastLag, lag);
  if (lag <= kMostLag) closeAt = time;
  const bool isLate = time - closeAt > kSecond / 10;
  if (!isLate && time - lagSince < kSecond) return;
  if (leastLag > 1 || isLate) take(reader.acquire(frame.generation(), kMaxHistory), time);
  leastLag = UINT64_MAX;
  lagSince = closeAt = time;
}

bool Stage::refresh(int64_t time) {
  for (const auto& source : sources_) source->refresh(time);
  const bool complete = std::ranges::all_of(sources_, [](const auto& source) { return bool(source->frame); });
  if (configuration.overlay.empty()) return complete;
  if (!overlayFrame_ || configuration.liveOverlay)
    if (FrameLease newer = overlay_.newest(overlayFrame_.generation())) overlayFrame_ = std::move(newer);
  if (!waitingSince_) waitingSince_ = time;
  return complete && (overlayFrame_ || time - waitingSince_ > kOverlayPatience);
}

const Stage::Source* Stage::counterpart(const Source& source, const Stage& other) const {
  const auto found = std::ranges::find_if(other.sources_, [&](const auto& candidate) {
    return candidate->layer.id == source.layer.id && candidate->layer.provider == source.layer.provider;
  });
  return found == other.sources_.end() ? nullptr : found->get();
}

void Stage::continueFrom(const Stage& before) {
  for (const auto& source : sources_) {
    const Source* const same = counterpart(*source, before);
    if (!same || !same->frame) continue;
    source->frame = same->frame.share();
    source->waiting.clear();
    for (const auto& [due, picture] : same->waiting) source->waiting.push_back({due, picture.share()});
  }
}

bool Stage::wouldJump(const Look& mine, const Stage& other, const Look& theirs) const {
  for (size_t i = 0; i < sources_.size(); ++i) {
    const Source* const same = counterpart(*sources_[i], other);
    if (!same) continue;
    if (theirs.empty()) return true;
    const auto place = std::ranges::find(other.sources_, same, [](const auto& source) { return source.get(); });
    if (theirs.at(size_t(place - other.sources_.begin())) != mine.at(i)) return true;
  }
  return false;
}

void Stage::prepare(SharedPlate& plates) {
  if (overlayFrame_ && !configuration.liveOverlay) plate_ = plates.of(overlayFrame_, configuration.width, configuration.height);
  // Turned pictures that are shrunk need smaller copies.
  canvas(configuration.width, configuration.height);
}

Look Stage::look() const {
  Look look;
  for (const auto& source : sources_) look.push_back(source->frame ? source->frame.identity() : 0);
  look.push_back(overlayFrame_ ? overlayFrame_.identity() : 0);
  return look;
}

Bands Stage::changesSince(const Look& shown) const {
  const Look now = look();
  const bool onlyOverlay = now.size() == shown.size() && std::equal(now.begin(), now.end() - 1, shown.begin());
  // One of another size is stretched, and its bands are not those of the frame.
  if (!onlyOverlay || !overlayFrame_ || overlayFrame_.height() != configuration.height) return kAllBands;
  return overlayFrame_.changesSince(shown.back());
}

Canvas Stage::canvas(uint32_t width, uint32_t height, double zoom) {
  Canvas canvas(width, height, zoom);
  // What lies in each layer that is a composition.
  std::vector<Area> areas;
  auto source = sources_.begin();
  for (const Layer& layer : configuration.layers) {
    const Area window = (layer.within < 0 ? canvas.area() : areas.at(size_t(layer.within))).window(layer.box);
    areas.push_back(window);
    if (layer.provider.empty()) {
      areas.back() = window.composition(layer.placement);
      canvas.lay(Painting(window, layer.placement.background));
      canvas.lay(Painting(areas.back(), layer.canvas));
      continue;
    }
    const FrameLease& frame = (*source)->frame;
    if (frame)
      canvas.lay(Painting(imageOf(frame), frame.identity(), (*source)->copies, layer.placement, window, layer.opacity));
    ++source;
  }
  return canvas;
}

void Stage::addOverlay(Scene& scene, std::optional<Painting>& painting, SharedPlate& plates) {
  if (!overlayFrame_) return;
  const auto [width, height] = std::pair(configuration.width, configuration.height);
  if (configuration.liveOverlay) {
    scene.overlay = &painting.emplace(imageOf(overlayFrame_), overlayFrame_.identity(), overlayCopies_,
                                      Placement{.fit = Fit::stretch}, false, width, height);
    return;
  }
  if (!plate_ || !plate_->fits(overlayFrame_.identity(), width, height)) plate_ = plates.of(overlayFrame_, width, height);
  scene.plate = plate_.get();
}

std::vector<SourceReport> Stage::report(int64_t now) const {
  std::vector<SourceReport> reports;
  for (const auto& source : sources_) {
    const int64_t takenAt = source->takenAt;
    const int64_t age = takenAt ? std::max<int64_t>(0, now - takenAt) : 0;
    const SourceState state = source->ended     ? SourceState::ended
                              : !takenAt        ? SourceState::waiting
                              : !source->moves  ? SourceState::still
                              : age < kSecond   ? SourceState::live
                                                : SourceState::silent;
    reports.push_back({source->layer.id, source->layer.provider, state, age});
  }
  return reports;
}

}  // namespace lyr
