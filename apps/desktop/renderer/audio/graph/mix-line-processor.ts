import { processorScope } from './audio-worklet-scope.ts'
import { createLinePlayer, createLineWriter } from './mix-line.ts'

interface Options {
  readonly processorOptions: { readonly memory: SharedArrayBuffer; readonly burst: number }
}

const scope = processorScope()

/** Both ends of a line stop when they are told to. */
abstract class LineEnd extends scope.AudioWorkletProcessor {
  protected isOpen = true

  constructor() {
    super()
    this.port.onmessage = () => {
      this.isOpen = false
      this.port.close()
    }
  }
}

scope.registerProcessor(
  'lyr-mix-line-in',
  class extends LineEnd {
    readonly #writer

    constructor({ processorOptions }: Options) {
      super()
      this.#writer = createLineWriter(processorOptions.memory, scope.sampleRate)
    }

    process([input = []]: Float32Array[][], [silence = []]: Float32Array[][]): boolean {
      this.#writer.write(input, silence[0]?.length ?? 128, scope.currentTime)
      return this.isOpen
    }
  },
)

scope.registerProcessor(
  'lyr-mix-line-out',
  class extends LineEnd {
    readonly #player

    constructor({ processorOptions }: Options) {
      super()
      this.#player = createLinePlayer(processorOptions.memory, scope.sampleRate, processorOptions.burst)
    }

    process(_: Float32Array[][], [output = []]: Float32Array[][]): boolean {
      this.#player.render(output, scope.currentTime)
      return this.isOpen
    }
  },
)
