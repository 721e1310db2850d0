/** What the audio thread offers to a processor; the page itself has none of it. */
export interface ProcessorScope {
  readonly currentFrame: number
  /** In seconds. */
  readonly currentTime: number
  readonly sampleRate: number
  readonly AudioWorkletProcessor: new () => { readonly port: MessagePort }
  registerProcessor(name: string, processor: new (...options: never[]) => object): void
}

export const processorScope = (): ProcessorScope => globalThis as unknown as ProcessorScope
