import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import { textOf } from '#contracts/core/shape.ts'
import type { Material } from '#contracts/project/project-document.ts'

export type MediaDevice = Pick<MediaDeviceInfo, 'deviceId' | 'groupId' | 'label' | 'kind'>

export interface CaptureDevicePair {
  readonly video: MediaDevice | undefined
  readonly audio: MediaDevice | undefined
}

/** Stand for the system's choice, not for a device. */
const PSEUDO_DEVICES: readonly string[] = ['default', 'communications']

/** The browser writes the maker and model of USB devices behind their names. */
const modelOf = (label: string) => /\([\da-f]{4}:[\da-f]{4}\)$/i.exec(label)?.[0]

/** Finds the camera and the microphone that a material means, also after they came back under other ids. */
export function resolveCaptureDevicePair(
  devices: readonly MediaDevice[],
  material: Pick<Material, 'source' | 'settings'>,
): CaptureDevicePair {
  const { captureId, deviceGroupId, deviceLabel } = captureSourceOf(material)
  const cameras = devices.filter(({ kind }) => kind === 'videoinput')
  // Ids go by the order in which cameras were plugged in: another one may have that of this one now.
  const alike = deviceLabel ? cameras.filter(({ label }) => label === deviceLabel) : []
  const model = modelOf(deviceLabel)
  const isOther = ({ label }: MediaDevice) => model !== undefined && (modelOf(label) ?? model) !== model
  const possible = alike.length > 0 ? alike : cameras.filter((camera) => !isOther(camera))
  const video =
    possible.find(({ deviceId }) => deviceId === captureId) ??
    (deviceGroupId ? possible.find(({ groupId }) => groupId === deviceGroupId) : undefined) ??
    alike[0]

  const { audioDeviceId } = material.settings
  const chosenGroup = textOf(material.settings['audioGroupId'])
  const microphones = devices.filter(({ kind }) => kind === 'audioinput')
  const ofGroup = (group: string | undefined) =>
    group ? microphones.find(({ groupId, deviceId }) => groupId === group && !PSEUDO_DEVICES.includes(deviceId)) : undefined
  const audio =
    microphones.find(({ deviceId }) => deviceId === audioDeviceId) ??
    ofGroup(chosenGroup) ??
    // The camera's own sound was chosen, and the camera may have come back in another group.
    (chosenGroup && chosenGroup === deviceGroupId ? ofGroup(video?.groupId) : undefined)
  return { video, audio }
}
