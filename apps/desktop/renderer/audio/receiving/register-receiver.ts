/*
 * Wraps a receiver in an audio worklet processor and registers it under a name. Orders reach the
 * receiver through the node's port, with the ports transferred beside them, and each processing
 * call hands it the first output and the current time of the graph.
 */
import { processorScope } from '../graph/audio-worklet-scope.ts'
import { createReceiver, type ReceiverOptions, type ReceiverOrder } from './receiver.ts'

interface Options {
  readonly processorOptions?: unknown
}

const scope = processorScope()

/** Makes a kind of receiver known to the graph under its name. */
export function registerReceiver(
  name: string,
  optionsOf: (given: unknown, port: MessagePort) => Omit<ReceiverOptions, 'contextRate'>,
): void {
  scope.registerProcessor(
    name,
    class extends scope.AudioWorkletProcessor {
      readonly #receiver

      constructor({ processorOptions }: Options) {
        super()
        this.#receiver = createReceiver({ contextRate: scope.sampleRate, ...optionsOf(processorOptions, this.port) })
        this.port.onmessage = ({ data, ports }: MessageEvent<ReceiverOrder>) => {
          this.#receiver.order(data, ports)
          // The receiver takes the dispose order first; from then on its `render` answers false.
          if (data.type === 'dispose') this.port.close()
        }
      }

      process(_: Float32Array[][], [output = []]: Float32Array[][]): boolean {
        return this.#receiver.render(output, scope.currentTime)
      }
    },
  )
}
