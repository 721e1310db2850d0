#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <utility>

#include "holder.h"
#include "segment.h"

namespace lyr {

/** Names one picture in shared memory for as long as somebody holds it. Plain data: it may cross processes. */
struct Surface {
  std::string provider;
  uint32_t slot = 0;
  uint64_t content = 0;
};

/** A held picture: BGRA, 8 bit, rows top down, alpha premultiplied. Its pixels do not change until the lease is gone. */
class FrameLease {
 public:
  FrameLease() = default;
  /** Takes over one pin of the slot, which belongs to `holder` if there is one. */
  FrameLease(std::shared_ptr<Segment> segment, unsigned slot, uint64_t generation, uint64_t tag, int64_t timestamp,
             std::shared_ptr<Holder> holder = nullptr)
      : segment_(std::move(segment)),
        holder_(std::move(holder)),
        slot_(slot),
        generation_(generation),
        tag_(tag),
        timestamp_(timestamp) {
    picture_ = segment_->header().slots[slot].picture;
  }
  FrameLease(FrameLease&& other) noexcept { *this = std::move(other); }
  FrameLease& operator=(FrameLease&& other) noexcept {
    if (this == &other) return *this;
    release();
    segment_ = std::move(other.segment_);
    holder_ = std::move(other.holder_);
    slot_ = other.slot_;
    picture_ = other.picture_;
    generation_ = other.generation_;
    tag_ = other.tag_;
    timestamp_ = other.timestamp_;
    return *this;
  }
  ~FrameLease() { release(); }

  /** Holds the picture that a surface names. Empty when it is gone. */
  static FrameLease of(const Surface& surface);

  explicit operator bool() const { return segment_ != nullptr; }
  void release() {
    if (holder_) holder_->giveBack(slot_);
    else if (segment_) segment_->unpin(slot_);
    holder_.reset();
    segment_.reset();
  }
  /** A second lease of the same picture. */
  FrameLease share() const;

  const uint8_t* pixels() const { return segment_->pixels(slot_); }
  const uint8_t* row(uint32_t y) const { return pixels() + size_t{y} * picture_.stride; }
  uint32_t width() const { return picture_.width; }
  uint32_t height() const { return picture_.height; }
  uint32_t stride() const { return picture_.stride; }
  bool opaque() const { return picture_.opaque != 0; }
  /** Smaller copies behind it. */
  uint32_t halves() const { return picture_.halves; }
  /** Equal provider and content mean equal pixels. */
  uint64_t content() const { return picture_.content; }
  /** The same for all providers together, for whoever keeps something made of the pixels. */
  uint64_t identity() const { return std::hash<std::string>{}(segment_->name()) + picture_.content; }
  /** Where it may differ from the picture of that identity. */
  Bands changesSince(uint64_t former) const {
    return segment_->difference(picture_.content - (identity() - former), picture_.content);
  }
  /** Rises with every publication, also when the same picture is shown again. */
  uint64_t generation() const { return generation_; }
  /** What the producer wrote on the publication. */
  uint64_t tag() const { return tag_; }
  /** Microseconds of the clock in clock.h. */
  int64_t timestamp() const { return timestamp_; }
  /** The memory that holds it, with all others of its provider. */
  const std::shared_ptr<Segment>& segment() const { return segment_; }
  Surface surface() const { return {segment_->name(), slot_, picture_.content}; }

 private:
  friend class FrameProvider;
  friend class FrameReader;

  /** False when the description of the picture does not fit its slot: it was written by another process. */
  bool sound() const {
    return fitsSlot(picture_.width, picture_.height) && picture_.stride == strideOf(picture_.width) &&
           picture_.halves <= kMaxHalves && bytesOf(picture_.width, picture_.height, picture_.halves) <= kSlotBytes;
  }

  std::shared_ptr<Segment> segment_;
  std::shared_ptr<Holder> holder_;
  uint32_t slot_ = 0;
  Picture picture_;
  uint64_t generation_ = 0;
  uint64_t tag_ = 0;
  int64_t timestamp_ = 0;
};

}  // namespace lyr
