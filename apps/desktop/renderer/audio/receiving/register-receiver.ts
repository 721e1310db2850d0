import { createReceiver, type ReceiverOptions, type ReceiverOrder } from './receiver.ts'

/* What the audio thread offers; the standard library has no types for it. */
declare const currentTime: number
declare const sampleRate: number
declare abstract class AudioWorkletProcessor {
  readonly port: MessagePort
  abstract process(inputs: Float32Array[][], outputs: Float32Array[][]): boolean
}
declare function registerProcessor(
  name: string,
  processor: new (options: { readonly processorOptions?: unknown }) => AudioWorkletProcessor,
): void

/** Makes a kind of receiver known to the graph under its name. */
export function registerReceiver(
  name: string,
  optionsOf: (given: unknown, port: MessagePort) => Omit<ReceiverOptions, 'contextRate'>,
): void {
  registerProcessor(
    name,
    class extends AudioWorkletProcessor {
      private readonly receiver

      constructor({ processorOptions }: { readonly processorOptions?: unknown }) {
        super()
        this.receiver = createReceiver({ contextRate: sampleRate, ...optionsOf(processorOptions, this.port) })
        this.port.onmessage = ({ data, ports }: MessageEvent<ReceiverOrder>) => {
          this.receiver.order(data, ports)
          if (data.type === 'dispose') this.port.close()
        }
      }

      override process(_: Float32Array[][], [output = []]: Float32Array[][]): boolean {
        return this.receiver.render(output, currentTime)
      }
    },
  )
}
