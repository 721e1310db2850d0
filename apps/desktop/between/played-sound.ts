import type { PlayedDecoder } from '#application/video/played-decoders.ts'
import type { ProcessAudioRequest } from '#contracts/audio/process-audio-protocol.ts'
import type { MessageChannel, UtilityProcess } from '#platform/shell.ts'

/** How loud each file is. */
export type Heard = Readonly<Record<string, number>>

/** In seconds. No file comes to its end here, nor what is planned for that. */
const NEVER = 100_000
const SILENCE = (): Heard => ({})

/** A node of the page's graph. Every ramp is at its end at once. */
export class PlayedNode extends EventTarget {
  readonly #from = new Set<PlayedNode>()
  readonly #to = new Set<PlayedNode>()
  readonly context
  readonly gain
  /** What begins here. */
  sound = SILENCE

  constructor(context: object, { gain: value = 1 } = {}) {
    super()
    this.context = context
    const gain = { value, cancelScheduledValues() {}, setValueAtTime: set, linearRampToValueAtTime: set, setTargetAtTime: set }
    function set(level: number, time: number): void {
      if (time < NEVER) gain.value = level
    }
    this.gain = gain
  }
  connect(next: PlayedNode): PlayedNode {
    this.#to.add(next)
    next.#from.add(this)
    return next
  }
  disconnect(next?: PlayedNode): void {
    for (const one of next ? [next] : [...this.#to]) {
      if (!this.#to.delete(one)) throw new DOMException('Not connected.', 'InvalidAccessError')
      one.#from.delete(this)
    }
  }
  heard(): Heard {
    const level = this.gain.value
    const all: Record<string, number> = {}
    for (const heard of [this.sound(), ...[...this.#from].map((node) => node.heard())])
      for (const [file, own] of Object.entries(heard)) if (own * level > 0) all[file] = (all[file] ?? 0) + own * level
    return all
  }
}

/** A pipe for sound: whoever has its one end says what the other one plays. */
interface Pipe {
  sound?: () => Heard
  close(): void
}
export function createPipe(): MessageChannel {
  const pipe: Pipe = { close() {} }
  return { port1: pipe, port2: pipe } as unknown as MessageChannel
}

/** Plays what comes through a pipe. */
class PlayedReceiver extends PlayedNode {
  readonly port = Object.assign(new EventTarget(), {
    start() {},
    postMessage: ({ type }: { readonly type: string }, [pipe]: readonly Pipe[] = []) => {
      if (type !== 'say') this.sound = () => pipe?.sound?.() ?? {}
    },
  })
}

/** What the page's modules make by name. */
export const PLAYED_NODES = { GainNode: PlayedNode, DelayNode: PlayedNode, AudioWorkletNode: PlayedReceiver }

export class PlayedContext extends EventTarget {
  readonly audioWorklet = { addModule: async () => {} }
  readonly destination = new PlayedNode(this)
  readonly currentTime = 0
  state = 'suspended'

  async resume(): Promise<void> {
    this.state = 'running'
  }
  async close(): Promise<void> {
    this.state = 'closed'
  }
  createGain = () => new PlayedNode(this)
  createMediaElementSource = ({ sound }: PlayedPlayer) => Object.assign(new PlayedNode(this), { sound })
  createMediaStreamDestination(): PlayedNode {
    const node = new PlayedNode(this)
    return Object.assign(node, { stream: { node } })
  }
}

/** A player of the browser. `reach` fails where a file can't be read. */
export class PlayedPlayer extends EventTarget {
  readonly HAVE_CURRENT_DATA = 2
  readonly HAVE_FUTURE_DATA = 3
  readonly dataset = {}
  readonly duration = 2 * NEVER
  currentTime = 0
  paused = true
  muted = false
  readyState = 0
  error: unknown = null
  file = ''
  readonly #reach
  #loading = Promise.resolve()

  constructor(reach: (file: string) => Promise<void>) {
    super()
    this.#reach = reach
  }
  /** After what has brought it about, and in its turn. */
  #tell(name: string): void {
    setTimeout(() => this.dispatchEvent(new Event(name)), 0)
  }
  hasAttribute = () => this.file !== ''
  removeAttribute = () => void (this.file = '')
  set src(address: string) {
    this.file = Buffer.from(address.replace(/^.*\/|\?.*$/g, ''), 'base64url').toString()
    this.load()
  }
  load(): void {
    Object.assign(this, { paused: true, readyState: 0, error: null })
    this.#tell('emptied')
    const { file } = this
    const loading = file === '' ? new Promise<void>(() => {}) : this.#reach(file)
    this.#loading = loading
    const end = (name: string, state: object) => {
      if (loading !== this.#loading) return
      Object.assign(this, state)
      this.#tell(name)
    }
    loading.then(
      () => end('loadedmetadata', { readyState: 4 }),
      (error: unknown) => end('error', { error }),
    )
  }
  async play(): Promise<void> {
    const loading = this.#loading
    if (this.paused) this.#tell('play')
    this.paused = false
    await loading
    if (this.paused || loading !== this.#loading) throw new DOMException('Not any more.', 'AbortError')
    this.#tell('playing')
  }
  pause(): void {
    if (!this.paused) this.#tell('pause')
    this.paused = true
  }
  sound = (): Heard => (this.paused || this.muted || this.readyState === 0 ? {} : { [this.file]: 1 })
}

/** The film of a decoder, while it plays. */
function filmOf({ orders }: PlayedDecoder): Heard {
  const film = orders.findLast(({ type }) => type === 'start' || type === 'park')
  const pace = orders.findLast((order) => order === film || (order.type === 'properties' && 'pause' in order.values))
  return film?.type === 'start' && pace?.type === 'properties' && pace.values['pause'] === false ? { [film.location]: 1 } : {}
}

/** The process that takes the sound of films out of their decoders. */
export function playSoundProcess(decoders: readonly PlayedDecoder[]): UtilityProcess {
  const sources = new Map<string, number | undefined>()
  const rowOf = (pid = 0) => ({ pid, startedAt: '', name: '', bundleId: `${pid}`, parentPid: 1, ancestors: [], ownProcess: true })
  let tell: (message: object) => void = () => {}

  function answer(request: ProcessAudioRequest, [pipe]: readonly unknown[]): unknown {
    if (request.type === 'list') return decoders.map(({ pid }) => rowOf(pid))
    if (request.type === 'describe-process') return rowOf(request.pid)
    if (request.type === 'start') sources.set(request.sourceId, request.processes[0]?.pid)
    if (request.type === 'stop') sources.delete(request.sourceId)
    if (request.type === 'connect')
      (pipe as Pipe).sound = () => {
        const decoder = decoders.find(({ pid }) => pid === sources.get(request.sourceId))
        return decoder ? filmOf(decoder) : {}
      }
    return { ok: true }
  }

  return {
    pid: 1,
    kill() {},
    postMessage(message, ports = []) {
      const value = answer(message as ProcessAudioRequest, ports)
      setTimeout(() => tell({ ...(message as object), value, error: null }), 0)
    },
    on(name: string, listener: (message: never) => void) {
      if (name === 'message') tell = listener as typeof tell
      if (name === 'message') setTimeout(() => tell({ type: 'ready' }), 0)
      return () => {}
    },
  }
}
