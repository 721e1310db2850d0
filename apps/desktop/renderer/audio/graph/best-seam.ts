/** Frames that are compared: one place fades into the other in them. */
export const SEAM = 384
/** To begin with, only every so many of them count. Few periods of a tone have this length. */
const STRIDE = 7

/** How alike the sound is at two places, from -1 to 1. The size of the rings is a power of two. */
function likeness(rings: readonly Float32Array[], one: number, other: number, stride: number): number {
  let product = 0
  let here = 0
  let there = 0
  for (const ring of rings) {
    const last = ring.length - 1
    for (let frame = 0; frame < SEAM; frame += stride) {
      const a = ring[(one + frame) & last] ?? 0
      const b = ring[(other + frame) & last] ?? 0
      product += a * b
      here += a * a
      there += b * b
    }
  }
  return product / (Math.max(here, there) + 1e-9)
}

/**
 * Sound can go on from another place, and nobody hears it, where the waves are alike. Answers how many frames away from `at` that
 * is the most, from `nearest` to `farthest`.
 */
export function findSeam(rings: readonly Float32Array[], at: number, nearest: number, farthest: number): number {
  const start = Math.round(at)
  let best = 0
  let most = -Infinity
  for (let distance = Math.ceil(nearest); distance <= farthest; ++distance) {
    const found = likeness(rings, start, start + distance, STRIDE)
    if (found > most) [best, most] = [distance, found]
  }
  // The waves of a high tone fit between two frames.
  const exact = (distance: number) => likeness(rings, start, start + distance, 1)
  const before = exact(best - 1)
  const after = exact(best + 1)
  const bend = before - 2 * exact(best) + after
  return best + (bend < 0 ? Math.min(0.5, Math.max(-0.5, (before - after) / (2 * bend))) : 0)
}
