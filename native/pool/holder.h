#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <mutex>

#include "segment.h"

namespace lyr {

/** So many different pictures of one provider a reader may hold: whoever forgets to let go costs nobody else a picture. */
constexpr unsigned kUsualLimit = 5;

/** One reader's place at a provider, where everybody sees what it holds. Stays until its last picture is back. */
class Holder {
 public:
  Holder(std::shared_ptr<Segment> segment, unsigned limit);
  ~Holder();
  Holder(const Holder&) = delete;
  Holder& operator=(const Holder&) = delete;

  /** Keeps the slot from being written. False while it is, and for one picture too many. */
  bool take(unsigned slot);
  void giveBack(unsigned slot);
  bool holdsAny() const { return seat_->held != 0; }
  /** It gets no further picture until it lets one go. */
  bool isFull() const { return seat_->held >= limit_; }

 private:
  const std::shared_ptr<Segment> segment_;
  const unsigned limit_;
  /** When every seat is taken: works as well, only nobody sees it. */
  Seat unseen_{};
  Seat* seat_ = &unseen_;
  std::mutex lock_;
  std::array<uint32_t, kMaxSlots> leases_{};
};

}  // namespace lyr
