import type { IncomingMessage } from 'node:http'
import type { Socket } from 'node:net'
import { WebSocketServer } from 'ws'
import type { HeldPort, RoadGreeting } from './message-port.ts'
import { decodeValue, encodeValue } from './structured-value.ts'

/** How messages reach the other end of a pipe. */
export interface Way {
  post(message: unknown): void
  end(): void
}

const roads = new WebSocketServer({ noServer: true, perMessageDeflate: false })

/** Takes the socket of a page that holds the other end of a port. From now on the port lives and ends with it. */
export function takeRoad(greeting: RoadGreeting, socket: Socket, port: HeldPort, begin: (way: Way) => void): void {
  const request = { method: 'GET', ...greeting } as IncomingMessage
  roads.handleUpgrade(request, socket, Buffer.alloc(0), (road) => {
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
    road.on('close', port.close)
    begin({ post: (message) => road.send(encodeValue(message)), end: () => road.close() })
  })
}

/** What is posted before the way is there waits for it. */
export function createComingWay() {
  const waiting: unknown[] = []
  let way: Way | undefined
  let ended = false

  return {
    post(message: unknown): void {
      // The sender may go on changing his value.
      if (way) way.post(message)
      else waiting.push(structuredClone(message))
    },
    end(): void {
      ended = true
      way?.end()
    },
    begin(next: Way): void {
      way = next
      for (const message of waiting.splice(0)) next.post(message)
      if (ended) next.end()
    },
  }
}
