import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import type { DeckLinkDevice } from '#contracts/capture/deck-link.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { isDeckLinkCaptureSource } from '#contracts/material/capture-mode.ts'
import type { Material } from '#contracts/project/project-document.ts'
import {
  captureModeOf,
  liveSounds,
  liveTrack,
  type AcquiredCapture,
  type OpenedSource,
  type SourceOpening,
} from './acquired-capture.ts'
import { openCameraCapture, stopTracks, verifyCameraCaptureMode } from './camera-modes.ts'
import { resolveCaptureDevicePair } from './capture-device-pair.ts'
import { usesDeckLinkAudio } from './deck-link-devices.ts'
import type { DeckLinkInput } from './deck-link-input.ts'
import { openMicrophone, plainSound } from './open-microphone.ts'

export interface DeviceSourcesOptions {
  readonly mediaDevices: MediaDevices
  readonly deckLink: Pick<DeckLinkInput, 'list' | 'resolve' | 'open'>
  /** These devices are about to be opened: previews have to let go of them. */
  readonly closePreviews: (deviceIds: readonly string[]) => void
}

/**
 * The camera will be there again: another program has it, or it was unplugged just as it was to be opened. Either may have been
 * found while asking for a mode.
 */
export const isAbsent = (error: unknown): boolean =>
  error instanceof Error &&
  (['NotReadableError', 'NotFoundError'].includes(error.name) ||
    (error as { constraint?: unknown }).constraint === 'deviceId' ||
    isAbsent(error.cause))

/** Once they are all unplugged, one may come back under the id of another. */
const identityOf = ({ deviceId, label }: MediaDeviceInfo) => `${deviceId} ${label}`

const camerasBeside = (own: string, devices: readonly MediaDeviceInfo[]) =>
  devices.filter(({ kind, deviceId }) => kind === 'videoinput' && deviceId !== own).map(identityOf)

const isListed = (own: string, devices: readonly MediaDeviceInfo[]) =>
  devices.some(({ kind, deviceId }) => kind === 'videoinput' && deviceId === own)

const cameraOf = ({ stream, captureId }: AcquiredCapture) => liveTrack(stream)?.getSettings().deviceId ?? captureId

/** Whether a running camera is still among the devices. If so, it remembers the others: none of them is this one, however alike. */
export function staysPlugged(capture: AcquiredCapture, devices: readonly MediaDeviceInfo[]): boolean {
  // Whoever reads the DeckLink cards tells of their end.
  if (capture.deckLinkId !== undefined) return true
  const track = liveTrack(capture.stream)
  const { deviceId } = track?.getSettings() ?? {}
  if (!track || !capture.stream?.active || (deviceId !== undefined && !isListed(deviceId, devices))) return false
  capture.others = camerasBeside(cameraOf(capture), devices)
  return true
}

/** Opens cameras and cards, each with the microphone that was chosen for it. */
export function createDeviceSources({ mediaDevices, deckLink, closePreviews }: DeviceSourcesOptions) {
  /** How often each device is being opened. */
  const busy = new Map<string, number>()

  /** Marks devices that are being opened; nobody else touches them until the answered function is called. */
  function occupy(deviceIds: readonly string[]): () => void {
    const ids = [...new Set(deviceIds.filter(Boolean))]
    for (const id of ids) busy.set(id, (busy.get(id) ?? 0) + 1)
    closePreviews(ids)
    return () => {
      for (const id of ids) {
        const left = (busy.get(id) ?? 1) - 1
        if (left > 0) busy.set(id, left)
        else busy.delete(id)
      }
    }
  }

  async function openDeckLink(material: Material, device: DeckLinkDevice, opening: SourceOpening): Promise<OpenedSource> {
    const { signal, retained } = opening
    const sounds = liveSounds(retained?.stream)
    const embedded = usesDeckLinkAudio(material, device)
    const stream = await deckLink.open(device, embedded, { signal, retainedAudio: sounds[0] })
    const { audioDeviceId, audioGroupId } = material.settings
    try {
      if (!embedded && sounds.length === 0 && (audioDeviceId || audioGroupId)) {
        // The picture comes without it, too.
        const sound = await openMicrophone(mediaDevices, material, signal).catch(() => undefined)
        for (const track of sound?.getTracks() ?? []) stream.addTrack(track)
      }
      signal?.throwIfAborted()
    } catch (error) {
      stopTracks(stream, sounds)
      throw error
    }
    return { stream, captureId: captureSourceOf(material).captureId, deckLinkId: device.id }
  }

  async function openCamera(material: Material, { signal, retained, modeUpdate }: SourceOpening): Promise<OpenedSource> {
    const mode = retained ? retained.captureMode : captureModeOf(material)
    const devices = await mediaDevices.enumerateDevices()
    const possible = devices.filter((device) => !retained?.others?.includes(identityOf(device)))
    const { video, audio } = resolveCaptureDevicePair(possible, material)
    if (!video) throw codedError('CAPTURE_SOURCE_UNAVAILABLE', 'Видеовход отключён. Подключите устройство и повторите.')
    const keepsSound = liveSounds(retained?.stream).length > 0
    const sound = audio && !keepsSound && plainSound(audio.deviceId)
    const open = (wish: MediaTrackConstraints | false) =>
      openCameraCapture(mediaDevices, { deviceId: video.deviceId, audio: wish, mode, signal })
    // A small picture may have taken it under an id that its material doesn't know.
    const release = occupy([video.deviceId])
    const stream = await open(sound || false)
      .catch((error: unknown) => {
        // A microphone that can't be had takes no picture with it.
        if (sound && !signal?.aborted) return open(false)
        throw error
      })
      .finally(release)
    const track = liveTrack(stream)
    try {
      // Later it may give fewer pictures, as cameras do in the dark, and is needed all the same.
      if (track && modeUpdate) await verifyCameraCaptureMode(track, mode, { signal })
      return { stream, captureId: video.deviceId, others: camerasBeside(video.deviceId, devices) }
    } catch (error) {
      stopTracks(stream)
      throw error
    }
  }

  return Object.freeze({
    async open(material: Material, opening: SourceOpening): Promise<OpenedSource> {
      // The small picture on a card may have taken the camera first.
      const release = occupy([opening.retained?.captureId ?? '', captureSourceOf(material).captureId])
      try {
        const card = isDeckLinkCaptureSource(material.source) ? await deckLink.resolve(material) : null
        return await (card ? openDeckLink(material, card, opening) : openCamera(material, opening))
      } finally {
        release()
      }
    },
    async isThere(capture: AcquiredCapture): Promise<boolean> {
      if (capture.deckLinkId !== undefined) return (await deckLink.list()).some(({ id }) => id === capture.deckLinkId)
      const own = cameraOf(capture)
      return isListed(own, await mediaDevices.enumerateDevices())
    },
    occupy,
    isBusy: (deviceId: string) => busy.has(deviceId),
  })
}
