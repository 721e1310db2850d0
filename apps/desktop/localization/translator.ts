import { isText } from '#contracts/core/shape.ts'
import { interfaceLabelSlots, studioNameSlots } from './interface-label-slots.ts'
import { DEFAULT_LANGUAGE, type InterfaceLanguage } from './interface-languages.ts'
import { isStudioMadeName } from './studio-made-name.ts'

/** Russian texts, white space collapsed, and what stands for them. "{0}" stands for anything. */
export type Catalogue = readonly (readonly [source: string, translation: string])[]

export interface Translator {
  readonly language: InterfaceLanguage
  /** What has no translation comes back as it was. */
  text<Value>(value: Value): Value
}

interface Pattern {
  readonly source: string
  readonly matcher: RegExp
  /** The words between the placeholders, for a first quick look. */
  readonly pieces: readonly string[]
  readonly captures: readonly string[]
  readonly target: string
  readonly specificity: number
}

const PLACEHOLDER = /\{(\d+)\}/g
const CYRILLIC = /[А-Яа-яЁё]/
const CYRILLIC_LETTERS = /[А-Яа-яЁё]/g
/** Only texts with a Russian letter are ever looked up. */
export const isTranslatable = (text: string): boolean => CYRILLIC.test(text)

/** Where the studio joins texts: sentences, lists, keys, and a label with what it tells. Between dots may stand names. */
const JOINT = / \+ |; |: |(?<=[.!?…]) /g

const SENTENCE_END = /[.!?…]$/

const LEAST_SPECIFICITY = 3
/** The same texts are asked for again and again: a journal redraws hundreds at once. */
const MOST_READINGS = 4000

const literal = (text: string) => text.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&').replaceAll(' ', '\\s+')
const collapse = (text: string) => text.trim().replace(/\s+/g, ' ')

export const sourceTranslator: Translator = Object.freeze({ language: DEFAULT_LANGUAGE, text: <Value>(value: Value) => value })

/** Whether the studio itself has put this text into another one. */
const isOurs = (source: string, number: string, capture: string): boolean =>
  interfaceLabelSlots[source]?.includes(number) || studioNameSlots[source]?.test(capture) || isStudioMadeName(capture)

function readPattern(source: string, target: string): Pattern | undefined {
  const captures = [...source.matchAll(PLACEHOLDER)].map(([, number = '']) => number)
  const parts = source.split(/\{\d+\}/)
  const specificity = parts.join('').length
  if (specificity < LEAST_SPECIFICITY) return undefined
  return {
    source,
    matcher: new RegExp(`^${parts.map(literal).join('([\\s\\S]*?)')}$`),
    pieces: parts.flatMap((part) => part.split(' ')).filter(Boolean),
    captures,
    target,
    specificity,
  }
}

function holdsInOrder(text: string, pieces: readonly string[]): boolean {
  let from = 0
  return pieces.every((piece) => {
    const at = text.indexOf(piece, from)
    from = at + piece.length
    return at >= 0
  })
}

/**
 * The first reading that leaves the fewest Russian letters: a general pattern like "Выход {0}" takes half a sentence for a name.
 */
function clearest<From>(from: readonly From[], readingOf: (one: From) => string | undefined): string | undefined {
  let best: { readonly reading: string; readonly left: number } | undefined
  for (const one of from) {
    const reading = readingOf(one)
    if (reading === undefined) continue
    const left = reading.match(CYRILLIC_LETTERS)?.length ?? 0
    if (left === 0) return reading
    if (!best || left < best.left) best = { reading, left }
  }
  return best?.reading
}

export function createTranslator(language: InterfaceLanguage, catalogue: Catalogue): Translator {
  const exact = new Map<string, string>()
  const patterns: Pattern[] = []
  for (const [source, target] of catalogue) {
    if (source.search(PLACEHOLDER) < 0) exact.set(source, target)
    else patterns.push(...[readPattern(source, target)].filter((pattern) => pattern !== undefined))
  }
  // The sort is stable: of equals the earlier one wins.
  patterns.sort((one, other) => other.specificity - one.specificity)
  const readings = new Map<string, string | undefined>()

  function fill({ source, target, captures }: Pattern, found: readonly string[]): string {
    return target.replace(PLACEHOLDER, (placeholder, number: string) => {
      const capture = found[captures.indexOf(number) + 1]
      if (capture === undefined || !captures.includes(number)) return placeholder
      return isOurs(source, number, capture) ? translate(capture) : capture
    })
  }

  function readWhole(text: string): string | undefined {
    const known = exact.get(collapse(text))
    if (known !== undefined) return known
    return clearest(patterns, (pattern) => {
      const found = holdsInOrder(text, pattern.pieces) ? pattern.matcher.exec(text) : null
      return found ? fill(pattern, found) : undefined
    })
  }

  /** What begins with somebody's own words stays his, unless a sentence of the studio follows. */
  function readJoined(text: string): string | undefined {
    const isSentence = SENTENCE_END.test(text)
    return clearest([...text.matchAll(JOINT)].toReversed(), ({ index, 0: joint }) => {
      const [head, tail] = [text.slice(0, index), text.slice(index + joint.length)]
      const beginning = isTranslatable(head) ? readWhole(head) : head
      if (beginning === undefined && !(isSentence && readWhole(tail) !== undefined)) return undefined
      return (beginning ?? head) + joint + translate(tail)
    })
  }

  function read(text: string): string | undefined {
    const whole = readWhole(text)
    if (whole !== undefined && !(isTranslatable(whole) && SENTENCE_END.test(text))) return whole
    return clearest([whole, readJoined(text)], (reading) => reading)
  }

  function translate(value: string): string {
    if (!isTranslatable(value)) return value
    const trimmed = value.trim()
    if (!readings.has(trimmed)) {
      if (readings.size >= MOST_READINGS) readings.clear()
      readings.set(trimmed, read(trimmed))
    }
    const result = readings.get(trimmed)
    if (result === undefined) return value
    const start = value.indexOf(trimmed)
    return value.slice(0, start) + result + value.slice(start + trimmed.length)
  }

  return Object.freeze({
    language,
    text: <Value>(value: Value): Value => (isText(value) ? (translate(value) as Value & string) : value),
  })
}
