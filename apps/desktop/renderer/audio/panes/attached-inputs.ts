import { AUDIO_COMMAND_TYPES as TYPES } from '#contracts/audio/audio-command.ts'
import type { HardwareAudioDevice } from '#contracts/audio/hardware-audio-protocol.ts'
import { isWritten } from '#contracts/core/shape.ts'
import type { AudioGraphCoordinator } from '#application/audio/audio-graph-coordinator.ts'
import { hardwareInputRoutes, inputChannels, inputGain, type HardwareAudioInput } from '#domain/audio/hardware-audio-inputs.ts'
import { audioCommandSender } from '../audio-command-sender.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { createDeviceStreams, DeviceStream } from './device-streams.ts'

export interface AttachedInputsOptions {
  readonly graph: Pick<AudioGraphCoordinator, 'handle'>
  readonly runtime: Pick<
    AudioGraphRuntime,
    'getProcessingContext' | 'bindAudioNode' | 'unbindMediaElement' | 'activateProcessing'
  >
  readonly streams: ReturnType<typeof createDeviceStreams>
}

interface Attachment {
  readonly stream: DeviceStream
  readonly selection: ReturnType<typeof selectHardwareChannels>
  readonly gain: GainNode
  readonly analyser: AnalyserNode
}

const METER_SAMPLES = 256
const GAIN_SECONDS = 0.01
const sourceOf = (id: string) => `hardware:${id}`

/** Takes one channel of a device to both ears, or two to one each. */
export function selectHardwareChannels(context: AudioContext, node: AudioNode, channels: readonly number[], count: number) {
  const splitter = new ChannelSplitterNode(context, { numberOfOutputs: count })
  const merger = new ChannelMergerNode(context, { numberOfInputs: 2 })
  const [left = 1, right = left] = channels
  node.connect(splitter)
  splitter.connect(merger, left - 1, 0)
  splitter.connect(merger, right - 1, 1)
  return {
    node: merger,
    dispose(): void {
      node.disconnect(splitter)
      splitter.disconnect()
      merger.disconnect()
    },
  }
}

/** The inputs whose sound is in the mixer now. */
export function createAttachedInputs({ graph, runtime, streams }: AttachedInputsOptions) {
  const attached = new Map<string, Attachment>()
  const samples = new Float32Array(METER_SAMPLES)
  const send = audioCommandSender(graph)

  async function detach(id: string): Promise<void> {
    const attachment = attached.get(id)
    if (!attachment) return
    attached.delete(id)
    const { stream, selection, gain, analyser } = attachment
    runtime.unbindMediaElement(sourceOf(id), { node: gain })
    selection.dispose()
    gain.disconnect()
    analyser.disconnect()
    try {
      await send(TYPES.detach, sourceOf(id))
    } finally {
      await streams.leave(stream, id)
    }
  }

  /** With the name by which other lists offer it. */
  const introduce = ({ id, name }: Pick<HardwareAudioInput, 'id' | 'name'>) =>
    send(TYPES.attach, sourceOf(id), { sourceKind: 'microphone', bus: 'microphone', ...(isWritten(name) && { name }) })

  async function enter(input: HardwareAudioInput, { stream, gain }: Attachment): Promise<void> {
    const sourceId = sourceOf(input.id)
    await introduce(input)
    await send(TYPES.sourceRoutes, sourceId, { routes: hardwareInputRoutes(input.routes) })
    await send(TYPES.level, sourceId, { level: input.level })
    await send(TYPES.mute, sourceId, { muted: input.muted })
    runtime.bindAudioNode(sourceId, gain)
    await runtime.activateProcessing()
    await stream.heard
  }

  /** A device may take its time, and the operator moves the faders meanwhile: `loudness` tells where they are by then. */
  async function attach(
    input: HardwareAudioInput,
    device: HardwareAudioDevice,
    loudness: () => Pick<HardwareAudioInput, 'gainDb' | 'level'>,
  ): Promise<void> {
    const { id } = input
    inputChannels(input.channels, device.channels)
    const stream = await streams.open(device.id)
    stream.users.add(id)
    try {
      const { gainDb, level } = loudness()
      const channels = inputChannels(input.channels, stream.channels)
      const context = runtime.getProcessingContext()
      const selection = selectHardwareChannels(context, stream.receiver.node, channels, stream.channels)
      const gain = new GainNode(context, { gain: inputGain(gainDb) })
      const analyser = new AnalyserNode(context, { fftSize: METER_SAMPLES })
      selection.node.connect(gain)
      gain.connect(analyser)
      const attachment = { stream, selection, gain, analyser }
      attached.set(id, attachment)
      await enter({ ...input, level }, attachment)
    } catch (error) {
      if (attached.has(id)) await detach(id).catch(() => undefined)
      else await streams.leave(stream, id)
      throw error
    }
  }

  return {
    attach,
    detach,
    has: (id: string): boolean => attached.has(id),
    ids: (): readonly string[] => [...attached.keys()],
    /** Of a device. */
    idsOn: (uid: string): readonly string[] => [...attached].filter(([, { stream }]) => stream.uid === uid).map(([id]) => id),
    /** Tells the mixer about an input, unless it isn't there. */
    tell: async (id: string, type: Parameters<typeof send>[0], fields: object): Promise<unknown> =>
      attached.has(id) ? send(type, sourceOf(id), fields) : undefined,
    async rename(id: string, name: string): Promise<void> {
      if (attached.has(id)) await introduce({ id, name })
    },
    setGain(id: string, gainDb: number): void {
      const gain = attached.get(id)?.gain
      gain?.gain.setTargetAtTime(inputGain(gainDb), gain.context.currentTime, GAIN_SECONDS)
    },
    /** How loud it is right now, from 0 to 1. */
    readLevel(id: string): number {
      const analyser = attached.get(id)?.analyser
      if (!analyser) return 0
      analyser.getFloatTimeDomainData(samples)
      const power = samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length
      return Math.min(1, 2 * Math.sqrt(power))
    },
  }
}
