#pragma once

#include <cstdio>
#include <cstdlib>

/** Ends the test program: with threads and processes at work there is no going on after a broken promise. */
#define CHECK(condition)                                                              \
  do {                                                                                \
    if (!(condition)) {                                                               \
      std::fprintf(stderr, "%s:%d: not true: %s\n", __FILE__, __LINE__, #condition); \
      std::_Exit(1);                                                                  \
    }                                                                                 \
  } while (0)
