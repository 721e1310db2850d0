#include "frame-lease.h"

namespace lyr {

FrameLease FrameLease::of(const Surface& surface) {
  std::shared_ptr<Segment> segment = Segment::open(surface.provider);
  if (!segment || surface.slot >= segment->slotCount() || !segment->pin(surface.slot)) return {};
  FrameLease lease(std::move(segment), surface.slot, 0, 0, 0);
  return lease.sound() && lease.content() == surface.content ? std::move(lease) : FrameLease();
}

FrameLease FrameLease::share() const {
  if (!segment_) return {};
  // A slot that is held already can't be in writing, nor is it one picture too many.
  holder_ ? holder_->take(slot_) : segment_->pin(slot_);
  return {segment_, slot_, generation_, tag_, timestamp_, holder_};
}

}  // namespace lyr
