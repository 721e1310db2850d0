import { showSurfaces } from '../frames/page-surfaces.ts'
import { canPaintPages, paintPage } from '../frames/paint-page.ts'
import { Frame, LINK_ADDRESS, PASS_NAME, type PagePass } from '../link/frames.ts'
import { decodeValue, encodeValue } from '../link/structured-value.ts'
import { createNotices } from '../notices.ts'
import type { Unsubscribe } from '../shell.ts'

const ENDED = 'The studio has ended.'
/** The browser gives back what a socket held only when its worker ends. */
const ROADS_PER_WORKER = 20

type Listener = (payload: unknown, ports: readonly MessagePort[]) => void

export interface PageLink {
  readonly pageArguments: readonly string[]
  readonly environment: PagePass['environment']
  /** Asks the main process. A failure there rejects with its text. */
  invoke(channel: string, ...args: readonly unknown[]): Promise<unknown>
  send(channel: string, payload?: unknown): void
  on(channel: string, listener: Listener): Unsubscribe
}

/**
 * The page's side of its link to the main process, for the page's bridge alone: the pass that opens it is taken from
 * the window, so later scripts can't link up. Notices reach the page once all its scripts have run.
 */
export function openPageLink(): PageLink {
  const { secret, pageArguments, environment } = takePass()
  const requests = new Map<number, { resolve: (value: unknown) => void; reject: (error: Error) => void }>()
  const notices = createNotices<Record<string, Listener>>()
  const ports = new Map<number, MessagePort>()
  const early: Uint8Array<ArrayBuffer>[] = []
  let socket: WebSocket | undefined
  let lastRequest = 0
  let roadWorker: Worker | undefined
  let roadsTaken = 0

  function send(frame: readonly unknown[]): void {
    const bytes = encodeValue(frame)
    if (!socket || socket.readyState === WebSocket.CONNECTING) early.push(bytes)
    else socket.send(bytes)
  }

  function connect(): void {
    socket = new WebSocket(`${LINK_ADDRESS}${secret}`)
    socket.binaryType = 'arraybuffer'
    socket.onopen = () => {
      for (const bytes of early.splice(0)) socket?.send(bytes)
    }
    socket.onmessage = ({ data }: MessageEvent<ArrayBuffer>) => receive(data)
    socket.onclose = () => {
      for (const { reject } of requests.values()) reject(new Error(ENDED))
      requests.clear()
      for (const port of ports.values()) port.close()
      ports.clear()
    }
  }

  function receive(data: ArrayBuffer): void {
    const buffers: ArrayBuffer[] = []
    const [kind, name, value, ids] = decodeValue(new Uint8Array(data), buffers) as readonly [number, never, unknown, number[]]
    if (kind === Frame.Notice) notices.emit(name, value, ids.map(openPort))
    else if (kind === Frame.Answer || kind === Frame.Failure) settle(kind, name, value)
    else if (kind === Frame.PortMessage) ports.get(name)?.postMessage(value, buffers)
    else if (kind === Frame.PortOpen) ports.get(name)?.start()
    else if (kind === Frame.PortRoad) takeRoad(name, String(value))
    else if (kind === Frame.PortClose) {
      ports.get(name)?.close()
      ports.delete(name)
    }
  }

  function settle(kind: number, id: number, value: unknown): void {
    const request = requests.get(id)
    requests.delete(id)
    if (kind === Frame.Answer) request?.resolve(value)
    else request?.reject(new Error(String(value)))
  }

  /** The page gets a port of its own. What it posts there waits in the other end until that end is started. */
  function openPort(id: number): MessagePort {
    const { port1, port2 } = new MessageChannel()
    ports.set(id, port2)
    port2.addEventListener('message', ({ data }) => send([Frame.PortMessage, id, data]))
    port2.addEventListener('close', () => {
      if (ports.delete(id)) send([Frame.PortClose, id])
    })
    return port1
  }

  /** A worker of this page speaks to the process at the far end directly, undisturbed by what runs here. */
  function takeRoad(id: number, token: string): void {
    const port = ports.get(id)
    if (!port) return
    ports.delete(id)
    if (roadsTaken++ % ROADS_PER_WORKER === 0) {
      roadWorker?.postMessage(null)
      roadWorker = new Worker(new URL('./road-worker.js', import.meta.url), { type: 'module', name: 'roads' })
    }
    roadWorker?.postMessage({ token, port }, [port])
  }

  // Deferred scripts have all run by then, so that nobody misses the first notices.
  document.addEventListener('DOMContentLoaded', connect, { once: true })

  const link: PageLink = Object.freeze({
    pageArguments,
    environment,
    invoke: (channel: string, ...args: readonly unknown[]) =>
      new Promise<unknown>((resolve, reject) => {
        if (socket?.readyState === WebSocket.CLOSED) throw new Error(ENDED)
        const id = ++lastRequest
        send([Frame.Request, id, channel, args])
        requests.set(id, { resolve, reject })
      }),
    send: (channel: string, payload?: unknown) => send([Frame.Notice, channel, payload]),
    on: notices.on,
  })
  if (!environment.painting) showSurfaces(link)
  else if (canPaintPages()) paintPage(link, environment.painting)
  return link
}

function takePass(): PagePass {
  const pass: unknown = Reflect.get(window, PASS_NAME)
  if (typeof pass !== 'string') throw new Error('This page was not opened by the studio.')
  Reflect.deleteProperty(window, PASS_NAME)
  return JSON.parse(pass) as PagePass
}
