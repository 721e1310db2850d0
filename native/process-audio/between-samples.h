#pragma once

namespace lyr {

/** Frames around a place that count for it. */
constexpr int kReach = 16;

/**
 * Reads two channels between their samples without losing the treble, which a straight line between them would do, another part of
 * it at every place. `frames` begins `kReach - 1` frames before the one that the place follows by `fraction`. The page's side stands
 * in apps/desktop/renderer/audio/graph/between-samples.ts.
 */
void readBetween(const float* frames, double fraction, float* left, float* right);

}  // namespace lyr
