import { readFileSync } from 'node:fs'
import { connect, type Socket } from 'node:net'
import { homedir } from 'node:os'
import { join } from 'node:path'

/** An event as it came, the kind in the first byte. Further answers to one request count as events too. */
export type XEvent = Buffer

export interface XConnection {
  readonly root: number
  /** The first of the numbers that this connection may give to what it makes. */
  readonly firstResource: number
  /** Sends a request that has no answer. */
  send(opcode: number, detail: number, body: Buffer): void
  /** Sends a request and gives its answer. */
  ask(opcode: number, detail: number, body: Buffer): Promise<Buffer>
  onEvent(listener: (event: XEvent) => void): void
  close(): void
}

interface DisplayAddress {
  readonly host: string
  readonly number: string
}

function parseDisplay(display: string): DisplayAddress {
  const match = /^(.*):(\d+)(?:\.\d+)?$/.exec(display)
  if (!match) throw new Error(`"${display}" is not the address of a screen`)
  return { host: match[1] ?? '', number: match[2] ?? '0' }
}

/** The key that lets this user's programs in, from the file in which the session keeps it. */
function readCookie({ number }: DisplayAddress): { name: string; data: Buffer } | undefined {
  let file: Buffer
  try {
    file = readFileSync(process.env['XAUTHORITY'] ?? join(homedir(), '.Xauthority'))
  } catch {
    return undefined
  }
  let offset = 0
  const field = () => {
    const start = offset + 2
    offset = start + file.readUInt16BE(offset)
    return file.subarray(start, offset)
  }
  while (offset + 2 < file.length) {
    offset += 2
    field()
    const display = field().toString()
    const name = field().toString()
    const data = field()
    if ((display === number || display === '') && name === 'MIT-MAGIC-COOKIE-1') return { name, data }
  }
  return undefined
}

/** 32-bit numbers as a request carries them. */
export const words = (...values: readonly number[]) => Buffer.from(Uint32Array.from(values, (value) => value >>> 0).buffer)

const QUERY_EXTENSION = 98

/** Where the requests and events of an extension begin. Nothing when the screen does not have it. */
export async function findExtension(x: XConnection, name: string) {
  const text = Buffer.from(name)
  const answer = await x.ask(QUERY_EXTENSION, 0, Buffer.concat([Buffer.from([text.length, 0, 0, 0]), text]))
  return answer[8] === 0 ? undefined : { opcode: answer[9] ?? 0, firstEvent: answer[10] ?? 0 }
}

const padded = (bytes: Buffer) => Buffer.concat([bytes, Buffer.alloc((4 - (bytes.length % 4)) % 4)])

function greeting(address: DisplayAddress): Buffer {
  const cookie = readCookie(address)
  const name = Buffer.from(cookie?.name ?? '')
  const data = cookie?.data ?? Buffer.alloc(0)
  const head = Buffer.alloc(12)
  head.write('l')
  head.writeUInt16LE(11, 2)
  head.writeUInt16LE(name.length, 6)
  head.writeUInt16LE(data.length, 8)
  return Buffer.concat([head, padded(name), padded(data)])
}

/** Speaks the X protocol with the screen's server: what the browser can't tell about its windows is asked there. */
export async function connectX(display: string): Promise<XConnection> {
  const address = parseDisplay(display)
  const local = address.host === '' || address.host === 'unix'
  const socket: Socket = local
    ? connect(`/tmp/.X11-unix/X${address.number}`)
    : connect(6000 + Number(address.number), address.host)
  const pending = new Map<number, { resolve: (answer: Buffer) => void; reject: (error: Error) => void }>()
  const listeners: ((event: XEvent) => void)[] = []
  let received: Buffer = Buffer.alloc(0)
  let sequence = 0
  let welcomed: ((ids: { root: number; firstResource: number }) => void) | undefined
  let refused: ((error: Error) => void) | undefined

  const ids = new Promise<{ root: number; firstResource: number }>((resolve, reject) => {
    welcomed = resolve
    refused = reject
  })

  function receiveWelcome(): boolean {
    if (received.length < 8) return false
    const length = 8 + received.readUInt16LE(6) * 4
    if (received.length < length) return false
    if (received[0] !== 1) {
      refused?.(new Error(`The screen refuses the studio: ${received.subarray(8, 8 + (received[1] ?? 0)).toString()}`))
      socket.destroy()
      return false
    }
    const vendor = received.readUInt16LE(24)
    const formats = received[29] ?? 0
    const root = received.readUInt32LE(40 + Math.ceil(vendor / 4) * 4 + formats * 8)
    welcomed?.({ root, firstResource: received.readUInt32LE(12) })
    welcomed = undefined
    received = received.subarray(length)
    return true
  }

  function receiveMessage(): boolean {
    if (received.length < 32) return false
    const kind = (received[0] ?? 0) & 0x7f
    // Answers and generic events can be longer than the 32 bytes of everything else.
    const length = kind === 1 || kind === 35 ? 32 + received.readUInt32LE(4) * 4 : 32
    if (received.length < length) return false
    const message = Buffer.from(received.subarray(0, length))
    received = received.subarray(length)
    const waiting = kind <= 1 ? pending.get(message.readUInt16LE(2)) : undefined
    if (kind <= 1) pending.delete(message.readUInt16LE(2))
    if (kind === 1 && waiting) waiting.resolve(message)
    else if (kind === 0) waiting?.reject(new Error(`The screen refused a request (error ${message[1]})`))
    else for (const listener of listeners) listener(message)
    return true
  }

  socket.on('data', (chunk: Buffer) => {
    received = received.length === 0 ? chunk : Buffer.concat([received, chunk])
    while (welcomed ? receiveWelcome() : receiveMessage());
  })
  const end = (error?: Error) => {
    const reason = error ?? new Error('The connection to the screen has ended')
    refused?.(reason)
    for (const { reject } of pending.values()) reject(reason)
    pending.clear()
  }
  socket.on('error', end)
  socket.on('close', () => end())
  socket.write(greeting(address))

  function send(opcode: number, detail: number, body: Buffer): void {
    sequence = (sequence + 1) & 0xffff
    const content = padded(body)
    const head = Buffer.from([opcode, detail, 0, 0])
    head.writeUInt16LE(1 + content.length / 4, 2)
    if (!socket.destroyed) socket.write(Buffer.concat([head, content]))
  }

  return {
    ...(await ids),
    send,
    ask(opcode, detail, body) {
      if (socket.destroyed) return Promise.reject(new Error('The connection to the screen has ended'))
      send(opcode, detail, body)
      return new Promise((resolve, reject) => pending.set(sequence, { resolve, reject }))
    },
    onEvent: (listener) => void listeners.push(listener),
    close: () => socket.destroy(),
  }
}
