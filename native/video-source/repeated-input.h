#pragma once

#include <optional>
#include <string>

namespace lyr {

struct RepeatedInput {
  /** The same as libmpv understands it: the file again and again, without a seam. */
  std::string address;
  /** Seconds that all repetitions last together. */
  double length = 0;
};

/**
 * Reads "edl://!lyr_repeat;%<bytes>%<file>,0,<seconds>", an input that repeats a file without end. Nothing when the address
 * is something else; throws when it begins like one and is none.
 */
std::optional<RepeatedInput> readRepeatedInput(const std::string& address);

}  // namespace lyr
