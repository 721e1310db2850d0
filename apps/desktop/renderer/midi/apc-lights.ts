import { isColour } from '#contracts/core/colour.ts'
import type { MidiControl } from '#contracts/material/midi-command.ts'

/** The colours offered for a pad. */
export const MIDI_COLOR_OPTIONS = Object.freeze([
  ['#ff1744', 'Красный'],
  ['#ff3d00', 'Огненный'],
  ['#ff9100', 'Оранжевый'],
  ['#ffd600', 'Жёлтый'],
  ['#76ff03', 'Лаймовый'],
  ['#00e676', 'Зелёный'],
  ['#00bfa5', 'Бирюзовый'],
  ['#00e5ff', 'Циановый'],
  ['#00b0ff', 'Голубой'],
  ['#2979ff', 'Синий'],
  ['#304ffe', 'Индиго'],
  ['#651fff', 'Фиолетовый'],
  ['#aa00ff', 'Пурпурный'],
  ['#f500d4', 'Малиновый'],
  ['#ff4081', 'Розовый'],
  ['#ffffff', 'Белый'],
] as const)

/** What the controller can show, and the velocity that stands for it. */
const PALETTE = [
  ['#000000', 0],
  ['#ffffff', 3],
  ['#ff0000', 5],
  ['#ff5400', 9],
  ['#ffff00', 13],
  ['#54ff00', 17],
  ['#00ff00', 21],
  ['#00ff55', 29],
  ['#00ff99', 33],
  ['#00a9ff', 37],
  ['#0055ff', 41],
  ['#0000ff', 45],
  ['#5400ff', 49],
  ['#ff00ff', 53],
  ['#ff0054', 57],
  ['#ff1500', 60],
  ['#7f7f7f', 70],
] as const

const bytesOf = (colour: string) => [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16))

/** The nearest colour of the controller; dark for what is no colour. */
export function apcColorVelocity(color: unknown): number {
  if (!isColour(color)) return 0
  const wanted = bytesOf(color)
  const distances = PALETTE.map(([one]) => bytesOf(one).reduce((sum, byte, at) => sum + (byte - (wanted[at] ?? 0)) ** 2, 0))
  return PALETTE[distances.indexOf(Math.min(...distances))]?.[1] ?? 0
}

export type LedKind = 'rgb' | 'single'
export const LED_STATUS: Readonly<Record<LedKind, number>> = { rgb: 0x96, single: 0x90 }

const isBetween = (number: number, first: number, last: number) => number >= first && number <= last

/** The light behind a control; only keys have one. */
export function midiLedKind({ type, number }: Pick<MidiControl, 'type' | 'number'>): LedKind | null {
  if (type !== 'note') return null
  if (isBetween(number, 0, 63)) return 'rgb'
  return isBetween(number, 100, 107) || isBetween(number, 112, 119) ? 'single' : null
}

const dark = (status: number, first: number, count: number) =>
  Array.from({ length: count }, (_, index) => [status, first + index, 0]).flat()

/** Every light of an APC mini mk2, in one message. */
export const LIGHTS_OFF: readonly number[] = Object.freeze([
  ...dark(LED_STATUS.rgb, 0, 64),
  ...dark(LED_STATUS.single, 100, 8),
  ...dark(LED_STATUS.single, 112, 8),
])
