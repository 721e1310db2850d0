#include "repeated-input.h"

#include <charconv>
#include <stdexcept>

namespace lyr {
namespace {

constexpr char kHeader[] = "edl://!lyr_repeat;";
/** Many more of them make libmpv slow with every frame. Its jump back after the last one costs three frames. */
constexpr int kRepetitions = 4000;
/** Seconds. Whoever begins sooner has hardly any pictures to go through first. */
constexpr double kBeginning = 0.1;

}  // namespace

std::optional<RepeatedInput> readRepeatedInput(const std::string& address) {
  if (!address.starts_with(kHeader)) return {};
  const std::string segment = address.substr(sizeof kHeader - 1);
  if (!segment.starts_with('%')) throw std::invalid_argument("VIDEO_REPEAT_INVALID");
  const char* const end = segment.data() + segment.size();
  size_t nameBytes = 0;
  const auto [afterLength, lengthError] = std::from_chars(segment.data() + 1, end, nameBytes);
  const bool named = lengthError == std::errc() && afterLength < end && *afterLength == '%' && nameBytes < size_t(end - afterLength);
  const char* place = named ? afterLength + 1 + nameBytes : end;
  const auto readNumber = [&] {
    double number = -1;
    if (place < end && *place == ',') place = std::from_chars(place + 1, end, number).ptr;
    return number;
  };
  const double start = readNumber(), seconds = readNumber();
  if (place != end || !(start >= 0) || !(seconds > 0)) throw std::invalid_argument("VIDEO_REPEAT_INVALID");
  RepeatedInput repeated{"edl://", kRepetitions * seconds, start > kBeginning};
  for (int i = 0; i < kRepetitions; ++i) repeated.address += segment + ';';
  return repeated;
}

}  // namespace lyr
