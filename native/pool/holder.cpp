#include "holder.h"

#include <sys/prctl.h>
#include <unistd.h>

#include <cstring>

#include "clock.h"
#include "run.h"

namespace lyr {

Holder::Holder(std::shared_ptr<Segment> segment, unsigned limit) : segment_(std::move(segment)), limit_(limit) {
  for (Seat& seat : segment_->header().seats) {
    uint32_t nobody = 0;
    if (!seat.member.compare_exchange_strong(nobody, Run::current().member() + 1)) continue;
    seat_ = &seat;
    break;
  }
  std::array<uint64_t, 2> name{};
  prctl(PR_GET_NAME, name.data());
  for (unsigned i = 0; i < name.size(); ++i) seat_->name[i] = name[i];
  seat_->limit = limit;
  seat_->held = 0;
  seat_->refused = 0;
  seat_->takenAt = 0;
  // Last: now the rest means something.
  seat_->process = uint32_t(getpid());
}

Holder::~Holder() {
  seat_->process = 0;
  seat_->member = 0;
}

bool Holder::take(unsigned slot) {
  std::lock_guard guard(lock_);
  if (leases_[slot] == 0 && isFull()) {
    ++seat_->refused;
    return false;
  }
  if (!segment_->pin(slot)) return false;
  if (leases_[slot]++ == 0) ++seat_->held;
  seat_->takenAt = nowMicroseconds();
  return true;
}

void Holder::giveBack(unsigned slot) {
  std::lock_guard guard(lock_);
  if (--leases_[slot] == 0) --seat_->held;
  segment_->unpin(slot);
}

}  // namespace lyr
