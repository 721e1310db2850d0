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

  return {
    recall(commandId: string, signature: string) {
      const known = results.get(commandId)
      if (known) assertSameCommand(known.signature, signature)
      return known
    },
    /** Keeps a copy of its own and gives it back. A value that can't be copied is refused. */
    remember<Value>(commandId: string, signature: string, value: Value): Value {
      const copy = deepCopy(value)
      results.set(commandId, { signature, value: copy })
      for (const oldest of results.keys()) {
        if (results.size <= limit) break
        results.delete(oldest)
      }
      return copy
    },
    clear: () => results.clear(),
    size: () => results.size,
  }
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
