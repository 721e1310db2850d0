import { createSerialQueue, type SerialQueue } from '#application/core/serial-queue.ts'
import { errorCode } from '#contracts/core/coded-error.ts'

/** Whether no later job of the same key has been queued. */
export type StillCurrent = () => boolean

export const BINDING_CANCELLED = 'CAPTURE_AUDIO_PREPARATION_CANCELLED'

/** Jobs of one key run one after another, and only the newest of those that wait runs at all. */
export function createBindingQueue(isDisposed: () => boolean) {
  const lines = new Map<string, { readonly queue: SerialQueue; newest: number }>()

  function lineOf(key: string) {
    const known = lines.get(key) ?? { queue: createSerialQueue(), newest: 0 }
    lines.set(key, known)
    return known
  }

  return {
    run<Result>(key: string, job: (isCurrent: StillCurrent) => Promise<Result>): Promise<Result | undefined> {
      const line = lineOf(key)
      const own = ++line.newest
      const isCurrent = () => !isDisposed() && line.newest === own
      const outcome = line.queue.run(() => (isCurrent() ? job(isCurrent) : undefined))
      outcome.catch((error: unknown) => {
        if (errorCode(error) !== BINDING_CANCELLED) console.error('Не удалось подключить звуковой источник.', error)
      })
      return outcome
    },
    /** Settles with what was queued on the keys until now. */
    async settled(...keys: readonly string[]): Promise<void> {
      for (const line of keys.map((key) => lines.get(key))) await line?.queue.whenIdle()
    },
    /** Whatever waits on the keys will not run. */
    supersede(matches: (key: string) => boolean): readonly string[] {
      const keys = [...lines.keys()].filter(matches)
      for (const key of keys) lineOf(key).newest++
      return keys
    },
    async whenIdle(): Promise<void> {
      for (const { queue } of lines.values()) await queue.whenIdle()
    },
  }
}

export type BindingQueue = ReturnType<typeof createBindingQueue>
