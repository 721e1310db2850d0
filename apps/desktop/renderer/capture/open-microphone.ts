import type { Material } from '#contracts/project/project-document.ts'
import { resolveCaptureDevicePair } from './capture-device-pair.ts'

/** How the browser is asked for a microphone with its sound as it is. */
export const plainSound = (deviceId: string): MediaTrackConstraints => ({
  echoCancellation: false,
  noiseSuppression: false,
  autoGainControl: false,
  deviceId: { exact: deviceId },
})

/** Opens the microphone that was chosen for a camera; answers nothing when it is away. */
export async function openMicrophone(
  mediaDevices: MediaDevices,
  material: Material,
  signal?: AbortSignal,
): Promise<MediaStream | undefined> {
  const { audio } = resolveCaptureDevicePair(await mediaDevices.enumerateDevices(), material)
  signal?.throwIfAborted()
  return audio && mediaDevices.getUserMedia({ audio: plainSound(audio.deviceId) })
}
