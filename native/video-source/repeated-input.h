#pragma once

#include <optional>
#include <string>

namespace lyr {

struct RepeatedInput {
  /** The same as libmpv understands it: that part again and again, without a seam. */
  std::string address;
  /** Seconds that all repetitions last together. */
  double length = 0;
  /** It begins amidst the file. */
  bool isPart = false;
};

/**
 * Reads "edl://!lyr_repeat;%<bytes>%<file>,<start>,<seconds>", an input that repeats a part of a file without end. Nothing
 * when the address is something else; throws when it begins like one and is none.
 */
std::optional<RepeatedInput> readRepeatedInput(const std::string& address);

}  // namespace lyr
