import { canChooseDevice, canChooseGraphDevice, closeGraph, isOnDevice, openDeviceGraph, runOn } from './device-context.ts'
import type { EarlyDevice, NameOutput } from './early-roads.ts'
import type { Mix } from './mixes.ts'
import { openMixLine, type MixLine } from './open-mix-line.ts'
import { type DevicePlayer, type DeviceStore, openSteadyOutput, type SteadyOutput } from './steady-output.ts'

const play = (element: HTMLMediaElement) => element.play().catch(() => undefined)
const sinkOf = (deviceId: string) => (deviceId === 'default' ? '' : deviceId)

export interface DeviceOutputOptions {
  readonly window: Window & typeof globalThis
  readonly mix: Mix
  /** Runs a step while nobody else is at work on the outputs. */
  readonly inTurn: (step: () => Promise<void>) => Promise<void>
  /** Told whenever sound that is there early can be played on the device, or no more. */
  readonly tellEarly: (device: EarlyDevice | undefined) => void
  /** What is opened meanwhile stays on its device, whatever the system chooses. */
  readonly byName: (open: () => Promise<void>) => Promise<void>
  readonly nameOutput: NameOutput
}

/** Plays a mix on one device. The old one goes on until the new one plays. */
export function createDeviceOutput({ window, mix, inTurn, tellEarly, byName, nameOutput }: DeviceOutputOptions) {
  /** Plays the mix where a graph can't choose its device. */
  const element = window.document.createElement('audio')
  element.srcObject = mix.output.stream
  let current: { readonly deviceId: string; readonly output: SteadyOutput<DevicePlayer> } | undefined

  function close(): void {
    if (!current) return
    tellEarly(undefined)
    current.output.close()
    current = undefined
  }

  async function open(sinkId: string, store: DeviceStore): Promise<DevicePlayer> {
    const context = await openDeviceGraph(window, sinkId, store)
    let line: MixLine | undefined
    const end = () => {
      line?.close()
      closeGraph(context)
    }
    try {
      line = await openMixLine(mix.live, context)
      line.node.connect(context.destination)
      await runOn(context)
      if (context.state !== 'running' || !isOnDevice(context, sinkId)) throw new Error('AUDIO_OUTPUT_SELECTION_UNAVAILABLE')
      return { context, line, close: end }
    } catch (error) {
      end()
      throw error
    }
  }

  async function playByGraph(deviceId: string): Promise<void> {
    const sinkId = sinkOf(deviceId)
    const known = current?.deviceId === deviceId ? current.output.player().context : undefined
    const isThere = () => known !== undefined && isOnDevice(known, sinkId)
    const plays = () => isThere() && known?.state === 'running'
    const openOn = (step: () => Promise<void>) => (sinkId === '' ? step() : byName(step))
    // Every click and every pad asks for this, and must not wait for the sound server.
    if (plays()) return
    await openOn(async () => {
      if (known && isThere()) await runOn(known)
      if (plays()) return
      const output = await openSteadyOutput(
        (store) => open(sinkId, store),
        (step) => inTurn(() => openOn(step)),
      )
      const name = await nameOutput(sinkId).catch(() => undefined)
      element.pause()
      close()
      current = { deviceId, output }
      tellEarly(name && { output: name, liveHeardAt: () => output.player().line.heardAt() })
    })
  }

  async function playByElement(deviceId: string): Promise<void> {
    close()
    if (canChooseDevice(element) && deviceId !== 'internal' && element.sinkId !== deviceId) await element.setSinkId(deviceId)
    await play(element)
  }

  async function configure(deviceId: string | null, enabled: boolean): Promise<void> {
    if (!enabled || !deviceId) {
      element.pause()
      close()
    } else if (canChooseGraphDevice(window) && deviceId !== 'internal') await playByGraph(deviceId)
    else await playByElement(deviceId)
  }

  return {
    /** With no device, or switched off, nothing is heard. */
    configure,
    close(): void {
      element.pause()
      close()
    },
    /** Where the sound can be measured on its way to the device. */
    carrier() {
      if (!current) return undefined
      const { context, line } = current.output.player()
      return { context, nodes: [line.node] }
    },
    /** When the beginning of the mixer's time is heard, in milliseconds of the page's clock. Nothing while nothing is. */
    heardAt: (): number | undefined => current?.output.player().line.heardAt(),
  }
}

export type DeviceOutput = ReturnType<typeof createDeviceOutput>
