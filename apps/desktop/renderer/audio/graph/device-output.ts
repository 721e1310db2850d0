import { canChooseDevice, canChooseGraphDevice, closeGraph, isOnDevice, openDeviceGraph, runOn } from './device-context.ts'
import { followStandstills } from './follow-standstills.ts'
import type { Mix } from './mixes.ts'
import { openMixLine, type MixLine } from './open-mix-line.ts'

interface Playing {
  readonly context: AudioContext
  readonly line: MixLine
  readonly deviceId: string
  /** Which of the stores it has. */
  readonly store: number
  readonly endWatch: () => void
}

const play = (element: HTMLMediaElement) => element.play().catch(() => undefined)
const sinkOf = (deviceId: string) => (deviceId === 'default' ? '' : deviceId)

/** Seconds that the browser computes at once for a device; it keeps three times as much in store. */
const STORES = ['interactive', 0.021, 0.042] as const
/** Milliseconds. Two standstills within so long are no accident: the machine is now and then away for longer than the store. */
const STANDSTILLS_WITHIN = 60_000
const LOOK_MS = 10
const MOST_LOOKS = 100

const sleep = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds))

function end({ context, line, endWatch }: Playing): void {
  endWatch()
  line.close()
  closeGraph(context)
}

/** Until the first sound of it has reached the ear. */
async function untilHeard({ context, line }: Playing): Promise<void> {
  for (let look = 0; look < MOST_LOOKS && line.heardAt() === undefined; ++look) await sleep(LOOK_MS)
  await sleep(context.outputLatency * 1000)
}

/**
 * Plays a mix on one device. The old one goes on until the new one plays. A device that runs dry now and then gets a larger
 * store; `inTurn` lets it change over when nobody else is at work on the outputs.
 */
export function createDeviceOutput(
  window: Window & typeof globalThis,
  mix: Mix,
  inTurn: (step: () => Promise<void>) => Promise<void>,
) {
  /** Plays the mix where a graph can't choose its device. */
  const element = window.document.createElement('audio')
  element.srcObject = mix.output.stream
  let current: Playing | undefined
  let lastStandstill = -Infinity
  let isEnlarging = false

  function close(): void {
    if (current) end(current)
    current = undefined
  }

  async function open(deviceId: string, store = 0): Promise<Playing> {
    const sinkId = sinkOf(deviceId)
    const context = await openDeviceGraph(window, sinkId, STORES[store])
    let line: MixLine | undefined
    try {
      line = await openMixLine(mix.gain, context)
      line.node.connect(context.destination)
      await runOn(context)
      if (context.state !== 'running' || !isOnDevice(context, sinkId)) throw new Error('AUDIO_OUTPUT_SELECTION_UNAVAILABLE')
      return { context, line, deviceId, store, endWatch: followStandstills(context, noteStandstill) }
    } catch (error) {
      line?.close()
      closeGraph(context)
      throw error
    }
  }

  function noteStandstill(): void {
    const isAccident = performance.now() - lastStandstill > STANDSTILLS_WITHIN
    lastStandstill = performance.now()
    if (isAccident || isEnlarging || !current || current.store === STORES.length - 1) return
    isEnlarging = true
    enlargeStore(current)
      .catch(() => undefined)
      .finally(() => (isEnlarging = false))
  }

  async function enlargeStore(before: Playing): Promise<void> {
    const next = await open(before.deviceId, before.store + 1)
    let isWanted = false
    try {
      await untilHeard(next)
      await inTurn(async () => {
        isWanted = current === before
        if (!isWanted) return
        end(before)
        current = next
      })
    } finally {
      if (!isWanted) end(next)
    }
  }

  async function configure(deviceId: string | null, enabled: boolean): Promise<void> {
    if (!enabled || !deviceId) {
      element.pause()
      close()
      return
    }
    if (canChooseGraphDevice(window) && deviceId !== 'internal') {
      const sinkId = sinkOf(deviceId)
      if (current?.deviceId === deviceId && isOnDevice(current.context, sinkId)) {
        await runOn(current.context)
        if (current.context.state === 'running' && isOnDevice(current.context, sinkId)) return
      }
      const next = await open(deviceId)
      element.pause()
      close()
      current = next
      return
    }
    close()
    if (canChooseDevice(element) && deviceId !== 'internal' && element.sinkId !== deviceId) await element.setSinkId(deviceId)
    await play(element)
  }

  return {
    /** With no device, or switched off, nothing is heard. */
    configure,
    close(): void {
      element.pause()
      close()
    },
    /** Where the sound can be measured on its way to the device. */
    carrier: () => current && { context: current.context, node: current.line.node },
    /** When the beginning of the mixer's time is heard, in milliseconds of the page's clock. Nothing while nothing is. */
    heardAt: (): number | undefined => current?.line.heardAt(),
  }
}

export type DeviceOutput = ReturnType<typeof createDeviceOutput>
