import type { Socket } from 'node:net'
import { Frame } from '../link/frames.ts'
import { type HeldPort, LocalPort, type RoadGreeting } from '../link/message-port.ts'
import { createComingWay, takeRoad, type Way } from '../link/road.ts'
import { createNotices } from '../notices.ts'
import type { MessagePort } from '../shell.ts'
import { ProcessFrame } from './process-frames.ts'

interface ParentNotices {
  message: (message: unknown, ports: readonly MessagePort[]) => void
}

interface FarPort extends HeldPort {
  begin(way: Way): void
}

const notices = createNotices<ParentNotices>()
const ports = new Map<number, FarPort>()

// The main process may end at any moment: what was on its way is lost then, and this process ends too.
const send = (frame: readonly unknown[]) => void process.send?.(frame, undefined, undefined, () => undefined)

/** A port that was handed to this process. What the script posts waits until the other end has found its place. */
function openPort(id: number): MessagePort {
  const { port1, port2 } = LocalPort.pair()
  const way = createComingWay()
  const far = port2.hold({ message: way.post, close: way.end, open: () => undefined })
  ports.set(id, { ...far, begin: way.begin })
  return port1
}

function openWay(id: number): void {
  ports.get(id)?.begin({
    post: (message) => send([Frame.PortMessage, id, message]),
    end() {
      ports.delete(id)
      send([Frame.PortClose, id])
    },
  })
}

/** The other end is in a page, and this is its socket. */
function openRoad(id: number, greeting: RoadGreeting, socket: Socket): void {
  const port = ports.get(id)
  ports.delete(id)
  if (!port) return void socket.destroy()
  const close = () => {
    port.close()
    send([Frame.PortClose, id])
  }
  takeRoad(greeting, socket, { message: port.message, close }, port.begin)
}

function receive([kind, first, second]: readonly unknown[], socket?: Socket): void {
  const id = first as number
  if (kind === ProcessFrame.Message) notices.emit('message', first, (second as readonly number[]).map(openPort))
  else if (kind === ProcessFrame.Road && socket) openRoad(id, second as RoadGreeting, socket)
  else if (kind === Frame.PortOpen) openWay(id)
  else if (kind === Frame.PortMessage) ports.get(id)?.message(second)
  else if (kind === Frame.PortClose) {
    ports.get(id)?.close()
    ports.delete(id)
  }
}

/** What a worker process hears from the studio and says to it. Messages wait for the first listener. */
export const parentPort = Object.freeze({
  postMessage: (message: unknown) => send([ProcessFrame.Message, message]),
  on(name: 'message', listener: ParentNotices['message']) {
    const end = notices.on(name, listener)
    if (process.listenerCount('message') === 0) {
      process.on('message', (frame, socket) => receive(frame as readonly unknown[], socket as Socket | undefined))
      process.once('disconnect', () => process.exit())
      // The studio may have ended while this script was still being loaded.
      if (!process.connected) process.exit()
    }
    return end
  },
})
