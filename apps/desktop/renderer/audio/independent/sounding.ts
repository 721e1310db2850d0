import { ownField } from '#contracts/core/shape.ts'
import type { FileRange } from './file-sound.ts'

/** An overlay, or a material with how it stands: both are read alike. */
export interface Sounding {
  readonly id: string
  readonly kind: string
  readonly name: string
  /** Where in its file it began, in seconds. */
  readonly position?: number
  /** When that was, in milliseconds since 1970; nothing for now. */
  readonly startedAt?: number
}

/** Materials keep it among their settings, overlays do not. */
export const fieldOf = (record: Sounding, name: string): unknown =>
  ownField(record, name) ?? ownField(ownField(record, 'settings'), name)

const secondsOf = (record: Sounding, name: string): number => Math.max(0, Number(fieldOf(record, name) ?? 0) || 0)

export const rangeOf = (record: Sounding): FileRange => ({
  start: secondsOf(record, 'trimStart'),
  end: secondsOf(record, 'trimEnd') || Infinity,
  loop: fieldOf(record, 'loop') === true,
})

export const isMuted = (record: Sounding): boolean => fieldOf(record, 'pingPong') === true || fieldOf(record, 'muted') === true

/** For how many seconds it has played by now. */
export const elapsedOf = ({ startedAt }: Sounding): number => (startedAt ? Math.max(0, Date.now() - startedAt) / 1000 : 0)
