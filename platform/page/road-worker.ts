import { ROAD_ADDRESS } from '../link/frames.ts'
import { decodeValue, encodeValue } from '../link/structured-value.ts'
import { keepTidy } from './tidy-up.ts'

let open = 0
let isRelieved = false

/**
 * Carries ports between this page and the studio's processes, each on a socket of its own: sound and pictures never wait for
 * the page's own thread, and those of worker processes not for the main process either.
 */
function openRoad(token: string, port: MessagePort): void {
  open++
  const socket = new WebSocket(ROAD_ADDRESS + token)
  socket.binaryType = 'arraybuffer'
  socket.onopen = () => {
    port.onmessage = ({ data }) => socket.send(encodeValue(data))
  }
  socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => {
    const buffers: ArrayBuffer[] = []
    const message = decodeValue(new Uint8Array(data), buffers)
    port.postMessage(message, buffers)
  }
  socket.onclose = () => {
    port.close()
    open--
    endIfDone()
  }
  port.addEventListener('close', () => socket.close())
}

function endIfDone(): void {
  if (isRelieved && open === 0) self.close()
}

/** Null: another worker has taken over, and this one stays only for the roads that it has. */
self.onmessage = ({ data }: MessageEvent<{ readonly token: string; readonly port: MessagePort } | null>) => {
  if (data) return openRoad(data.token, data.port)
  isRelieved = true
  endIfDone()
}

keepTidy()
