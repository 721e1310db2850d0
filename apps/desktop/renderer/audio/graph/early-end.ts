import { closeGraph, openDeviceGraph, runOn } from './device-context.ts'
import type { EarlyEnd } from './early-roads.ts'

/**
 * Seconds that the browser computes at once for a device; it keeps three times as much in store. A machine may stand still for
 * twice as long and nobody hears it. Faders are heard as much later.
 */
const STORE = 0.032

/** An entrance in a graph of its own. `wire` leads what enters to the device. */
export async function openEarlyEnd(
  window: Window & typeof globalThis,
  deviceId: string,
  wire: (sound: AudioNode) => void,
  about: Pick<EarlyEnd, 'output' | 'liveHeardAt'>,
): Promise<DeviceEnd> {
  const context = await openDeviceGraph(window, deviceId, STORE)
  const entrance = new GainNode(context)

  function close(): void {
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
  return { ...about, context, entrance, close }
}

export interface DeviceEnd extends EarlyEnd {
  readonly context: AudioContext
  close(): void
}
