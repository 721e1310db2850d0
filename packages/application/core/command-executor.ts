import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import {
  assertSameCommand,
  commandSignature,
  createCommandMemory,
  type CommandExecutorOptions,
  type IdentifiedCommand,
} from './command-memory.ts'

/**
 * Runs each command at most once per `commandId`. A repeat shares the outcome of the first run, while it runs and after
 * it succeeded; a failure is forgotten, so the same command may be sent again. Every caller gets a copy of his own.
 */
export function createCommandExecutor(options: CommandExecutorOptions = {}) {
  const pending = new Map<string, { readonly signature: string; readonly result: Promise<unknown> }>()
  const memory = createCommandMemory(options)

  async function run<Command extends IdentifiedCommand, Value>(
    command: Command,
    handler: (command: Command) => Value | PromiseLike<Value>,
  ): Promise<Value> {
    const commandId = String(command?.commandId ?? '')
    if (!commandId) throw codedError('COMMAND_ID_REQUIRED', 'Не задан идентификатор команды.')
    const signature = commandSignature(command)

    const running = pending.get(commandId)
    if (running) {
      assertSameCommand(running.signature, signature)
      return deepCopy((await running.result) as Value)
    }
    const known = memory.recall(commandId, signature)
    if (known) return deepCopy(known.value as Value)

    const result = start(commandId, signature, () => handler(command))
    pending.set(commandId, { signature, result })
    return deepCopy(await result)
  }

  async function start<Value>(commandId: string, signature: string, call: () => Value | PromiseLike<Value>): Promise<Value> {
    try {
      // The handler never runs inside the caller's own call.
      await Promise.resolve()
      return memory.remember(commandId, signature, await call())
    } finally {
      pending.delete(commandId)
    }
  }

  return Object.freeze({ run, diagnostics: () => ({ pending: pending.size, remembered: memory.size() }) })
}

export type CommandExecutor = ReturnType<typeof createCommandExecutor>
