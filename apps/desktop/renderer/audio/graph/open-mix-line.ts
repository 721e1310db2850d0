import { LINE_BYTES, readLineDelay } from './mix-line.ts'

/** What a device plays of a mix. */
export interface MixLine {
  /** In the graph of the device. */
  readonly node: AudioNode
  /** Milliseconds from the mixer to the ear. */
  delay(): number
  close(): void
}

const modules = new WeakMap<BaseAudioContext, Promise<void>>()

function load(context: BaseAudioContext): Promise<void> {
  const known = modules.get(context)
  if (known) return known
  const loading = context.audioWorklet.addModule('mix-line-processor.js')
  modules.set(context, loading)
  loading.catch(() => modules.delete(context))
  return loading
}

/** Carries a mix to the graph of a device, which runs by the clock of that device. */
export async function openMixLine(mix: AudioNode, context: AudioContext): Promise<MixLine> {
  const mixer = mix.context
  await Promise.all([load(mixer), load(context)])
  const memory = new SharedArrayBuffer(LINE_BYTES)
  const processorOptions = { memory }
  const stereo = { channelCount: 2, channelCountMode: 'explicit', channelInterpretation: 'speakers' } as const
  const sender = new AudioWorkletNode(mixer, 'lyr-mix-line-in', { ...stereo, outputChannelCount: [1], processorOptions })
  const node = new AudioWorkletNode(context, 'lyr-mix-line-out', { numberOfInputs: 0, outputChannelCount: [2], processorOptions })
  // Without a way to the output the mixer would not ask it for anything.
  mix.connect(sender).connect(mixer.destination)
  let isOpen = true

  return {
    node,
    delay: () => readLineDelay(memory) + (context.baseLatency + context.outputLatency) * 1000,
    close() {
      if (!isOpen) return
      isOpen = false
      mix.disconnect(sender)
      for (const end of [sender, node]) {
        end.port.postMessage('close')
        end.disconnect()
      }
    },
  }
}
