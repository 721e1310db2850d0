#pragma once

#include <memory>

#include "page-lane.h"
#include "sound-source.h"

namespace lyr {

/**
 * A song that a page plays by itself. Whenever the machine stands still the page's mixer loses time, and a device does not: then
 * short pieces are heard twice, where the waves are alike, until there is as much in store as before.
 */
class SongSound : public SoundSource {
 public:
  explicit SongSound(std::unique_ptr<PageLane> lane) : lane_(std::move(lane)) {}

  const SoundRing& ring() const override { return ring_; }
  void check() override {}
  void fetch() override;
  bool hasPicture() const override { return false; }
  double lead() const override;

 private:
  bool join(int lack, uint32_t waiting);
  void put(const float* samples, uint32_t frames);

  const std::unique_ptr<PageLane> lane_;
  SoundRing ring_;
  SoundState state_;
  /** As the page counts its frames: how many there were, and the next one to be heard. */
  uint32_t there_ = 0;
  uint32_t next_ = 0;
  /** The earliest that sound has come since the last look, in microseconds before it is due. */
  double earliest_ = 0;
  int64_t nextLook_ = 0;
  /** Frames that are missing in store, or too much there. */
  int lack_ = 0;
};

}  // namespace lyr
