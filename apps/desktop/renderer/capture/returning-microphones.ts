import type { Material } from '#contracts/project/project-document.ts'
import { captureKey, lacksSound, liveSounds, type AcquiredCapture } from './acquired-capture.ts'
import { stopTracks } from './camera-modes.ts'
import { openMicrophone } from './open-microphone.ts'

export interface ReturningMicrophonesOptions {
  readonly mediaDevices: MediaDevices
  readonly materials: ReadonlyMap<string, Material>
  readonly captures: ReadonlyMap<string, AcquiredCapture>
  /** The card of the material says how its source is. */
  readonly setHealth: (materialId: string, ok: boolean) => void
  /** This stream brings the sound of the material from now on. */
  readonly soundRecovered: (materialId: string, stream: MediaStream) => void
}

/** A camera goes on without a microphone that is away, and is heard again as soon as that is there. */
export function createReturningMicrophones({
  mediaDevices,
  materials,
  captures,
  setHealth,
  soundRecovered,
}: ReturningMicrophonesOptions) {
  async function bringBack(material: Material, capture: AcquiredCapture): Promise<void> {
    const now = materials.get(material.id) ?? material
    const isMissing = () => captures.get(material.id) === capture && lacksSound(now, capture)
    if (!isMissing()) return
    const opened = await openMicrophone(mediaDevices, now)
    if (!opened) return
    const { stream } = capture
    if (!stream || !isMissing()) return stopTracks(opened)
    for (const track of stream.getAudioTracks()) stream.removeTrack(track)
    for (const track of opened.getAudioTracks()) stream.addTrack(track)
    hear(now, capture, stream)
  }

  /** Looks for a microphone that is missing, and lets the card say how it is. */
  function check(material: Material, capture: AcquiredCapture): void {
    bringBack(material, capture)
      .catch((error: unknown) => console.error('[LYR2 CAPTURE AUDIO]', error))
      .finally(() => captures.get(material.id) === capture && setHealth(material.id, !capture.unavailable))
  }

  /** The sound of a device may end alone: with the browser's own process for it, for one. */
  function watch(material: Material, capture: AcquiredCapture): void {
    for (const track of liveSounds(capture.stream)) track.addEventListener('ended', () => check(material, capture))
  }

  /** The capture's stream has its sound. The microphone may have been chosen since the camera was opened. */
  function hear(material: Material, capture: AcquiredCapture, stream: MediaStream): void {
    capture.key = captureKey(material)
    watch(material, capture)
    soundRecovered(material.id, stream)
  }

  return Object.freeze({ watch, check, hear })
}
