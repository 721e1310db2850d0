// The loops themselves. Included by one file for each kind of processor, inside a namespace of its own, and written so that
// the compiler turns them into vector code of that kind: two or four channels at once in one word, no branches.

constexpr uint32_t kTwoChannels = 0x00ff00ff;

/** Four channels of 8 bits, spread so that each can be multiplied by up to 256. */
inline uint64_t spread(uint32_t pixel) { return (pixel & kTwoChannels) | uint64_t{pixel >> 8 & kTwoChannels} << 32; }

inline uint32_t gather(uint64_t spreadPixel) {
  return uint32_t(spreadPixel & kTwoChannels) | uint32_t(spreadPixel >> 32 & kTwoChannels) << 8;
}

inline uint64_t between(uint64_t from, uint64_t to, unsigned weight) {
  return ((from * (256 - weight) + to * weight + 0x0080008000800080) >> 8) & 0x00ff00ff00ff00ff;
}

/** Two channels times 0..255, divided by 255 and rounded, exactly. */
inline uint32_t timesShare(uint32_t channels, uint32_t share) {
  const uint32_t product = channels * share + 0x00800080;
  return ((product + (product >> 8 & kTwoChannels)) >> 8) & kTwoChannels;
}

void mix(uint32_t* target, const uint32_t* from, const uint32_t* to, size_t count, unsigned weight) {
  auto* out = reinterpret_cast<uint8_t*>(target);
  const auto* a = reinterpret_cast<const uint8_t*>(from);
  const auto* b = reinterpret_cast<const uint8_t*>(to);
  const auto toShare = uint16_t(weight), fromShare = uint16_t(256 - weight);
#pragma GCC ivdep
  for (size_t i = 0; i < count * 4; ++i) out[i] = uint8_t(uint16_t(a[i] * fromShare + b[i] * toShare + 128) >> 8);
}

void dim(uint32_t* target, const uint32_t* source, size_t count, unsigned weight) {
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    const uint32_t even = ((source[i] & kTwoChannels) * weight + 0x00800080) >> 8 & kTwoChannels;
    const uint32_t odd = (source[i] >> 8 & kTwoChannels) * weight + 0x00800080;
    target[i] = even | (odd & 0x0000ff00) | 0xff000000;
  }
}

void fade(uint32_t* pixels, size_t count, unsigned weight) {
  auto* channels = reinterpret_cast<uint8_t*>(pixels);
#pragma GCC ivdep
  for (size_t i = 0; i < count * 4; ++i) channels[i] = uint8_t(uint16_t(channels[i] * uint16_t(weight) + 128) >> 8);
}

void over(uint32_t* target, const uint32_t* source, size_t count) {
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    const uint32_t rest = 255 - (source[i] >> 24);
    target[i] = source[i] + (timesShare(target[i] & kTwoChannels, rest) | timesShare(target[i] >> 8 & kTwoChannels, rest) << 8);
  }
}

#ifdef __SSE2__
struct NeighbourShares {
  alignas(16) uint16_t of[256][8];
  constexpr NeighbourShares() : of() {
    for (int right = 0; right < 256; ++right)
      for (int channel = 0; channel < 4; ++channel) of[right][channel] = 256 - right, of[right][channel + 4] = right;
  }
  constexpr const uint16_t* operator[](unsigned right) const { return of[right]; }
};
constexpr NeighbourShares neighbourShares;
#endif

void sample(uint32_t* target, size_t count, const uint8_t* source, size_t stride, Fixed u, Fixed v, Fixed du, Fixed dv) {
  for (size_t i = 0; i < count; ++i, u += du, v += dv) {
    const uint8_t* at = source + size_t(v >> 32) * stride + size_t(u >> 32) * 4;
    const unsigned right = u >> 24 & 255, down = v >> 24 & 255;
#ifdef __SSE2__
    // Two neighbours lie side by side in one register: first mixed with the row below, then with each other.
    const __m128i zero = _mm_setzero_si128(), half = _mm_set1_epi16(128);
    const __m128i upper = _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(at)), zero);
    const __m128i lower = _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(at + stride)), zero);
    const __m128i column = _mm_srli_epi16(
        _mm_add_epi16(_mm_add_epi16(_mm_slli_epi16(upper, 8), half),
                      _mm_mullo_epi16(_mm_sub_epi16(lower, upper), _mm_set1_epi16(short(down)))), 8);
    const __m128i shares = _mm_loadu_si128(reinterpret_cast<const __m128i*>(neighbourShares[right]));
    const __m128i products = _mm_mullo_epi16(column, shares);
    const __m128i pixel = _mm_srli_epi16(_mm_add_epi16(_mm_add_epi16(products, _mm_srli_si128(products, 8)), half), 8);
    target[i] = uint32_t(_mm_cvtsi128_si32(_mm_packus_epi16(pixel, pixel)));
#else
    uint64_t upper, lower;
    std::memcpy(&upper, at, 8);
    std::memcpy(&lower, at + stride, 8);
    const uint64_t first = between(spread(uint32_t(upper)), spread(uint32_t(lower)), down);
    const uint64_t second = between(spread(uint32_t(upper >> 32)), spread(uint32_t(lower >> 32)), down);
    target[i] = gather(between(first, second, right));
