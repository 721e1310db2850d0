import { deepCopy } from '#contracts/core/deep-copy.ts'

export interface EventFanoutOptions {
  /** Registers one listener for a notice channel of the page and answers how to remove it. */
  readonly receive: (channel: string, listener: (payload: unknown) => void) => () => void
  readonly logger?: { error(...values: unknown[]): void }
}

type Listener = (payload: unknown) => void

/** Keeps one listener per notice channel, however many subscribe to it, and gives each subscriber his own copy. */
export function createEventFanout({ receive, logger = console }: EventFanoutOptions) {
  const channels = new Map<string, { readonly listeners: Set<Listener>; readonly stop: () => void }>()

  function open(channel: string) {
    const listeners = new Set<Listener>()
    const stop = receive(channel, (payload) => {
      const audience = [...listeners]
      for (const listener of audience) {
        try {
          listener(deepCopy(payload))
        } catch (error) {
          logger.error('Ошибка обработчика события студии.', error)
        }
      }
    })
    const entry = { listeners, stop }
    channels.set(channel, entry)
    return entry
  }

  function subscribe<Payload = unknown>(channel: string, listener: (payload: Payload) => void): () => void {
    const entry = channels.get(channel) ?? open(channel)
    const own = listener as Listener
    entry.listeners.add(own)
    let subscribed = true
    return () => {
      if (!subscribed) return
      subscribed = false
      entry.listeners.delete(own)
      if (entry.listeners.size > 0 || channels.get(channel) !== entry) return
      channels.delete(channel)
      entry.stop()
    }
  }

  function dispose(): void {
    for (const { stop } of channels.values()) stop()
    channels.clear()
  }

  return Object.freeze({ subscribe, dispose })
}

export type EventFanout = ReturnType<typeof createEventFanout>
