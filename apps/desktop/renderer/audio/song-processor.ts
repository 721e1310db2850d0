import { processorScope } from './graph/audio-worklet-scope.ts'
import { createLaneWriter } from './graph/lane-writer.ts'

const scope = processorScope()

/** Puts what enters where the page's own sound leaves, until that is closed. */
scope.registerProcessor(
  'lyr-song',
  class extends scope.AudioWorkletProcessor {
    readonly #write

    constructor({ processorOptions }: { readonly processorOptions: Parameters<typeof createLaneWriter>[0] }) {
      super()
      this.#write = createLaneWriter(processorOptions)
    }

    process([input = []]: Float32Array[][], [silence = []]: Float32Array[][]): boolean {
      return this.#write(input, silence[0]?.length ?? 128)
    }
  },
)
