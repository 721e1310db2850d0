import { tidyUp } from '#platform/page/tidy-up.ts'
import { processorScope } from './audio-worklet-scope.ts'

const FRAMES = 960
/** 16 seconds. Whoever is that late will not come back. */
const MOST_PACKETS = 800
/** Ten seconds. Each leaves a little behind, and clearing much of it away at once would hold up the sound. */
const PULLS_TO_TIDY = 500

interface Packet {
  readonly type: 'pcm'
  readonly frame: number
  readonly frames: number
  readonly packet: Uint8Array<ArrayBuffer>
}

interface TapOrder {
  readonly type: string
  readonly packets?: number
  readonly used?: readonly ArrayBuffer[]
}

const scope = processorScope()

/** Cuts a mix into packets and gives as many as each pull asks for, so that a slow listener is never flooded. */
class OutputPcm extends scope.AudioWorkletProcessor {
  #next: number | undefined
  #samples = new Float32Array(FRAMES * 2)
  #filled = 0
  #firstFrame = 0
  #queue: Packet[] = []
  /** Of packets that the listener has used up. */
  #spare: ArrayBuffer[] = []
  /** Packets that the listener still waits for. */
  #wanted = 0
  #pulls = 0
  #output: MessagePort | undefined
  #done = false
  /** What has sounded is all there is. */
  #ended = false

  constructor() {
    super()
    this.port.onmessage = ({ data }: MessageEvent<{ readonly type: string; readonly port?: MessagePort }>) => {
      if (data.type === 'dispose') this.#close()
      else if (data.type === 'connect' && data.port && !this.#done && !this.#output) this.#connect(data.port)
    }
  }

  #connect(port: MessagePort): void {
    this.#output = port
    port.onmessage = ({ data }: MessageEvent<TapOrder>) => {
      if (data.type === 'cancel') this.#close()
      else if (data.type === 'finish') this.#end()
      else if (data.type === 'pull') {
        this.#wanted = Math.max(this.#wanted, data.packets ?? 1)
        this.#spare.push(...(data.used ?? []))
        this.#flush()
        if (++this.#pulls % PULLS_TO_TIDY === 0) tidyUp()
      }
    }
  }

  #close(): void {
    this.#done = true
    this.#queue = []
    this.#output?.close()
  }

  #end(): void {
    if (this.#ended) return
    this.#ended = true
    if (this.#filled > 0) {
      const packet = new Uint8Array(this.#samples.slice(0, this.#filled * 2).buffer)
      this.#queue.push({ type: 'pcm', frame: this.#firstFrame, frames: this.#filled, packet })
    }
    this.#flush()
  }

  #flush(): void {
    while (this.#wanted > 0) {
      const packet = this.#queue.shift()
      if (packet) this.#wanted--
      else if (this.#ended) this.#wanted = 0
      else return
      this.#output?.postMessage(packet ?? { type: 'end' }, packet ? [packet.packet.buffer] : [])
    }
  }

  /** False when nobody fetches what is ready. */
  #finish(): boolean {
    if (this.#queue.length >= MOST_PACKETS) {
      this.#output?.postMessage({ type: 'error', code: 'OUTPUT_PCM_QUEUE_FULL' })
      this.#close()
      return false
    }
    const packet = new Uint8Array(this.#samples.buffer)
    this.#queue.push({ type: 'pcm', frame: this.#firstFrame, frames: FRAMES, packet })
    this.#samples = new Float32Array(this.#spare.pop() ?? new ArrayBuffer(FRAMES * 8))
    this.#filled = 0
    this.#flush()
    return true
  }

  process([input = []]: readonly (readonly Float32Array[])[], [output = []]: readonly (readonly Float32Array[])[]): boolean {
    if (this.#done) return false
    if (!this.#output || this.#ended) return true
    const length = output[0]?.length ?? 128
    const start = this.#next ?? scope.currentFrame
    this.#next = start + length
    const [left, right = left] = input
    for (let index = 0; index < length; index++) {
      if (this.#filled === 0) this.#firstFrame = start + index
      this.#samples[this.#filled * 2] = left?.[index] ?? 0
      this.#samples[this.#filled * 2 + 1] = right?.[index] ?? 0
      this.#filled++
      if (this.#filled === FRAMES && !this.#finish()) return false
    }
    return true
  }
}

scope.registerProcessor('lyr-output-pcm', OutputPcm)
