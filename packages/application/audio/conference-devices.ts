import type { AudioOutputDevice } from '#domain/audio/output-devices.ts'
import { createOperationBoundary } from '../core/operation-boundary.ts'

export interface AudioOutputDeviceList {
  listOutputDevices(): Promise<readonly AudioOutputDevice[]>
}

/** The sound outputs that are there. None when the system does not say so in time: the mixer must not wait for it. */
export async function conferenceDevices(runtime: AudioOutputDeviceList, timeoutMs = 1000): Promise<readonly AudioOutputDevice[]> {
  const boundary = createOperationBoundary({ timeoutMs })
  try {
    const devices = await boundary.run(() => runtime.listOutputDevices())
    return Array.isArray(devices) ? devices : []
  } catch {
    return []
  } finally {
    boundary.dispose()
  }
}
