import type { AudioOutputDevice } from '#domain/audio/output-devices.ts'

export interface OutputLabel {
  readonly id: string
  readonly label: string
}

/** Outputs that the studio has made for its own use begin so. */
const OWN_OUTPUTS = /^ЛИР: /

export const mediaDevices = async ({ navigator }: Window): Promise<readonly MediaDeviceInfo[]> =>
  (await navigator.mediaDevices?.enumerateDevices()) ?? []

export const audioOutputs = (devices: readonly MediaDeviceInfo[]) => devices.filter(({ kind }) => kind === 'audiooutput')

/** Every device that plays sound; those that belong to a display are called after it. */
export async function listOutputDevices(
  window: Window,
  displayLabels: () => Promise<readonly OutputLabel[]>,
): Promise<readonly (AudioOutputDevice & OutputLabel)[]> {
  const [devices, labels] = await Promise.all([mediaDevices(window), displayLabels().catch(() => [])])
  return audioOutputs(devices)
    .filter(({ label }) => !OWN_OUTPUTS.test(label))
    .map(({ deviceId, label }, index) => {
      const id = deviceId || 'default'
      return { id, label: labels.find((one) => one.id === id)?.label || label || `Аудиовыход ${index + 1}` }
    })
}
