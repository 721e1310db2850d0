#pragma once

#include <memory>

#include "sound-source.h"
#include "sound/decoder-sound.h"

namespace lyr {

/** The sound of a film, out of its decoder's own memory. Nobody ever hears a decoder directly. */
class FilmSound : public SoundSource {
 public:
  FilmSound(int process, std::shared_ptr<const DecoderSound> sound) : process_(process), sound_(std::move(sound)) {}

  const SoundRing& ring() const override { return sound_->ring; }
  void check() override;

 private:
  const int process_;
  const std::shared_ptr<const DecoderSound> sound_;
  int64_t nextLook_ = 0;
};

}  // namespace lyr
