import type { AudioDestination } from '#contracts/audio/audio-graph-state.ts'
import type { OpenOnDevice } from '#platform/sound/device-openings.ts'
import { canChooseDevice, canChooseGraphDevice, closeGraph, isOnDevice, openDeviceGraph, runOn } from './device-context.ts'
import type { EarlyDevice } from './early-roads.ts'
import { leadToChannels } from './lead-to-channels.ts'
import type { Mix } from './mixes.ts'
import { openMixLine, type MixLine } from './open-mix-line.ts'
import type { OutputServer } from './output-server.ts'
import { type DevicePlayer, type DeviceStore, openSteadyOutput, type SteadyOutput } from './steady-output.ts'

interface Player extends DevicePlayer {
  /** What goes to the device. */
  readonly end: AudioNode
}

interface Playing {
  readonly signature: string
  /** Where it really plays: some channels of a device can be a device of their own. */
  readonly deviceId: string
  readonly output: SteadyOutput<Player>
  readonly early: EarlyDevice | undefined
  nameAgain(): Promise<void>
  close(): void
}

export interface DeviceOutputOptions {
  readonly window: Window & typeof globalThis
  readonly mix: Mix
  /** On which channels of its device a route plays, and on no others. Nothing where that is left to the sound server. */
  readonly channelsOf: (route: AudioDestination) => readonly number[] | undefined
  readonly server: Pick<OutputServer, 'openChannels' | 'nameOutput'>
  readonly openOn: OpenOnDevice
  /** Runs a step while nobody else is at work on this output. */
  readonly inTurn: (step: () => Promise<void>) => Promise<void>
  /** Told whenever sound that is there early can be played on the device, or no more. */
  readonly tellEarly: (device: EarlyDevice | undefined) => void
}

const LET_GO_MS = 1000

const play = (element: HTMLMediaElement) => element.play().catch(() => undefined)
const sinkOf = (deviceId: string) => (deviceId === 'default' ? '' : deviceId)

/** Plays a mix on one device. What played before goes on until the new device plays, also when that fails. */
export function createDeviceOutput(options: DeviceOutputOptions) {
  const { window, mix, channelsOf, server, openOn, inTurn, tellEarly } = options
  /** Plays the mix where a graph can't choose its device. */
  const element = window.document.createElement('audio')
  element.srcObject = mix.output.stream
  let current: Playing | undefined

  const signatureOf = (route: AudioDestination) => JSON.stringify([route.deviceId, channelsOf(route)])

  async function openPlayer(
    deviceId: string,
    channels: readonly number[] | undefined,
    store: DeviceStore,
    volume: number,
  ): Promise<Player> {
    const sinkId = sinkOf(deviceId)
    const context = await openDeviceGraph(window, sinkId, store)
    let line: MixLine | undefined
    const close = () => {
      line?.close()
      closeGraph(context)
    }
    try {
      line = await openMixLine(mix.live, context)
      const end = channels ? leadToChannels(line.node, channels) : line.node
      const fader = new GainNode(context, { gain: volume })
      end.connect(fader).connect(context.destination)
      await runOn(context)
      if (context.state !== 'running' || !isOnDevice(context, sinkId)) throw new Error('AUDIO_OUTPUT_SELECTION_UNAVAILABLE')
      return { context, line, end, volume: fader.gain, close }
    } catch (error) {
      close()
      throw error
    }
  }

  async function open(route: AudioDestination): Promise<Playing> {
    const wanted = channelsOf(route)
    const own = wanted && (await server.openChannels(route.deviceId, wanted))
    const deviceId = own?.deviceId ?? route.deviceId
    const channels = own ? [1, 2] : wanted
    try {
      const output = await openSteadyOutput(
        (store, volume) => openOn(deviceId, () => openPlayer(deviceId, channels, store, volume)),
        inTurn,
      )
      // Elsewhere only this page leads it to the right channels.
      const isPlain = !channels || channels.join() === '1,2'
      const findName = () => server.nameOutput(deviceId).catch(() => undefined)
      const name = isPlain ? await findName() : undefined
      const early = name && { output: name, liveHeardAt: () => output.player().line.heardAt() }
      return {
        signature: signatureOf(route),
        deviceId,
        output,
        early,
        async nameAgain() {
          if (early) early.output = (await findName()) ?? early.output
        },
        close() {
          output.close()
          // What still plays there would go on in the hall.
          setTimeout(() => own?.close(), LET_GO_MS)
        },
      }
    } catch (error) {
      own?.close()
      throw error
    }
  }

  function replace(next?: Playing): void {
    if (current) tellEarly(undefined)
    current?.close()
    current = next
    if (next) tellEarly(next.early)
  }

  async function playByGraph(route: AudioDestination): Promise<void> {
    const context = current?.signature === signatureOf(route) ? current.output.player().context : undefined
    const plays = () => context?.state === 'running'
    // Every click asks for this, and must not wait for the sound server.
    if (plays()) return
    if (context) await openOn(route.deviceId, () => runOn(context))
    if (plays()) return
    const next = await open(route)
    element.pause()
    replace(next)
  }

  async function playByElement({ deviceId }: AudioDestination): Promise<void> {
    replace()
    if (canChooseDevice(element) && deviceId !== 'internal' && element.sinkId !== deviceId) await element.setSinkId(deviceId)
    await play(element)
  }

  return {
    play: (route: AudioDestination): Promise<void> =>
      canChooseGraphDevice(window) && route.deviceId !== 'internal' ? playByGraph(route) : playByElement(route),
    close(): void {
      element.pause()
      replace()
    },
    /** The device on which it plays. */
    deviceId: (): string | undefined => current?.deviceId,
    /** Devices of one name are told apart by their number, which changes as others of them come and go. */
    nameAgain: (): void => void current?.nameAgain(),
    /** Whether it would go on as it is. */
    isFor: (route: AudioDestination): boolean => current?.signature === signatureOf(route),
    /** Where the sound can be measured on its way to the device. */
    carrier() {
      if (!current) return undefined
      const { context, end } = current.output.player()
      return { context, nodes: [end] }
    },
    /** When the beginning of the mixer's time is heard, in milliseconds of the page's clock. Nothing while nothing is. */
    heardAt: (): number | undefined => current?.output.player().line.heardAt(),
  }
}

export type DeviceOutput = ReturnType<typeof createDeviceOutput>
