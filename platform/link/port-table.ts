import type { MessagePort } from '../shell.ts'
import { Frame } from './frames.ts'
import { type HeldPort, LocalPort, type PortHolder, type TakeRoad } from './message-port.ts'

export interface PortTableOptions {
  readonly send: (frame: readonly unknown[]) => void
  /** Of a link to a worker process. */
  readonly takeRoad?: (id: number, ...road: Parameters<TakeRoad>) => void
  /** Of a link to a page: makes a one-time token that leads a socket of the page to `takeRoad`. */
  readonly openRoad?: (takeRoad: TakeRoad) => string
}

/** The port ends that one page or process holds, by the numbers under which its link names them. */
export function createPortTable({ send, takeRoad, openRoad }: PortTableOptions) {
  const held = new Map<number, HeldPort>()
  let lastId = 0

  function holderOf(id: number): PortHolder {
    return {
      message: (message) => send([Frame.PortMessage, id, message]),
      close: () => {
        held.delete(id)
        send([Frame.PortClose, id])
      },
      open: () => send([Frame.PortOpen, id]),
      ...(takeRoad && { takeRoad: (greeting, socket) => takeRoad(id, greeting, socket) }),
      ...(openRoad && { openRoad: (take) => send([Frame.PortRoad, id, openRoad(take)]) }),
    }
  }

  /** `announce` sends the message that brings the ports; only then may anything be said about them. */
  function handOver(ports: readonly MessagePort[], announce: (ids: readonly number[]) => void): void {
    const locals = ports.map((port) => {
      if (!(port instanceof LocalPort)) throw new TypeError('Only ports of this process can be handed over.')
      return port
    })
    const ids = locals.map(() => ++lastId)
    announce(ids)
    locals.forEach((port, index) => {
      const id = ids[index] as number
      const far = port.hold(holderOf(id))
      if (!port.isClosed) held.set(id, far)
    })
  }

  function receive([kind, id, message]: readonly unknown[]): void {
    const port = held.get(id as number)
    if (kind === Frame.PortMessage) port?.message(message)
    else if (kind === Frame.PortClose) {
      held.delete(id as number)
      port?.close()
    }
  }

  function closeAll(): void {
    const ports = [...held.values()]
    held.clear()
    for (const port of ports) port.close()
  }

  return { handOver, receive, closeAll }
}
