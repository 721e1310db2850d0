import type { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import { type WebSocket, WebSocketServer } from 'ws'
import { Frame } from '../link/frames.ts'
import { type HeldPort, LocalPort, type RoadGreeting } from '../link/message-port.ts'
import { decodeValue, encodeValue } from '../link/structured-value.ts'
import { createNotices } from '../notices.ts'
import type { MessagePort } from '../shell.ts'
import { ProcessFrame } from './process-frames.ts'

interface ParentNotices {
  message: (message: unknown, ports: readonly MessagePort[]) => void
}

/** How the messages of this process reach the other end of a pipe. */
interface Way {
  post(message: unknown): void
  end(): void
}

interface FarPort extends HeldPort {
  begin(way: Way): void
}

const links = new WebSocketServer({ noServer: true, perMessageDeflate: false })
const notices = createNotices<ParentNotices>()
const ports = new Map<number, FarPort>()

// The main process may end at any moment: what was on its way is lost then, and this process ends too.
const send = (frame: readonly unknown[]) => void process.send?.(frame, undefined, undefined, () => undefined)

/** A port that was handed to this process. What the script posts waits until the other end has found its place. */
function openPort(id: number): MessagePort {
  const { port1, port2 } = LocalPort.pair()
  const waiting: unknown[] = []
  let way: Way | undefined
  let closed = false
  const far = port2.hold({
    message(message) {
      if (way) way.post(message)
      else waiting.push(structuredClone(message))
    },
    close() {
      closed = true
      way?.end()
    },
    open: () => undefined,
  })
  ports.set(id, {
    ...far,
    begin(next) {
      way = next
      for (const message of waiting.splice(0)) next.post(message)
      if (closed) next.end()
    },
  })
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

/** The other end is in a page, and this is its socket. From now on the port lives and ends with it. */
function openRoad(id: number, road: WebSocket): void {
  const port = ports.get(id)
  ports.delete(id)
  if (!port) return road.close()
  road.on('message', (data: Buffer) => {
    try {
      port.message(decodeValue(data))
    } catch {
      // A page that sends damaged bytes is no page of the studio any more.
      road.terminate()
    }
  })
  // A broken connection closes next, which says it all.
  road.on('error', () => undefined)
  road.on('close', () => {
    port.close()
    send([Frame.PortClose, id])
  })
  port.begin({ post: (message) => road.send(encodeValue(message)), end: () => road.close() })
}

function receive([kind, first, second]: readonly unknown[], socket?: Socket): void {
  const id = first as number
  if (kind === ProcessFrame.Message) notices.emit('message', first, (second as readonly number[]).map(openPort))
  else if (kind === ProcessFrame.Road && socket) {
    const request = { method: 'GET', ...(second as RoadGreeting) } as IncomingMessage
    links.handleUpgrade(request, socket, Buffer.alloc(0), (road) => openRoad(id, road))
  } else if (kind === Frame.PortOpen) openWay(id)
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
