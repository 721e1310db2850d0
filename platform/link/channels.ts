import type { Channels, Sender } from '../shell.ts'

type Handler = Parameters<Channels['handle']>[1]
type Listener = Parameters<Channels['on']>[1]

/** The channels on which pages speak to the main process. A page's link hands in what arrives, with its sender. */
export function createChannels() {
  const handlers = new Map<string, Handler>()
  const listeners = new Map<string, Set<Listener>>()

  const channels: Channels = Object.freeze({
    handle(channel: string, handler: Handler) {
      if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
      handlers.set(channel, handler)
      return () => {
        if (handlers.get(channel) === handler) handlers.delete(channel)
      }
    },
    removeHandler(channel: string) {
      handlers.delete(channel)
    },
    on(channel: string, listener: Listener) {
      const own = listeners.get(channel) ?? new Set()
      listeners.set(channel, own)
      own.add(listener)
      return () => {
        own.delete(listener)
        if (own.size === 0 && listeners.get(channel) === own) listeners.delete(channel)
      }
    },
  })

  async function request(sender: Sender, channel: string, args: readonly unknown[]): Promise<unknown> {
    const handler = handlers.get(channel)
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    return handler(sender, ...args)
  }

  function notice(sender: Sender, channel: string, payload: unknown): void {
    // Listeners that join while the notice is delivered hear the next one.
    const present = Array.from(listeners.get(channel) ?? [])
    for (const listener of present) listener(sender, payload)
  }

  return { channels, request, notice }
}

export type ChannelDesk = ReturnType<typeof createChannels>
