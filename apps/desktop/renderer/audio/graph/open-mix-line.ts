import { loadProcessor } from './graph-modules.ts'
import { LINE_BYTES, readLineAhead, readLineHeard } from './mix-line.ts'

/** What a device plays of a mix. */
export interface MixLine {
  /** In the graph of the device. */
  readonly node: AudioNode
  /** When the beginning of the mixer's time is heard, in milliseconds of the page's clock. Nothing as long as that is unknown. */
  heardAt(): number | undefined
  /** For how many seconds nothing has been heard. */
  silence(): number
  close(): void
}

/** Milliseconds. A device that stopped asking for sound goes on telling what was true until then. */
const OLDEST_WORD = 1000

function end(node: AudioWorkletNode): void {
  node.port.postMessage('close')
  node.disconnect()
}

/** Carries a mix to the graph of a device, which runs by the clock of that device. */
export async function openMixLine(mix: AudioNode, context: AudioContext): Promise<MixLine> {
  const mixer = mix.context
  await Promise.all([mixer, context].map((graph) => loadProcessor(graph, 'mix-line')))
  const memory = new SharedArrayBuffer(LINE_BYTES)
  const processorOptions = { memory, burst: context.baseLatency * 1000 }
  const stereo = { channelCount: 2, channelCountMode: 'explicit', channelInterpretation: 'speakers' } as const
  const sender = new AudioWorkletNode(mixer, 'lyr-mix-line-in', { ...stereo, outputChannelCount: [1], processorOptions })
  const node = new AudioWorkletNode(context, 'lyr-mix-line-out', { numberOfInputs: 0, outputChannelCount: [2], processorOptions })
  // Without a way to the output the mixer would not ask it for anything.
  mix.connect(sender).connect(mixer.destination)
  let isOpen = true

  return {
    node,
    heardAt() {
      const ahead = readLineAhead(memory)
      const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp()
      if (ahead === 0 || contextTime === 0 || context.state !== 'running') return undefined
      if (performance.now() - performanceTime > OLDEST_WORD) return undefined
      return performance.timeOrigin + performanceTime - (contextTime + ahead) * 1000
    },
    silence: () => context.currentTime - readLineHeard(memory),
    close() {
      if (!isOpen) return
      isOpen = false
      mix.disconnect(sender)
      end(sender)
      end(node)
    },
  }
}
