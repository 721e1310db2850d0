#pragma once

#include <pulse/pulseaudio.h>

namespace lyr {

/** For what the sound server has to do while nobody waits for the end of it. */
inline void begin(pa_operation* operation) {
  if (operation) pa_operation_unref(operation);
}

}  // namespace lyr
