import { processorScope } from './graph/audio-worklet-scope.ts'
import { createLanePlayback, type LanePlayback } from './receiving/lane-playback.ts'
import type { LaneWay } from './receiving/receiver.ts'

interface Options {
  readonly processorOptions: { readonly heard: SharedArrayBuffer }
}

const scope = processorScope()
/** Seconds. A film that stood still for longer begins by the other way: this one would be too late for its first sounds. */
const REST = 0.2

/** Plays a film in the graph of a device, as the mixer does in its own, and tells whenever it begins or ceases to be able to. */
scope.registerProcessor(
  'lyr-early-sound',
  class extends scope.AudioWorkletProcessor {
    readonly #heard
    #playback: LanePlayback | undefined
    #plays = false
    #lastMove = -Infinity
    #isOpen = true

    constructor({ processorOptions }: Options) {
      super()
      this.#heard = new Float64Array(processorOptions.heard)
      this.port.onmessage = ({ data }: MessageEvent<LaneWay | 'none' | 'close'>) => this.#take(data)
    }

    #take(way: LaneWay | 'none' | 'close'): void {
      this.#playback = undefined
      if (way === 'close') {
        this.#isOpen = false
        this.port.close()
      } else if (way !== 'none') {
        const options = { memory: way.memory, ...way.place, heard: this.#heard }
        this.#playback = createLanePlayback({ ...options, contextRate: scope.sampleRate, initialBufferMs: 0, targetBufferMs: 0 })
      }
    }

    process(_: Float32Array[][], [output = []]: Float32Array[][]): boolean {
      const { currentTime } = scope
      const comes = this.#playback?.render(output, currentTime) ?? false
      if (comes && !this.#playback?.rests()) this.#lastMove = currentTime
      const plays = comes && currentTime - this.#lastMove < REST
      if (plays !== this.#plays) this.port.postMessage(plays)
      this.#plays = plays
      return this.#isOpen
    }
  },
)
