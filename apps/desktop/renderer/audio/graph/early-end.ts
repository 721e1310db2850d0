import { createMiddleValue } from '../output-clock.ts'
import { closeGraph, openDeviceGraph, runOn } from './device-context.ts'

/** Where films and the like enter a device: in a graph of its own, beside that of live sound. */
export interface EarlyEnd {
  readonly context: AudioContext
  /** As loud as the mix. */
  readonly entrance: GainNode
  /** When the beginning of this graph's time is heard, in milliseconds of the page's clock. 0: nobody knows yet. */
  readonly heard: SharedArrayBuffer
  /** The same of the mixer's time, where its sound comes the live way. */
  readonly liveHeardAt: () => number | undefined
  close(): void
}

/**
 * Seconds that the browser computes at once for a device; it keeps three times as much in store. A machine may stand still for
 * twice as long and nobody hears it. Faders are heard as much later.
 */
const STORE = 0.032
const LOOK_MS = 100

/** `wire` leads what enters to the device. */
export async function openEarlyEnd(
  window: Window & typeof globalThis,
  deviceId: string,
  wire: (sound: AudioNode) => void,
  liveHeardAt: EarlyEnd['liveHeardAt'],
): Promise<EarlyEnd> {
  const context = await openDeviceGraph(window, deviceId, STORE)
  const heard = new SharedArrayBuffer(Float64Array.BYTES_PER_ELEMENT)
  const entrance = new GainNode(context, { gain: 0 })
  const middle = createMiddleValue()

  function look(): void {
    const { contextTime = 0, performanceTime = 0 } = context.getOutputTimestamp()
    if (contextTime === 0 || context.state !== 'running') return
    const value = middle(window.performance.timeOrigin + performanceTime - contextTime * 1000)
    if (value !== undefined) new Float64Array(heard)[0] = value
  }
  const timer = setInterval(look, LOOK_MS)

  function close(): void {
    clearInterval(timer)
    entrance.disconnect()
    closeGraph(context)
  }
  try {
    wire(entrance)
    await runOn(context)
  } catch (error) {
    close()
    throw error
  }
  return { context, entrance, heard, liveHeardAt, close }
}
