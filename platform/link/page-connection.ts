import type { WebSocket } from 'ws'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { MessagePort, Page, Sender } from '../shell.ts'
import type { ChannelDesk } from './channels.ts'
import { Frame } from './frames.ts'
import type { TakeRoad } from './message-port.ts'
import { createPortTable } from './port-table.ts'
import { decodeValue, encodeValue } from './structured-value.ts'

export interface PageConnectionOptions {
  readonly page: Page
  readonly desk: ChannelDesk
  readonly openRoad: (takeRoad: TakeRoad) => string
  readonly unlinked?: (() => void) | undefined
}

/**
 * The main process's side of one page's link. Answers, notices and ports go out in the order in which they were sent;
 * what is sent before the page has linked up waits for it.
 */
export function createPageConnection({ page, desk, openRoad, unlinked }: PageConnectionOptions) {
  // Only the main frame is given the means to connect.
  const sender: Sender = Object.freeze({ page, mainFrame: true })
  const ports = createPortTable({ send, openRoad })
  let socket: WebSocket | undefined
  let early: Uint8Array[] = []
  let closed = false

  function send(frame: readonly unknown[]): void {
    if (closed) return
    const bytes = encodeValue(frame)
    if (socket) socket.send(bytes)
    else early.push(bytes)
  }

  async function answer(id: unknown, channel: string, args: readonly unknown[]): Promise<void> {
    const asker = socket
    // A page that has loaded anew meanwhile counts its own requests from the beginning.
    const reply = (frame: readonly unknown[]) => {
      if (socket === asker) send(frame)
    }
    try {
      reply([Frame.Answer, id, await desk.request(sender, channel, args)])
    } catch (error) {
      reply([Frame.Failure, id, `Error invoking remote method '${channel}': Error: ${errorMessage(error)}`])
    }
  }

  function receive(frame: readonly unknown[]): void {
    const [kind, first, second, third] = frame
    if (kind === Frame.Request && Array.isArray(third)) void answer(first, String(second), third)
    else if (kind === Frame.Notice) desk.notice(String(first), sender, second)
    else ports.receive(frame)
  }

  /** The page has loaded, maybe anew: its earlier link and the ports that went over it are history. */
  function connect(next: WebSocket): void {
    disconnect()
    socket = next
    next.on('message', (data: Buffer) => {
      if (socket !== next) return
      const frame = readFrame(data)
      // A page that sends damaged bytes is no page of ours any more.
      if (frame) receive(frame)
      else next.terminate()
    })
    // A broken connection closes next, which says it all.
    next.on('error', () => undefined)
    next.on('close', () => {
      if (socket !== next) return
      disconnect()
      unlinked?.()
    })
    for (const bytes of early.splice(0)) next.send(bytes)
  }

  function disconnect(): void {
    if (!socket) return
    const last = socket
    socket = undefined
    last.terminate()
    ports.closeAll()
  }

  function close(): void {
    closed = true
    early = []
    disconnect()
    ports.closeAll()
  }

  return {
    connect,
    close,
    send: (channel: string, payload?: unknown, withPorts: readonly MessagePort[] = []) => {
      if (closed) withPorts.forEach((port) => port.close())
      else ports.handOver(withPorts, (ids) => send([Frame.Notice, channel, payload, ids]))
    },
  }
}

function readFrame(data: Uint8Array): readonly unknown[] | undefined {
  try {
    const frame = decodeValue(data)
    return Array.isArray(frame) ? frame : undefined
  } catch {
    return undefined
  }
}

export type PageConnection = ReturnType<typeof createPageConnection>
