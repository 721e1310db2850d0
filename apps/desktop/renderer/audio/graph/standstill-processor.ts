import { processorScope } from './audio-worklet-scope.ts'
import { createStandstillWatch } from './standstill-watch.ts'

const scope = processorScope()

/** Tells that its graph stood still as soon as it goes on, and for how many milliseconds. */
scope.registerProcessor(
  'lyr-standstill',
  class extends scope.AudioWorkletProcessor {
    readonly #watch = createStandstillWatch()
    #isOpen = true

    constructor() {
      super()
      this.port.onmessage = () => {
        this.#isOpen = false
        this.port.close()
      }
    }

    process(): boolean {
      const standstill = this.#watch(Date.now(), scope.currentTime * 1000)
      if (standstill > 0) this.port.postMessage(standstill)
      return this.#isOpen
    }
  },
)
