import type { StreamProfile } from '#contracts/stream/stream-profile.ts'

/** Why a stream runs at less than it was set to. */
export type LoweringReason = 'network' | 'encoder'

/** Longer and shorter side of the pictures that a stream falls back to. */
const SMALLER_PICTURES = [
  [1280, 720],
  [854, 480],
  [640, 360],
] as const
const SMALLEST = { width: 320, height: 180 }
const HALF_RATE: Partial<Record<number, 25 | 30>> = { 50: 25, 60: 30 }

const toSteps = (kbps: number): number => 50 * Math.round(kbps / 50)
const toEven = (side: number): number => Math.max(2, 2 * Math.round(side / 2))

/** The picture's format: what can't change without a new session. */
export const isSameFormat = (one: StreamProfile, other: StreamProfile): boolean =>
  one.fps === other.fps && one.width === other.width && one.height === other.height

export const isSameQuality = (one: StreamProfile, other: StreamProfile): boolean =>
  isSameFormat(one, other) && one.videoBitrateKbps === other.videoBitrateKbps

/** Half the frames first, then a smaller picture. Nothing when there is no smaller one. */
function lowerFormat(profile: StreamProfile): StreamProfile | undefined {
  const { width, height, fps } = profile
  const halfRate = HALF_RATE[fps]
  if (halfRate) return { ...profile, fps: halfRate }

  const [longer, shorter] = [Math.max(width, height), Math.min(width, height)]
  const box = SMALLER_PICTURES.find(([long, short]) => longer > long || shorter > short) ?? SMALLER_PICTURES[2]
  const fit = Math.min(box[0] / longer, box[1] / shorter)
  const scale = Math.max(SMALLEST.width / width, SMALLEST.height / height, fit)
  if (scale >= 1) return undefined
  return { ...profile, width: toEven(width * scale), height: toEven(height * scale) }
}

/**
 * One step down: for a slow network the bit rate as long as that helps, else the format. Nothing at the end of the
 * ladder.
 */
export function lowerProfile(
  current: StreamProfile,
  configured: StreamProfile,
  reason: LoweringReason,
): StreamProfile | undefined {
  const wanted = configured.videoBitrateKbps
  const now = current.videoBitrateKbps
  const floor = Math.min(wanted, Math.max(750, Math.round(wanted / 3)))
  if (reason === 'network' && now > floor) return { ...current, videoBitrateKbps: Math.max(floor, toSteps(now * 0.78)) }
  const smaller = lowerFormat(current)
  return smaller && { ...smaller, videoBitrateKbps: Math.min(now, Math.max(500, toSteps(wanted * 0.55))) }
}

/** One step up: the whole format at once, the bit rate bit by bit. */
export function raiseProfile(current: StreamProfile, configured: StreamProfile): StreamProfile {
  if (!isSameFormat(current, configured)) return configured
  const now = current.videoBitrateKbps
  const next = Math.max(now + 100, toSteps(now * 1.25))
  return { ...current, videoBitrateKbps: Math.min(configured.videoBitrateKbps, next) }
}
