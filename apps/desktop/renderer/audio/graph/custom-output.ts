import type { AudioDestination } from '#contracts/audio/audio-graph-state.ts'
import { closeGraph, openDeviceGraph, runOn } from './device-context.ts'
import type { EarlyDevice, NameOutput } from './early-roads.ts'
import type { Mix } from './mixes.ts'
import { openMixLine, type MixLine } from './open-mix-line.ts'
import { type DevicePlayer, type DeviceStore, openSteadyOutput, type SteadyOutput } from './steady-output.ts'

interface ChannelPlayer extends DevicePlayer {
  /** What goes to the device, channel by channel. */
  readonly merger: ChannelMergerNode
}

/** Leads to some channels of a device; nothing when the browser itself can play there. */
export type OpenChannels = (
  deviceId: string,
  channels: readonly number[],
) => Promise<{ readonly deviceId: string; close(): void } | undefined>

export interface CustomOutput extends SteadyOutput<ChannelPlayer> {
  readonly signature: string
  /** Where it really plays. */
  readonly deviceId: string
  readonly early: EarlyDevice | undefined
}

const LET_GO_MS = 1000

const channelsOf = ({ channels = [1, 2] }: AudioDestination) => channels

export const signatureOf = (route: AudioDestination): string => JSON.stringify([route.deviceId, channelsOf(route)])

/** Leads a sound to the channels in use. */
function wireChannels(sound: AudioNode, route: AudioDestination): ChannelMergerNode {
  const { context } = sound
  const { destination } = context
  const channels = channelsOf(route)
  const width = Math.max(2, ...channels)
  if (destination.maxChannelCount < width) throw new Error('На выбранном устройстве недостаточно выходных каналов.')
  destination.channelCount = width
  destination.channelInterpretation = 'discrete'

  const merger = context.createChannelMerger(width)
  const [left = 1, right] = channels
  if (right === undefined) {
    const folded = new GainNode(context, { channelCount: 1, channelCountMode: 'explicit', channelInterpretation: 'speakers' })
    sound.connect(folded).connect(merger, 0, left - 1)
  } else {
    const splitter = context.createChannelSplitter(2)
    sound.connect(splitter)
    splitter.connect(merger, 0, left - 1)
    splitter.connect(merger, 1, right - 1)
  }
  merger.connect(destination)
  return merger
}

async function openPlayer(
  window: Window & typeof globalThis,
  route: AudioDestination,
  mix: Mix,
  store: DeviceStore,
): Promise<ChannelPlayer> {
  const context = await openDeviceGraph(window, route.deviceId, store)
  let line: MixLine | undefined
  const close = () => {
    line?.close()
    closeGraph(context)
  }
  try {
    line = await openMixLine(mix.live, context)
    const merger = wireChannels(line.node, route)
    await runOn(context)
    return { context, line, merger, close }
  } catch (error) {
    close()
    throw error
  }
}

export interface CustomOutputOptions {
  readonly window: Window & typeof globalThis
  readonly route: AudioDestination
  readonly mix: Mix
  /** Runs a step while nobody else is at work on the outputs. */
  readonly inTurn: (step: () => Promise<void>) => Promise<void>
  readonly openChannels: OpenChannels
  readonly nameOutput: NameOutput
}

/** Plays a mix on one or two channels of a device; all its others stay silent. */
export async function openCustomOutput({
  window,
  route,
  mix,
  inTurn,
  openChannels,
  nameOutput,
}: CustomOutputOptions): Promise<CustomOutput> {
  if (!route.deviceId) throw new Error('Сначала выберите устройство пользовательского аудиовыхода.')
  const own = await openChannels(route.deviceId, channelsOf(route))
  const played = own ? { ...route, deviceId: own.deviceId, channels: [1, 2] } : route
  let live: SteadyOutput<ChannelPlayer> | undefined
  try {
    const output = (live = await openSteadyOutput((store) => openPlayer(window, played, mix, store), inTurn))
    const liveHeardAt = () => output.player().line.heardAt()
    // Elsewhere only this page leads it to the right channels.
    const name = channelsOf(played).join() === '1,2' ? await nameOutput(played.deviceId) : undefined
    const early = name && { output: name, liveHeardAt }
    const close = () => {
      output.close()
      // What still plays there would go on in the hall.
      setTimeout(() => own?.close(), LET_GO_MS)
    }
    return { ...output, close, signature: signatureOf(route), deviceId: played.deviceId, early }
  } catch (error) {
    live?.close()
    own?.close()
    throw error
  }
}
