import { isRecord, isText, ownField } from '../core/shape.ts'

/** What happened in this run, without what is nobody's business. */
export interface SupportDiagnostic {
  readonly session: 'current'
  /** An entry of the journal on each line, as JSON. */
  readonly content: string
  /** Not all of the journal had room. */
  readonly truncated: boolean
}

export const LARGEST_DIAGNOSTIC = 96 * 1024
const HIDDEN = '[СКРЫТО]'
const DEEPEST = 5
const MOST_MEMBERS = 30
const LONGEST_TEXT = 4096

const SECRET_NAMES = /password|passphrase|secret|token|stream.?key|authorization|cookie|private.?key/i
/** Names whose last word says so: apiKey and api_key, but not bypass. */
const LAST_WORD = '(?:(?<![A-Za-z])(?:[Kk]ey|KEY|[Pp]ass|PASS)|(?<=[a-z\\d])(?:Key|Pass))'
const SECRET_LAST_WORD = new RegExp(`${LAST_WORD}$`)

const SECRETS: readonly (readonly [pattern: RegExp, replacement: string])[] = [
  [
    /("[^"]*(?:password|passphrase|secret|token|stream[_ -]?key|authorization|cookie|private[_ -]?key)"\s*:\s*")(?:[^"\\]|\\.)*"/gi,
    `$1${HIDDEN}"`,
  ],
  // One that was cut off before its end is a secret too.
  [/-----BEGIN [^-]*PRIVATE KEY-----[\s\S]*?(?:-----END [^-]*PRIVATE KEY-----|$)/gi, HIDDEN],
  [/(\bBearer\s+|authorization\s*[=:]\s*Basic\s+)[\w.~+/-]+/gi, `$1${HIDDEN}`],
  [
    // Also at the end of a longer name, such as access_token.
    /((?:password|passphrase|secret|token|stream[_ -]?key|authorization|cookie)\s*[=:]\s*)(?:"[^"]*"|'[^']*'|[^\s,;]+)/gi,
    `$1${HIDDEN}`,
  ],
  [new RegExp(`(${LAST_WORD}"\\s*:\\s*")(?:[^"\\\\]|\\\\.)*"`, 'g'), `$1${HIDDEN}"`],
  [new RegExp(`(${LAST_WORD}\\s*[=:]\\s*)(?:"[^"]*"|'[^']*'|[^\\s,;"]+)`, 'g'), `$1${HIDDEN}`],
  [/(?:file:\/\/\/|\/(?:Users|home|root|Volumes|media|mnt|private|tmp)\/|[A-Za-z]:[\\/])[^\n"<>]*/g, HIDDEN],
  // Whatever else lies somewhere on this machine or in its network, but for what every machine has.
  [/(?<![\w.:/~-])(?:\/(?!(?:dev|etc|proc|sys|usr)\/)[^/\s"<>]+\/|~\/|\\\\[^\\\s]+\\)[^\n"<>]*/g, HIDDEN],
  // No name is longer; without a limit one endless word would be read again from each of its letters.
  [/[\w.%+-]{1,64}@[A-Za-z\d.-]+\.[A-Za-z]{2,}/g, HIDDEN],
]

const redact = (text: string) =>
  SECRETS.reduce((clean, [pattern, replacement]) => clean.replace(pattern, replacement), text).slice(0, LONGEST_TEXT)

function clean(value: unknown, depth = 0): unknown {
  if (depth > DEEPEST) return HIDDEN
  if (isText(value)) return redact(value)
  if (value === null || typeof value === 'number' || typeof value === 'boolean') return value
  if (Array.isArray(value)) return value.slice(0, MOST_MEMBERS).map((item) => clean(item, depth + 1))
  if (!isRecord(value)) return null
  const members = Object.entries(value).slice(0, MOST_MEMBERS)
  return Object.fromEntries(
    members.map(([name, member]) => [
      name,
      SECRET_NAMES.test(name) || SECRET_LAST_WORD.test(name) ? HIDDEN : clean(member, depth + 1),
    ]),
  )
}

const sizeOf = (text: string) => new TextEncoder().encode(text).length

/** The newest entries count most: when there is no room for all, the oldest stay out. */
export function createSupportDiagnostic(entries: readonly unknown[]): SupportDiagnostic {
  const lines: string[] = []
  let size = 0
  for (const entry of entries.toReversed()) {
    const line = JSON.stringify(clean(entry))
    const needed = sizeOf(line) + (lines.length > 0 ? 1 : 0)
    if (size + needed > LARGEST_DIAGNOSTIC) break
    lines.unshift(line)
    size += needed
  }
  return { session: 'current', content: lines.join('\n'), truncated: lines.length < entries.length }
}

/** Cleans once more what a page has sent. */
export function normalizeSupportDiagnostic(value: unknown): SupportDiagnostic | null {
  if (value === null || value === undefined) return null
  const content = ownField(value, 'content')
  if (ownField(value, 'session') !== 'current' || !isText(content) || sizeOf(content) > LARGEST_DIAGNOSTIC)
    throw new Error('Некорректный журнал обращения.')
  const entries = content.split('\n').filter(Boolean)
  const cleaned = createSupportDiagnostic(entries.map((line): unknown => JSON.parse(line)))
  return { ...cleaned, truncated: cleaned.truncated || ownField(value, 'truncated') === true }
}
