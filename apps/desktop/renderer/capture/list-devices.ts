import type { CaptureSourceEntry } from '#contracts/capture/capture-source.ts'

const PHONES = /iphone|continuity|камера\s*\(iphone\)/i

/** The cameras and cards of this machine as the operator chooses them, each with its own microphone. Phones are none. */
export async function listDeviceEntries(
  mediaDevices: Pick<MediaDevices, 'enumerateDevices'>,
): Promise<readonly CaptureSourceEntry[]> {
  const devices = await mediaDevices.enumerateDevices()
  return devices
    .filter(({ kind, label }) => kind === 'videoinput' && !PHONES.test(label))
    .map(({ deviceId, groupId, label }, index) => {
      const audio = groupId ? devices.find((device) => device.kind === 'audioinput' && device.groupId === groupId) : undefined
      return {
        id: deviceId,
        kind: 'device',
        name: label || `Видеовход ${index + 1}`,
        deviceLabel: label,
        deviceGroupId: groupId,
        audioDeviceId: audio?.deviceId ?? '',
        audioGroupId: audio?.groupId ?? '',
        thumbnailUrl: '',
        continuityCamera: false,
      }
    })
}
