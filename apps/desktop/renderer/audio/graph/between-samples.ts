/** Frames around a place that count for it. */
export const REACH = 16
const TAPS = REACH * 2
/** Places between two frames that are worked out beforehand; what lies between those is blended. */
const PLACES = 256
const SHARPNESS = 9

function bessel(x: number): number {
  let [sum, term] = [1, 1]
  for (let n = 1; term > sum * 1e-12; ++n) sum += term *= (x / (2 * n)) ** 2
  return sum
}

function weightOf(distance: number): number {
  if (Math.abs(distance) >= REACH) return 0
  const wave = distance === 0 ? 1 : Math.sin(Math.PI * distance) / (Math.PI * distance)
  return (wave * bessel(SHARPNESS * Math.sqrt(1 - (distance / REACH) ** 2))) / bessel(SHARPNESS)
}

function weightsOf(fraction: number): readonly number[] {
  const weights = Array.from({ length: TAPS }, (_, tap) => weightOf(tap - REACH + 1 - fraction))
  const sum = weights.reduce((all, weight) => all + weight, 0)
  return weights.map((weight) => weight / sum)
}

/** Worked out once, before anything plays: the audio thread has no time for it later. */
const table = Float32Array.from(Array.from({ length: PLACES + 1 }, (_, place) => weightsOf(place / PLACES)).flat())

/**
 * Reads sound between its samples without losing the treble, which a straight line between them would do, another part of it at
 * every place. Answers the weights of the frames from `REACH - 1` before a place to `REACH` behind it.
 */
export function createWeights(): (fraction: number) => Float32Array {
  const weights = new Float32Array(TAPS)
  return (fraction) => {
    const place = Math.floor(fraction * PLACES)
    const part = fraction * PLACES - place
    const at = place * TAPS
    for (let tap = 0; tap < TAPS; ++tap) {
      const here = table[at + tap] ?? 0
      weights[tap] = here + ((table[at + TAPS + tap] ?? here) - here) * part
    }
    return weights
  }
}
