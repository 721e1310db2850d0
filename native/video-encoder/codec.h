#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <vector>

namespace lyr {

struct EncoderProfile {
  uint32_t width = 0;
  uint32_t height = 0;
  uint32_t fps = 0;
  uint32_t kilobits = 0;
  double secondsBetweenKeys = 2;
  /** A stream would rather come back with a smaller profile than go on jerking; a recording goes on whatever happens. */
  bool live = false;
  bool hevc = false;

  int framesBetweenKeys() const { return secondsBetweenKeys * fps < 1 ? 1 : int(secondsBetweenKeys * fps + 0.5); }
};

/** One access unit, each of its parts behind its length in four bytes. */
struct AccessUnit {
  std::vector<uint8_t> bytes;
  int64_t place = 0;
  bool key = false;
};

/** Makes video of pictures. Used by one thread at a time. */
class Codec {
 public:
  virtual ~Codec() = default;
  /** The record by which a decoder is set up. */
  virtual std::vector<uint8_t> description() = 0;
  /**
   * `planes`: brightness, then both colour differences at half the resolution; without them what is still held back. Places
   * rise. Nothing when nothing came out; throws when the codec has failed.
   */
  virtual std::optional<AccessUnit> encode(const uint8_t* planes, int64_t place, bool key) = 0;
  /** From the next picture on. Without effect where a codec keeps the rate it began with. */
  virtual void setKilobits(uint32_t) {}
};

/** Nothing when the codec can't have this profile. */
std::unique_ptr<Codec> openH264(const EncoderProfile& profile);
std::unique_ptr<Codec> openHevc(const EncoderProfile& profile);

/** How many threads may work on one picture. */
int codecThreads(const EncoderProfile& profile);

}  // namespace lyr