#endif
  }
}

void stretch(uint32_t* target, size_t count, const uint32_t* source, Fixed u, Fixed du) {
  size_t i = 0;
#ifdef __AVX2__
  // Two pixels a turn, each from two neighbours that lie side by side.
  const __m256i half = _mm256_set1_epi16(128);
  const auto neighbours = [&](Fixed at) { return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(source + (at >> 32))); };
  const auto shares = [&](Fixed at) { return _mm_load_si128(reinterpret_cast<const __m128i*>(neighbourShares[at >> 24 & 255])); };
  for (; i + 2 <= count; i += 2, u += 2 * du) {
    const __m256i channels = _mm256_cvtepu8_epi16(_mm_unpacklo_epi64(neighbours(u), neighbours(u + du)));
    const __m256i products = _mm256_mullo_epi16(channels, _mm256_set_m128i(shares(u + du), shares(u)));
    const __m256i sums = _mm256_add_epi16(_mm256_add_epi16(products, _mm256_srli_si256(products, 8)), half);
    const __m256i pixels = _mm256_packus_epi16(_mm256_srli_epi16(sums, 8), half);
    target[i] = uint32_t(_mm256_cvtsi256_si32(pixels));
    target[i + 1] = uint32_t(_mm256_extract_epi32(pixels, 4));
  }
#endif
  for (; i < count; ++i, u += du)
    target[i] = gather(between(spread(source[u >> 32]), spread(source[(u >> 32) + 1]), u >> 24 & 255));
}

void halve(uint32_t* target, const uint32_t* upper, const uint32_t* lower, size_t count) {
  size_t i = 0;
#ifdef __AVX2__
  // Eight pixels a turn. Channels of neighbours are laid side by side, for one instruction adds such pairs up.
  const __m256i pairs = _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 4, 1, 5, 2, 6, 3, 7, 8, 12, 9, 13, 10, 14, 11, 15));
  const __m256i ones = _mm256_set1_epi8(1), half = _mm256_set1_epi16(2);
  const auto sums = [&](const uint32_t* row) {
    return _mm256_maddubs_epi16(_mm256_shuffle_epi8(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(row)), pairs), ones);
  };
  const auto means = [&](size_t at) {
    return _mm256_srli_epi16(_mm256_add_epi16(_mm256_add_epi16(sums(upper + at), sums(lower + at)), half), 2);
  };
  for (; i + 8 <= count; i += 8) {
    const __m256i pixels = _mm256_packus_epi16(means(2 * i), means(2 * i + 8));
    // Packing has mingled the two halves of each.
    _mm256_storeu_si256(reinterpret_cast<__m256i*>(target + i), _mm256_permute4x64_epi64(pixels, 0b11011000));
  }
#endif
  for (; i < count; ++i) {
    const uint64_t sum = spread(upper[2 * i]) + spread(upper[2 * i + 1]) + spread(lower[2 * i]) + spread(lower[2 * i + 1]);
    target[i] = gather((sum + 0x0002000200020002) >> 2);
  }
}

void premultiply(uint32_t* pixels, size_t count) {
  for (size_t i = 0; i < count; ++i) {
    const uint32_t alpha = pixels[i] >> 24;
    const uint32_t odd = timesShare(pixels[i] >> 8 & 0xff, alpha);
    pixels[i] = timesShare(pixels[i] & kTwoChannels, alpha) | odd << 8 | alpha << 24;
  }
}

void swap(uint32_t* target, const uint32_t* source, size_t count) {
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i)
    target[i] = 0xff000000 | (source[i] & 0x0000ff00) | (source[i] >> 16 & 0xff) | (source[i] & 0xff) << 16;
}

void luma(uint8_t* target, const uint32_t* source, size_t count) {
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    const uint32_t blue = source[i] & 0xff, green = source[i] >> 8 & 0xff, red = source[i] >> 16 & 0xff;
    target[i] = uint8_t((11966 * red + 40254 * green + 4064 * blue + (16 << 16) + 32768) >> 16);
  }
}

void chroma(uint8_t* blue, uint8_t* red, const uint32_t* upper, const uint32_t* lower, size_t count) {
#pragma GCC ivdep
  for (size_t i = 0; i < count; ++i) {
    // Sums of four pixels, blue and red in one word.
    const uint32_t sides = (upper[2 * i] & kTwoChannels) + (upper[2 * i + 1] & kTwoChannels) + (lower[2 * i] & kTwoChannels) +
                           (lower[2 * i + 1] & kTwoChannels);
    const int32_t g = int32_t((upper[2 * i] >> 8 & 0xff) + (upper[2 * i + 1] >> 8 & 0xff) + (lower[2 * i] >> 8 & 0xff) +
                              (lower[2 * i + 1] >> 8 & 0xff));
    const int32_t b = int32_t(sides & 0xffff), r = int32_t(sides >> 16);
    constexpr int32_t middle = (128 << 18) + (1 << 17);
    blue[i] = uint8_t((28784 * b - 6596 * r - 22188 * g + middle) >> 18);
    red[i] = uint8_t((28784 * r - 26145 * g - 2639 * b + middle) >> 18);
  }
}
