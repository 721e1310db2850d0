import { isFilledText, isRecord } from '#contracts/core/shape.ts'
import type { AudioOutputDevice, DeviceNames } from '#domain/audio/output-devices.ts'

/**
 * What outputs are called, also while they are away: so the operator reads which one is missing, and another studio finds it.
 * `list`: those that are there, or none when nobody can tell.
 */
export function createOutputNames(window: Window, list: () => Promise<readonly AudioOutputDevice[]>) {
  const names = new Map<string, string>()
  function learn(id: string, name: unknown): void {
    if (isFilledText(name)) names.set(id, name)
  }

  async function readDevices(): Promise<readonly AudioOutputDevice[]> {
    const devices = await list()
    for (const { id, label } of devices) learn(id, label)
    return devices
  }
  const follow = () => void readDevices()
  const { mediaDevices } = window.navigator
  mediaDevices?.addEventListener('devicechange', follow)

  return Object.freeze({
    readDevices,
    /** Takes over the names of a stored profile. */
    learnFrom(stored: unknown): void {
      if (isRecord(stored)) for (const [id, name] of Object.entries(stored)) learn(id, name)
    },
    of: (id: string): string | undefined => names.get(id),
    /** Of the devices that these routes name. */
    chosen: (routes: Readonly<Record<string, { readonly deviceId: string }>>): DeviceNames =>
      Object.fromEntries([...names].filter(([id]) => Object.values(routes).some(({ deviceId }) => deviceId === id))),
    dispose: (): void => mediaDevices?.removeEventListener('devicechange', follow),
  })
}

export type OutputNames = ReturnType<typeof createOutputNames>
