import type { AudioDestination } from '#contracts/audio/audio-graph-state.ts'
import { closeGraph, openDeviceGraph, runOn } from './device-context.ts'
import type { Mix } from './mixes.ts'
import { openMixLine, type MixLine } from './open-mix-line.ts'

export interface CustomOutput {
  readonly context: AudioContext
  readonly signature: string
  /** What goes to the device, channel by channel. */
  readonly merger: ChannelMergerNode
  close(): void
}

const channelsOf = ({ channels = [1, 2] }: AudioDestination) => channels

export const signatureOf = (route: AudioDestination): string => JSON.stringify([route.deviceId, channelsOf(route)])

/** Plays a mix on one or two channels of a device; all its others stay silent. */
export async function openCustomOutput(
  window: Window & typeof globalThis,
  route: AudioDestination,
  mix: Mix,
): Promise<CustomOutput> {
  if (!route.deviceId) throw new Error('Сначала выберите устройство пользовательского аудиовыхода.')
  const context = await openDeviceGraph(window, route.deviceId)
  let line: MixLine | undefined
  const close = () => {
    line?.close()
    closeGraph(context)
  }
  try {
    const channels = channelsOf(route)
    const width = Math.max(2, ...channels)
    const { destination } = context
    if (destination.maxChannelCount < width) throw new Error('На выбранном устройстве недостаточно выходных каналов.')
    destination.channelCount = width
    destination.channelInterpretation = 'discrete'

    const merger = context.createChannelMerger(width)
    line = await openMixLine(mix.gain, context)
    const [left = 1, right] = channels
    if (right === undefined) {
      const folded = new GainNode(context, { channelCount: 1, channelCountMode: 'explicit', channelInterpretation: 'speakers' })
      line.node.connect(folded).connect(merger, 0, left - 1)
    } else {
      const splitter = context.createChannelSplitter(2)
      line.node.connect(splitter)
      splitter.connect(merger, 0, left - 1)
      splitter.connect(merger, 1, right - 1)
    }
    merger.connect(destination)
    await runOn(context)
    return { context, signature: signatureOf(route), merger, close }
  } catch (error) {
    close()
    throw error
  }
}
