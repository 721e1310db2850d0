import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'

/** Commands of every domain, also those that need no id. */
export interface IdentifiedCommand {
  readonly commandId?: string
  readonly payload?: unknown
}

export interface CommandExecutorOptions {
  /** How many results are kept, newest first out last. Zero means the usual 256. */
  readonly maxRemembered?: number
}

/** The results of the last commands, so that a repeated command is answered and not run again. */
export function createCommandMemory({ maxRemembered = 256 }: CommandExecutorOptions) {
  const limit = Math.max(1, Math.floor(Number(maxRemembered) || 256))
  const results = new Map<string, { readonly signature: string; readonly value: unknown }>()
  let newest: unknown

  return {
    recall(commandId: string, signature: string) {
      const known = results.get(commandId)
      if (known) assertSameCommand(known.signature, signature)
      return known
    },
    /** Keeps a copy of its own and gives it back. A value that can't be copied is refused. */
    remember<Value>(commandId: string, signature: string, value: Value): Value {
      const copy = shareParts(deepCopy(value), newest)
      newest = copy
      results.set(commandId, { signature, value: copy })
      for (const oldest of results.keys()) {
        if (results.size <= limit) break
        results.delete(oldest)
      }
      return copy
    },
    clear(): void {
      results.clear()
      newest = undefined
    },
    size: () => results.size,
  }
}

/** What can't change is no copy, and stays as it is. */
const isPlainCopy = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' &&
  value !== null &&
  !Object.isFrozen(value) &&
  (Array.isArray(value) || Object.getPrototypeOf(value) === Object.prototype)

/**
 * Puts into a copy whatever an earlier one has the same. Many results hold the whole project, of which each command changes next
 * to nothing: hundreds of them would fill the memory. Neither may be changed any more.
 */
function shareParts<Value>(copy: Value, earlier: unknown): Value
function shareParts(copy: unknown, earlier: unknown): unknown {
  if (!isPlainCopy(copy) || !isPlainCopy(earlier)) return copy
  const keys = Object.keys(copy)
  for (const key of keys) copy[key] = shareParts(copy[key], earlier[key])
  const known = Object.keys(earlier)
  const isSame =
    Array.isArray(copy) === Array.isArray(earlier) &&
    keys.length === known.length &&
    keys.every((key, index) => key === known[index] && Object.is(copy[key], earlier[key]))
  return isSame ? earlier : copy
}

export function assertSameCommand(known: string, repeated: string): void {
  if (known !== repeated) throw codedError('COMMAND_ID_CONFLICT', 'Идентификатор команды уже использован для другого действия.')
}

/** Equal texts mean the same command: key order, absent fields, time and correlation make no difference. */
export function commandSignature(command: object): string {
  return canonicalJson({ ...command, createdAt: undefined, correlationId: undefined })
}

function canonicalJson(value: unknown): string {
  if (typeof value !== 'object' || value === null) return JSON.stringify(value) ?? 'null'
  if (Array.isArray(value)) return `[${value.map(canonicalJson).join()}]`
  const record = value as Record<string, unknown>
  const fields = Object.keys(record)
    .filter((key) => record[key] !== undefined)
    .sort()
    .map((key) => `${JSON.stringify(key)}:${canonicalJson(record[key])}`)
  return `{${fields.join()}}`
}
