import type { Socket } from 'node:net'
import { createNotices } from '../notices.ts'
import type { MessageChannel, MessagePort } from '../shell.ts'
import { createComingWay, takeRoad } from './road.ts'

/** What a worker process needs to greet a page that comes on its own socket. */
export interface RoadGreeting {
  readonly url: string
  readonly headers: Readonly<Record<string, string | string[] | undefined>>
}

export type TakeRoad = (greeting: RoadGreeting, socket: Socket) => void

/** A connection to which one end of a pipe was handed over: the page or process behind it holds that end. */
export interface PortHolder {
  message(message: unknown): void
  close(): void
  /** The other end listens in this process, or behind a connection like this one: what is posted there may come here. */
  open(): void
  /** Of a worker process: takes a socket whose other side is the page that holds the other end. */
  readonly takeRoad?: TakeRoad
  /** Of a page: lets it connect to the process that holds the other end. */
  openRoad?(takeRoad: TakeRoad): void
}

/** How a connection speaks for the end it holds. */
export interface HeldPort {
  message(message: unknown): void
  close(): void
}

interface PortNotices {
  message: (message: unknown) => void
  close: () => void
}

/** One end of a pipe that was made in this process. */
export class LocalPort implements MessagePort {
  private readonly notices = createNotices<PortNotices>()
  readonly on = this.notices.on
  private other: LocalPort = this
  private waiting: unknown[] = []
  private holder: PortHolder | undefined
  private started = false
  private closed = false

  static pair(): { readonly port1: LocalPort; readonly port2: LocalPort } {
    const port1 = new LocalPort()
    const port2 = new LocalPort()
    port1.other = port2
    port2.other = port1
    return { port1, port2 }
  }

  get isClosed(): boolean {
    return this.closed
  }

  postMessage(message: unknown): void {
    const { other } = this
    if (this.closed) return
    if (other.holder) {
      other.holder.message(message)
      return
    }
    // The sender may go on changing his value.
    other.waiting.push(structuredClone(message))
    queueMicrotask(() => other.drain())
  }

  start(): void {
    if (this.started || this.holder) return
    this.started = true
    this.other.openWay()
    queueMicrotask(() => this.drain())
  }

  close(): void {
    if (this.closed) return
    this.waiting = []
    this.started = false
    this.closed = true
    const { other } = this
    if (other.closed) return
    other.closed = true
    if (other.holder) other.holder.close()
    // After the messages that were posted before it.
    else queueMicrotask(() => other.notices.emit('close'))
  }

  /** Hands this end over. The connection gets what waits here and what the other end posts, and speaks for this end. */
  hold(holder: PortHolder): HeldPort {
    if (this.holder || this.started) throw new Error('A port that was started or handed over can not be handed over again.')
    this.holder = holder
    for (const message of this.waiting.splice(0)) holder.message(message)
    const { other } = this
    if (this.closed) holder.close()
    else if (other.holder) join(holder, other.holder)
    else if (other.started) this.openWay()
    return { message: (message) => this.pass(message), close: () => this.close() }
  }

  /** The other end listens here. A page brings its messages on a socket of their own, whatever its own thread is busy with. */
  private openWay(): void {
    const { holder } = this
    if (!holder?.openRoad) return holder?.open()
    const way = createComingWay()
    let isHeld = true
    const letGo = () => {
      if (isHeld) holder.close()
      isHeld = false
    }
    this.holder = {
      message: way.post,
      close() {
        way.end()
        letGo()
      },
      open: () => undefined,
    }
    const port: HeldPort = {
      message: (message) => this.pass(message),
      close: () => {
        letGo()
        this.close()
      },
    }
    holder.openRoad((greeting, socket) => takeRoad(greeting, socket, port, way.begin))
  }

  /** What came over a connection is a copy already. */
  private pass(message: unknown): void {
    const { other } = this
    if (this.closed) return
    if (other.holder) other.holder.message(message)
    else {
      other.waiting.push(message)
      other.drain()
    }
  }

  private drain(): void {
    while (this.started && this.waiting.length > 0) this.notices.emit('message', this.waiting.shift())
  }
}

/** Sound and pictures between a page and a worker process go past this process, on a socket of their own. */
function join(one: PortHolder, two: PortHolder): void {
  if (one.openRoad && two.takeRoad) one.openRoad(two.takeRoad)
  else if (two.openRoad && one.takeRoad) two.openRoad(one.takeRoad)
  else {
    one.open()
    two.open()
  }
}

export const createMessageChannel = (): MessageChannel => LocalPort.pair()
