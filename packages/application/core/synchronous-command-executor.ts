import { deepCopy } from '#contracts/core/deep-copy.ts'
import { commandSignature, createCommandMemory, type CommandExecutorOptions, type IdentifiedCommand } from './command-memory.ts'

/** The twin of the command executor for handlers that must answer at once. A command without an id runs every time. */
export function createSynchronousCommandExecutor(options: CommandExecutorOptions = {}) {
  const memory = createCommandMemory(options)

  function run<Command extends IdentifiedCommand, Value>(command: Command, handler: (command: Command) => Value): Value {
    const commandId = String(command?.commandId ?? '')
    const signature = commandSignature(command)
    const known = commandId ? memory.recall(commandId, signature) : undefined
    if (known) return deepCopy(known.value as Value)

    const value = handler(command)
    if (typeof (value as { then?: unknown } | null | undefined)?.then === 'function')
      throw new TypeError('SYNC_COMMAND_RETURNED_PROMISE')
    return deepCopy(commandId ? memory.remember(commandId, signature, value) : value)
  }

  return Object.freeze({ run, clear: memory.clear, diagnostics: () => ({ remembered: memory.size() }) })
}

export type SynchronousCommandExecutor = ReturnType<typeof createSynchronousCommandExecutor>
