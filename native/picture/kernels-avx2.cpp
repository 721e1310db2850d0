// Compiled with -mavx2. Nothing but the loops may stand here: other code could end up in the program in this form.
#ifdef __SSE2__
#include <immintrin.h>
#endif

#include <cstring>

#include "kernels.h"

#ifdef __x86_64__
namespace lyr::avx2 {
#include "kernel-loops.h"
const Kernels table = {mix, dim, fade, over, sample, stretch, halve, premultiply, swap, luma, chroma, "AVX2"};
}  // namespace lyr::avx2
#endif
