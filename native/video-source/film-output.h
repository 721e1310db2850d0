#pragma once

#include <string>
#include <utility>
#include <vector>

namespace lyr {

/**
 * An output of the player's own: it takes the sound, says when each sample is due, and plays nothing. What comes out lies in
 * this process's `DecoderSound`. The player keeps picture and sound in step by it as by a sound card.
 *
 * To be called before the player is made: answers the options that lead it here.
 */
std::vector<std::pair<const char*, const char*>> openFilmOutput();

}  // namespace lyr
