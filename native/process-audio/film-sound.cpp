#include "film-sound.h"

#include "node/background.h"
#include "pool/clock.h"
#include "sound/process.h"

namespace lyr {

void FilmSound::check() {
  if (sound_->mute) throw CodedError("FILM_SOUND_UNAVAILABLE", "Видео идёт без звука: его звуковой выход не открылся.");
  const int64_t now = nowMicroseconds();
  if (now < nextLook_) return;
  nextLook_ = now + 200'000;
  if (startOf(process_) != sound_->startedAt) throw CodedError("AUDIO_PROCESS_EXITED", "Видеопроцесс завершился.");
}

}  // namespace lyr
