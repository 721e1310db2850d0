import { isWritten, type PlainRecord } from '#contracts/core/shape.ts'
import { fileNameOf, withoutExtension } from '#contracts/material/file-names.ts'
import { DEFAULT_PAD_COLOR, type SamplerSlot } from '#contracts/sampler/sampler-set.ts'

/** What a pad is to play; only the file has to be named. */
export interface PadAssignment {
  readonly location: string
  readonly name?: string | undefined
  readonly color?: string | undefined
  readonly start?: unknown
  readonly end?: unknown
  /** How long the file was when this was set. */
  readonly duration?: number
}

const LONGEST_NAME = 120
export const UNNAMED_PAD = 'Сэмпл'
const COLOR = /^#[\da-f]{6}$/i

export const padColor = (value: unknown): string | undefined =>
  typeof value === 'string' && COLOR.test(value) ? value : undefined

export const padName = (value: unknown): string | undefined =>
  isWritten(value) ? value.trim().slice(0, LONGEST_NAME) : undefined

const clamp = (value: unknown, low: number, high: number) => Math.min(high, Math.max(low, Number(value) || 0))

const nameOfFile = (location: string): string => withoutExtension(fileNameOf(location)) || UNNAMED_PAD

/** A pad whose file is open. Without an end it plays all that follows its start, also when the file has become longer. */
export function readySlot(
  id: string,
  { location, name, color, start, end, duration: before = 0 }: PadAssignment,
  sound: { readonly name: string; readonly duration: number },
): SamplerSlot {
  const duration = Number(sound.duration) || 0
  const first = clamp(start, 0, duration)
  const isCut = Number(end) > 0 && !(before > 0 && Number(end) >= before)
  return {
    id,
    name: name ?? (sound.name || nameOfFile(location)),
    location,
    status: 'ready',
    color: color ?? DEFAULT_PAD_COLOR,
    start: first,
    end: isCut ? clamp(end, first, duration) : duration,
    duration,
  }
}

/** A pad whose file is away: it waits for it. */
export const missingSlot = (id: string, { location, color }: PadAssignment): SamplerSlot => ({
  id,
  name: nameOfFile(location),
  location,
  status: 'missing',
  color: color ?? DEFAULT_PAD_COLOR,
  start: 0,
  end: 0,
  duration: 0,
})

/** What can't be used of the change leaves the pad as it was. */
export function editedSlot(slot: SamplerSlot, { name, color, start, end }: PlainRecord): SamplerSlot {
  const first = typeof start === 'number' && Number.isFinite(start) ? clamp(start, 0, slot.duration) : slot.start
  return {
    ...slot,
    name: padName(name) ?? slot.name,
    color: padColor(color) ?? slot.color,
    start: first,
    end: clamp(end ?? slot.end, first, Math.max(first, slot.duration)),
  }
}
