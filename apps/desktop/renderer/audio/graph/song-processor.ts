import type { SoundPlace } from '#contracts/audio/input-pcm.ts'
import { LANE_SAMPLES, placeOfSamples, REPORT, reportOf } from '#contracts/audio/sound-lanes.ts'
import { processorScope } from './audio-worklet-scope.ts'

interface Options {
  readonly processorOptions: { readonly memory: SharedArrayBuffer; readonly place: Pick<SoundPlace, 'lane' | 'claim'> }
}

const scope = processorScope()

/** Puts what enters into a lane on which it leaves the page, until that is closed. */
scope.registerProcessor(
  'lyr-song',
  class extends scope.AudioWorkletProcessor {
    readonly #claim
    readonly #report
    readonly #ring
    #frames = 0

    constructor({ processorOptions: { memory, place } }: Options) {
      super()
      this.#claim = place.claim
      this.#report = reportOf(memory, place.lane)
      this.#ring = new Float32Array(memory, placeOfSamples(place.lane), LANE_SAMPLES)
    }

    /** Nothing in a channel is silence; one channel goes to both sides. */
    process([input = []]: Float32Array[][], [silence = []]: Float32Array[][]): boolean {
      if (this.#report[REPORT.Claim] !== this.#claim) return false
      const [left, right = left] = input
      const length = silence[0]?.length ?? 128
      for (let frame = 0; frame < length; ++frame) {
        const at = ((this.#frames + frame) * 2) & (LANE_SAMPLES - 1)
        this.#ring[at] = left?.[frame] ?? 0
        this.#ring[at + 1] = right?.[frame] ?? 0
      }
      this.#frames += length
      Atomics.store(this.#report, REPORT.Beats, this.#frames | 0)
      return true
    }
  },
)
