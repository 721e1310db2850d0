#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace lyr {

/** An output that plays on some channels of a device and leaves all its others silent. */
struct ChannelOutput {
  std::string name;
  /** What lists of outputs call it. */
  std::string title;
};

/**
 * Browsers take every device for one of two channels. `device` is called as lists of outputs call it, empty for the usual one;
 * `twin` counts those of the same name. Channels count from 1. Answers nothing for a device that has no more than two, and throws
 * when it has too few. The output ends with its device.
 */
ChannelOutput openChannels(const std::string& device, uint32_t twin, const std::vector<uint32_t>& channels);

struct UsualOutput {
  /** As lists of outputs call it; empty when nobody can tell. */
  std::string title;
  /** Counts those of the same name, from 0. */
  uint32_t twin = 0;
};

/** The output that the system chooses. */
UsualOutput usualOutput();

void closeChannels(const std::string& name);

}  // namespace lyr
