#include "stream-clock.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "pool/clock.h"

namespace lyr {
namespace {

/** No device is so wrong about itself: it is another one, or has stood still. What was before says nothing any more. */
constexpr double kJump = 10'000;
constexpr int64_t kPatience = 300'000;
/** No answer lies unread for so long: somebody has set the calendar meanwhile. */
constexpr double kLongestWay = 1e6;

}  // namespace

bool StreamClock::isCurrent() const { return known_ && nowMicroseconds() - learned_ < kPatience; }

void StreamClock::learn(const pa_timing_info& info) {
  // The library tells times of the calendar.
  const double ago = double(nowMicroseconds(CLOCK_REALTIME)) - (info.timestamp.tv_sec * 1e6 + info.timestamp.tv_usec);
  if (std::abs(ago) > kLongestWay) return;
  learned_ = nowMicroseconds();
  const double taken = double(learned_) - ago - double(info.read_index) / (2 * sizeof(float)) * 1e6 / kRate;
  looks_.push_back({taken + double(info.sink_usec), taken});
  if (looks_.size() > kMost) looks_.pop_front();
  if (looks_.size() > kNewest && std::abs(middleOf(kNewest) - middleOf(looks_.size())) > kJump)
    looks_.erase(looks_.begin(), looks_.end() - kNewest);
  known_ |= looks_.size() >= kFirst;
  heard_ = middleOf(looks_.size());
  taken_ = std::ranges::min_element(looks_, {}, &Look::taken)->taken;
}

double StreamClock::middleOf(size_t newest) const {
  std::vector<double> values;
  for (auto look = looks_.end() - ptrdiff_t(newest); look != looks_.end(); ++look) values.push_back(look->heard);
  const auto middle = values.begin() + ptrdiff_t(newest / 2);
  std::ranges::nth_element(values, middle);
  return *middle;
}

}  // namespace lyr
