#pragma once

#include <pulse/pulseaudio.h>

namespace lyr {

/**
 * Servers begin a program's next sound as its last one was left: silent, or on another device. What the keepers do to the sound of
 * the studio's browsers must not last like that. Once for each connection.
 */
void leaveNoTrace(pa_context* context);

}  // namespace lyr
