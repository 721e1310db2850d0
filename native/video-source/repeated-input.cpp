#include "repeated-input.h"

#include <charconv>
#include <stdexcept>

namespace lyr {
namespace {

constexpr char kHeader[] = "edl://!lyr_repeat;";
/** Many more of them make libmpv slow with every frame. Its jump back after the last one costs three frames. */
constexpr int kRepetitions = 4000;

}  // namespace

std::optional<RepeatedInput> readRepeatedInput(const std::string& address) {
  if (!address.starts_with(kHeader)) return {};
  const std::string segment = address.substr(sizeof kHeader - 1);
  if (!segment.starts_with('%')) throw std::invalid_argument("VIDEO_REPEAT_INVALID");
  const char* const end = segment.data() + segment.size();
  size_t nameBytes = 0;
  double seconds = 0;
  const auto [afterLength, lengthError] = std::from_chars(segment.data() + 1, end, nameBytes);
  const size_t nameEnd = afterLength - segment.data() + 1 + nameBytes;
  const bool named = lengthError == std::errc() && *afterLength == '%' && nameBytes < segment.size() &&
                     segment.compare(nameEnd < segment.size() ? nameEnd : 0, 3, ",0,") == 0;
  if (!named || std::from_chars(segment.data() + nameEnd + 3, end, seconds).ptr != end || !(seconds > 0))
    throw std::invalid_argument("VIDEO_REPEAT_INVALID");
  RepeatedInput repeated{"edl://", kRepetitions * seconds};
  for (int i = 0; i < kRepetitions; ++i) repeated.address += segment + ';';
  return repeated;
}

}  // namespace lyr
