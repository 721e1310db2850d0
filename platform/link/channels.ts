/*
 * Keeps at most one handler for each request channel and leaves notices to `createNotices`. Code
 * that offers channels gets `channels`, while a link calls `request` and `notice` with what
 * arrives.
 */
import { createNotices } from '../notices.ts'
import type { Channels, Sender } from '../shell.ts'

type Handler = Parameters<Channels['handle']>[1]

/** The channels on which pages speak to the main process. A page's link hands in what arrives, with its sender. */
export function createChannels() {
  const handlers = new Map<string, Handler>()
  const notices = createNotices<Record<string, Parameters<Channels['on']>[1]>>()

  const channels: Channels = Object.freeze({
    handle(channel: string, handler: Handler) {
      if (handlers.has(channel)) throw new Error(`Attempted to register a second handler for '${channel}'`)
      handlers.set(channel, handler)
      return () => {
        // After `removeHandler` and a new `handle`, a late call of this function must not remove
        // the successor.
        if (handlers.get(channel) === handler) handlers.delete(channel)
      }
    },
    removeHandler: (channel: string) => void handlers.delete(channel),
    on: notices.on,
  })

  async function request(sender: Sender, channel: string, args: readonly unknown[]): Promise<unknown> {
    const handler = handlers.get(channel)
    // Inside an async function this becomes a rejection, like a handler's own throw.
    if (!handler) throw new Error(`No handler registered for '${channel}'`)
    return handler(sender, ...args)
  }

  return { channels, request, notice: notices.emit }
}

export type ChannelDesk = ReturnType<typeof createChannels>
