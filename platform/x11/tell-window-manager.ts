import { words, type XConnection } from './x-connection.ts'
import type { XProperties } from './x-properties.ts'

const SEND_EVENT = 25
const CLIENT_MESSAGE = 33 | (32 << 8)
/** What is meant for the window manager. */
const MANAGER = (1 << 19) | (1 << 20)

/** A desktop tool asks, which the window manager obeys, not a program that pushes itself forward. */
export const AS_TOOL = 2

/** Asks the window manager to do something about a window. */
export const windowManagerOf =
  (x: XConnection, { atom }: XProperties) =>
  async (window: number, name: string, ...values: readonly number[]): Promise<void> => {
    const message = Buffer.concat([words(CLIENT_MESSAGE, window, await atom(name), ...values), Buffer.alloc(20)])
    x.send(SEND_EVENT, 0, Buffer.concat([words(x.root, MANAGER), message.subarray(0, 32)]))
  }
