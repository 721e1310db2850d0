export interface FrameRate {
  readonly numerator: number
  readonly denominator: number
}

const DEFAULT: FrameRate = Object.freeze({ numerator: 30, denominator: 1 })

/** Reads "30000/1001" or a whole number. Whatever is no rate from 1 to 240 frames a second counts as 30. */
export function videoFrameRate(value: unknown): FrameRate {
  const match = /^(\d+)(?:\/(\d+))?$/.exec(String(value))
  const numerator = Number(match?.[1])
  const denominator = Number(match?.[2] ?? 1)
  const usable = Number.isSafeInteger(numerator) && Number.isSafeInteger(denominator) && denominator > 0
  const rate = numerator / denominator
  return usable && rate >= 1 && rate <= 240 ? { numerator, denominator } : DEFAULT
}
