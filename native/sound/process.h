#pragma once

#include <cstdint>

namespace lyr {

/** Tells a process from a later one with the same id. 0 when there is none. */
uint64_t startOf(int process);
/** 0 when there is none. */
int parentOf(int process);

}  // namespace lyr
