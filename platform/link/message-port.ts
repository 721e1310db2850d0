import type { Socket } from 'node:net'
import type { MessageChannel, MessagePort, Unsubscribe } from '../shell.ts'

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

/** One end of a pipe that was made in this process. */
export class LocalPort implements MessagePort {
  private other: LocalPort = this
  private waiting: unknown[] = []
  private readonly messageListeners = new Set<(message: unknown) => void>()
  private readonly closeListeners = new Set<() => void>()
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

  postMessage(message: unknown): void {
    // A connection copies what it sends; here the sender may go on changing his value.
    this.pass(this.other.holder ? message : structuredClone(message))
  }

  start(): void {
    if (this.started || this.holder) return
    this.started = true
    this.other.holder?.open()
    for (const message of this.waiting.splice(0)) this.deliver(message)
  }

  close(): void {
    if (this.closed) return
    this.closed = true
    const { other } = this
    if (other.closed) return
    other.closed = true
    if (other.holder) other.holder.close()
    // After the messages that were posted before it.
    else queueMicrotask(() => other.closeListeners.forEach((listener) => listener()))
  }

  on(name: 'message', listener: (message: unknown) => void): Unsubscribe
  on(name: 'close', listener: () => void): Unsubscribe
  on(name: 'message' | 'close', listener: (message: unknown) => void): Unsubscribe {
    const listeners = name === 'message' ? this.messageListeners : (this.closeListeners as Set<typeof listener>)
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }

  /** Hands this end over. The connection gets what waits here and what the other end posts, and speaks for this end. */
  hold(holder: PortHolder): HeldPort {
    if (this.holder || this.started) throw new Error('A port that was started or handed over can not be handed over again.')
    this.holder = holder
    for (const message of this.waiting.splice(0)) holder.message(message)
    const { other } = this
    if (this.closed) holder.close()
    else if (other.holder) join(holder, other.holder)
    else if (other.started) holder.open()
    return { message: (message) => this.pass(message), close: () => this.close() }
  }

  get ended(): boolean {
    return this.closed
  }

  private pass(message: unknown): void {
    if (this.closed) return
    const { other } = this
    if (other.holder) other.holder.message(message)
    else if (other.started) other.deliver(message)
    else other.waiting.push(message)
  }

  /** Each message in a turn of its own: a listener that throws does not cost the next one. */
  private deliver(message: unknown): void {
    queueMicrotask(() => this.messageListeners.forEach((listener) => listener(message)))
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
