#include "kernels.h"

#ifdef __SSE2__
#include <immintrin.h>
#endif

#include <cstring>

namespace lyr {

namespace plain {
#include "kernel-loops.h"
const Kernels table = {mix, dim, fade, over, sample, stretch, halve, premultiply, swap, luma, chroma, "portable"};
}  // namespace plain

const Kernels& kernels() {
#ifdef __x86_64__
  static const Kernels& best = __builtin_cpu_supports("avx2") ? avx2::table : plain::table;
  return best;
#else
  return plain::table;
#endif
}

}  // namespace lyr
