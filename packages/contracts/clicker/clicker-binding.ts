import { codedError } from '../core/coded-error.ts'
import { isWholeNumberFrom, ownField, textOf } from '../core/shape.ts'

/** A button as receivers call it: page and number of its usage. */
export interface ClickerButton {
  readonly usagePage: number
  readonly usage: number
}

export interface ClickerModifiers {
  readonly shiftKey: boolean
  readonly altKey: boolean
  readonly ctrlKey: boolean
  readonly metaKey: boolean
}

export interface ClickerBinding extends ClickerButton, ClickerModifiers {
  readonly code: string
}

export const CLICKER_ACTIONS = ['next', 'previous'] as const
export type ClickerAction = (typeof CLICKER_ACTIONS)[number]
export type ClickerBindings = Readonly<Record<ClickerAction, ClickerBinding>>

export const USAGE_PAGE = Object.freeze({ keyboard: 7, buttons: 9, consumer: 12 })
const PAGES: readonly number[] = Object.values(USAGE_PAGE)

const KEYS = new Map<number, string>([
  [40, 'Enter'],
  [41, 'Escape'],
  [42, 'Backspace'],
  [43, 'Tab'],
  [44, 'Space'],
  [45, 'Minus'],
  [46, 'Equal'],
  [47, 'BracketLeft'],
  [48, 'BracketRight'],
  [49, 'Backslash'],
  [51, 'Semicolon'],
  [52, 'Quote'],
  [53, 'Backquote'],
  [54, 'Comma'],
  [55, 'Period'],
  [56, 'Slash'],
  [57, 'CapsLock'],
  [70, 'PrintScreen'],
  [71, 'ScrollLock'],
  [72, 'Pause'],
  [73, 'Insert'],
  [74, 'Home'],
  [75, 'PageUp'],
  [76, 'Delete'],
  [77, 'End'],
  [78, 'PageDown'],
  [79, 'ArrowRight'],
  [80, 'ArrowLeft'],
  [81, 'ArrowDown'],
  [82, 'ArrowUp'],
  ...Array.from('ABCDEFGHIJKLMNOPQRSTUVWXYZ', (letter, index) => [4 + index, `Key${letter}`] as const),
  ...Array.from('1234567890', (digit, index) => [30 + index, `Digit${digit}`] as const),
  ...Array.from({ length: 12 }, (_, index) => [58 + index, `F${index + 1}`] as const),
  ...Array.from({ length: 12 }, (_, index) => [104 + index, `F${index + 13}`] as const),
])

const CONSUMER = new Map<number, string>([
  [233, 'AudioVolumeUp'],
  [234, 'AudioVolumeDown'],
  [226, 'AudioVolumeMute'],
  [205, 'MediaPlayPause'],
  [181, 'MediaTrackNext'],
  [182, 'MediaTrackPrevious'],
  [183, 'MediaStop'],
])

export function clickerControlCode({ usagePage, usage }: ClickerButton): string {
  if (usagePage === USAGE_PAGE.consumer) return CONSUMER.get(usage) ?? `Consumer ${usage}`
  if (usagePage === USAGE_PAGE.buttons) return `MouseButton${usage}`
  return (usagePage === USAGE_PAGE.keyboard ? KEYS.get(usage) : undefined) ?? `HID ${usagePage}:${usage}`
}

const usageOf = (names: ReadonlyMap<number, string>, code: string) => [...names].find(([, name]) => name === code)?.[0]

function buttonOfCode(code: string): Partial<ClickerButton> {
  const [, mouse] = /^MouseButton([1-9]\d*)$/.exec(code) ?? []
  if (mouse !== undefined) return { usagePage: USAGE_PAGE.buttons, usage: Number(mouse) }
  const consumer = usageOf(CONSUMER, code)
  if (consumer !== undefined) return { usagePage: USAGE_PAGE.consumer, usage: consumer }
  const key = usageOf(KEYS, code)
  return key === undefined ? {} : { usagePage: USAGE_PAGE.keyboard, usage: key }
}

const isUsage = isWholeNumberFrom(1, 65_535)

/** Older settings hold nothing but the name of a key. */
export function normalizeClickerBinding(value: unknown): ClickerBinding {
  const given = { usagePage: ownField(value, 'usagePage'), usage: ownField(value, 'usage') }
  const isNumbered = Number.isInteger(given.usagePage) && Number.isInteger(given.usage)
  const { usagePage, usage } = isNumbered ? given : buttonOfCode(textOf(ownField(value, 'code')))
  if (typeof usagePage !== 'number' || !PAGES.includes(usagePage) || !isUsage(usage))
    throw codedError('CLICKER_BINDING_INVALID', 'Кнопка кликера не распознана.')
  const button = { usagePage, usage }
  const isHeld = (name: keyof ClickerModifiers) => Boolean(ownField(value, name))
  return {
    ...button,
    code: clickerControlCode(button),
    shiftKey: isHeld('shiftKey'),
    altKey: isHeld('altKey'),
    ctrlKey: isHeld('ctrlKey'),
    metaKey: isHeld('metaKey'),
  }
}

export const clickerSignature = (binding: ClickerBinding): string =>
  [binding.usagePage, binding.usage, binding.shiftKey, binding.altKey, binding.ctrlKey, binding.metaKey].join()
