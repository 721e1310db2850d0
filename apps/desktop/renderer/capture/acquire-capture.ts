import { captureSourceOf, type WindowIdentity } from '#contracts/capture/capture-source.ts'
import type { DeckLinkDevice } from '#contracts/capture/deck-link.ts'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { ownField, textOf } from '#contracts/core/shape.ts'
import { isDeckLinkCaptureSource, type CaptureMode } from '#contracts/material/capture-mode.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { VideoTracks } from '#platform/frames/video-tracks.ts'
import { isLive, lacksSound, liveSounds, liveTrack, stopCapture, type AcquiredCapture } from './acquired-capture.ts'
import { openCameraCapture, stopTracks, verifyCameraCaptureMode } from './camera-modes.ts'
import { resolveCaptureDevicePair } from './capture-device-pair.ts'
import { createCaptureRecoverySession } from './capture-recovery-session.ts'
import { usesDeckLinkAudio } from './deck-link-devices.ts'
import type { DeckLinkInput } from './deck-link-input.ts'
import { reconfigureCamera } from './reconfigure-camera.ts'
import { createRetiredCaptures } from './retired-captures.ts'
import { guardVideo, offerVideo, replaceVideo } from './shown-video.ts'
import { proveLiveStream } from './wait-for-decoded-live-frame.ts'

/** What the main process knows of a window or screen that it has chosen. */
interface SelectedSource {
  readonly id: string
  readonly windowIdentity?: WindowIdentity
  readonly isStill?: boolean
}

/** What the pictures and the cards of the page have to do with captures. */
export interface CaptureFollowers {
  /** The card of the material says how its source is. */
  setHealth(materialId: string, ok: boolean): void
  setHint(materialId: string, error: unknown): void
  /** The preparations of the main process hear that a source is gone or back. */
  sourceUnavailable(sourceId: string): void
  sourceRecovered(sourceId: string): void
  recovered(materialId: string, capture: AcquiredCapture): void
  /** This stream brings the sound of the material from now on. */
  soundRecovered(materialId: string, stream: MediaStream): void
  /** Whether somebody still shows a stream that another one has replaced. */
  isShown(capture: AcquiredCapture): boolean
  /** A capture is about to open these devices: previews have to let go of them. */
  closePreviews(deviceIds: readonly string[]): void
  report(code: string, message: string): void
}

export interface CaptureAcquisitionOptions {
  readonly document: Document
  readonly mediaDevices: MediaDevices
  readonly deckLink: Pick<DeckLinkInput, 'list' | 'resolve' | 'open'>
  /** Absent where the program has no pictures of its own. */
  readonly videos: VideoTracks | undefined
  readonly select: (binding: unknown) => Promise<SelectedSource | null>
  /** Opens a page of the web, or finds it open. */
  readonly openBrowser: (wish: object) => Promise<{ readonly id: string }>
  readonly followers: CaptureFollowers
}

export interface AcquireOptions {
  /** The operator has just chosen the mode. */
  readonly modeUpdate?: boolean
  readonly signal?: AbortSignal
}

/** The sound of microphones as it is. */
export const PLAIN_SOUND = Object.freeze({ echoCancellation: false, noiseSuppression: false, autoGainControl: false })

const replaced = () => codedError('CAPTURE_PROJECT_REPLACED', 'Проект захвата изменился.')
const unavailable = (message: string, cause?: unknown) => codedError('CAPTURE_SOURCE_UNAVAILABLE', message, { cause })

const UNAVAILABLE_ANSWER = /CAPTURE_SOURCE_(?:UNAVAILABLE|AMBIGUOUS):.*/
const DISPLAY_REFUSALS: readonly string[] = ['NotFoundError', 'NotReadableError', 'AbortError']

/**
 * The camera will be there again: another program has it, or it was unplugged just as it was to be opened. Either may have been
 * found while asking for a mode.
 */
const isAbsent = (error: unknown): boolean =>
  error instanceof Error &&
  (['NotReadableError', 'NotFoundError'].includes(error.name) ||
    (error as { constraint?: unknown }).constraint === 'deviceId' ||
    isAbsent(error.cause))

export const captureModeOf = ({ settings }: Material): CaptureMode | null =>
  (settings['captureMode'] as CaptureMode | undefined) ?? null
const audioOf = ({ settings }: Material) => textOf(settings['audioDeviceId'])
const keyOf = (captureId: string, material: Material) => `${captureId}:${audioOf(material)}`

/** By what a window of an older project is found: its name begins with that of its program. */
export function windowIdentityOfMaterial({ name, source }: Material): WindowIdentity | null {
  const { captureKind, windowIdentity, ownerName } = captureSourceOf({ source })
  if (captureKind !== 'window') return null
  if (windowIdentity) return windowIdentity
  const prefix = `${ownerName} — `
  const title = name.startsWith(prefix) ? name.slice(prefix.length) : name
  return ownerName ? { bundleId: '', ownerName, title, pid: 0 } : null
}

/** Keeps one live source for each capture material, opened when somebody needs it and brought back when it drops out. */
export function createCaptureAcquisition({
  document,
  mediaDevices,
  deckLink,
  videos,
  select,
  openBrowser,
  followers,
}: CaptureAcquisitionOptions) {
  const captures = new Map<string, AcquiredCapture>()
  const materials = new Map<string, Material>()
  const pending = new Map<string, Promise<AcquiredCapture>>()
  const retired = createRetiredCaptures(followers.isShown)
  const busyDevices = new Map<string, number>()
  const displays = createSerialQueue()
  let epoch = 0
  let closed = false

  const isEpoch = (one: number) => !closed && one === epoch

  /** Marks devices that are being opened; nobody else touches them until the answered function is called. */
  function occupy(deviceIds: readonly string[]): () => void {
    const ids = [...new Set(deviceIds.filter(Boolean))]
    for (const id of ids) busyDevices.set(id, (busyDevices.get(id) ?? 0) + 1)
    followers.closePreviews(ids)
    return () => {
      for (const id of ids) {
        const left = (busyDevices.get(id) ?? 1) - 1
        if (left > 0) busyDevices.set(id, left)
        else busyDevices.delete(id)
      }
    }
  }

  /* ------------------------------------------------------------ opening */

  interface OpenedDevice {
    readonly stream: MediaStream
    readonly captureId: string
    readonly deckLinkId?: string
    readonly others?: readonly string[]
  }

  interface DeviceOpening extends AcquireOptions {
    /** What is being brought back: its sound goes on. */
    readonly retained?: AcquiredCapture
  }

  const openMicrophone = (deviceId: string) =>
    mediaDevices.getUserMedia({ audio: { ...PLAIN_SOUND, deviceId: { exact: deviceId } } })

  async function openDeckLink(material: Material, device: DeckLinkDevice, opening: DeviceOpening): Promise<OpenedDevice> {
    const { signal, retained } = opening
    const sounds = liveSounds(retained?.stream)
    const embedded = usesDeckLinkAudio(material, device)
    const stream = await deckLink.open(device, embedded, { signal, retainedAudio: sounds[0] })
    const { audioDeviceId, audioGroupId } = material.settings
    try {
      if (!embedded && sounds.length === 0 && (audioDeviceId || audioGroupId)) {
        const { audio } = resolveCaptureDevicePair(await mediaDevices.enumerateDevices(), material)
        // The picture comes without it, too.
        const sound = audio && (await openMicrophone(audio.deviceId).catch(() => undefined))
        for (const track of sound?.getTracks() ?? []) stream.addTrack(track)
      }
      signal?.throwIfAborted()
    } catch (error) {
      stopTracks(stream, sounds)
      throw error
    }
    return { stream, captureId: captureSourceOf(material).captureId, deckLinkId: device.id }
  }

  /** Once they are all unplugged, one may come back under the id of another. */
  const identityOf = ({ deviceId, label }: MediaDeviceInfo) => `${deviceId} ${label}`

  const camerasBeside = (own: string, devices: readonly MediaDeviceInfo[]) =>
    devices.filter(({ kind, deviceId }) => kind === 'videoinput' && deviceId !== own).map(identityOf)

  const cameraOf = ({ stream, captureId }: AcquiredCapture) => liveTrack(stream)?.getSettings().deviceId ?? captureId

  async function openDevice(material: Material, mode: CaptureMode | null, opening: DeviceOpening): Promise<OpenedDevice> {
    const { signal, retained, modeUpdate } = opening
    const card = isDeckLinkCaptureSource(material.source) ? await deckLink.resolve(material) : null
    if (card) return openDeckLink(material, card, opening)
    const devices = await mediaDevices.enumerateDevices()
    const possible = devices.filter((device) => !retained?.others?.includes(identityOf(device)))
    const { video, audio } = resolveCaptureDevicePair(possible, material)
    if (!video) throw unavailable('Видеовход отключён. Подключите устройство и повторите.')
    const keepsSound = liveSounds(retained?.stream).length > 0
    const sound = audio && !keepsSound && { ...PLAIN_SOUND, deviceId: { exact: audio.deviceId } }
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

  async function selectSource(binding: unknown): Promise<SelectedSource | null> {
    try {
      return await select(binding)
    } catch (error) {
      const [known] = UNAVAILABLE_ANSWER.exec(errorMessage(error)) ?? []
      throw known === undefined ? error : unavailable(known, error)
    }
  }

  /** What is selected belongs to the very next capture: nobody may come in between. */
  const openDisplay = (captureId: string, own: number, windowIdentity: WindowIdentity | null, background = false) =>
    displays.run(async () => {
      if (!isEpoch(own)) throw replaced()
      const binding = windowIdentity || background ? { captureId, windowIdentity, background } : captureId
      const selected = await selectSource(binding)
      if (!isEpoch(own)) throw replaced()
      try {
        const stream = videos ? await videos.captureDisplay() : await mediaDevices.getDisplayMedia({ video: true, audio: false })
        return { stream, captureId: selected?.id ?? captureId, windowIdentity: selected?.windowIdentity ?? windowIdentity }
      } catch (error) {
        if (error instanceof DOMException && DISPLAY_REFUSALS.includes(error.name)) throw unavailable(error.message, error)
        throw error
      }
    })

  /** The window of the page that the material wants. It is another one each time the browser starts. */
  async function openPage(material: Material): Promise<string> {
    const { browserUrl: url, browserSlot: slotId } = captureSourceOf(material)
    return (await openBrowser({ url, slotId, reuse: true })).id
  }

  /** A window, a screen or a page of the web. */
  async function openPicture(material: Material, own: number, known?: AcquiredCapture) {
    const { captureId, captureKind } = captureSourceOf(material)
    const isPage = captureKind === 'browser'
    const id = isPage ? await openPage(material) : (known?.captureId ?? captureId)
    const identity = isPage ? null : known ? known.windowIdentity : windowIdentityOfMaterial(material)
    const opened = await openDisplay(id, own, identity, known !== undefined)
    // A page goes by its slot, not by the title that it has now.
    return isPage ? { ...opened, windowIdentity: null } : opened
  }

  const guard = (material: Material, capture: AcquiredCapture, stream: MediaStream) =>
    guardVideo(material, capture, stream, {
      onSignalChange(lost) {
        capture.noVideoSignal = lost
        if (captures.get(material.id) !== capture) return
        followers.setHealth(material.id, !capture.unavailable)
        if (!lost) followers.recovered(material.id, capture)
      },
      onError: ({ message }) => followers.report('CAPTURE_VIDEO_CONTINUITY_FAILED', message),
    })

  /* ------------------------------------------------------------ recovery */

  async function isStillThere(material: Material, capture: AcquiredCapture): Promise<boolean> {
    if (capture.deckLinkId !== undefined) return (await deckLink.list()).some(({ id }) => id === capture.deckLinkId)
    if (captureSourceOf(material).captureKind === 'device') {
      const id = cameraOf(capture)
      const devices = await mediaDevices.enumerateDevices()
      return devices.some(({ kind, deviceId }) => kind === 'videoinput' && deviceId === id)
    }
    const { captureId, windowIdentity } = capture
    try {
      const found = await select({ captureId, windowIdentity, probe: true })
      const isStill = found?.isStill === true
      if (capture.noVideoSignal !== isStill && captures.get(material.id) === capture) {
        capture.noVideoSignal = isStill
        followers.setHealth(material.id, !capture.unavailable)
      }
      return found?.id === captureId
    } catch (error) {
      if (errorMessage(error).includes('CAPTURE_SOURCE_AMBIGUOUS:')) return false
      throw error
    }
  }

  /** The small picture on a card may have taken the camera first. */
  async function reopenDevice(material: Material, capture: AcquiredCapture, signal: AbortSignal): Promise<OpenedDevice> {
    const release = occupy([capture.captureId, captureSourceOf(material).captureId])
    try {
      return await openDevice(material, capture.captureMode, { signal, retained: capture })
    } finally {
      release()
    }
  }

  async function reconnect(material: Material, capture: AcquiredCapture, own: number, signal: AbortSignal) {
    const opened: OpenedDevice & { readonly windowIdentity: WindowIdentity | null } =
      captureSourceOf(material).captureKind === 'device'
        ? { windowIdentity: null, ...(await reopenDevice(material, capture, signal)) }
        : await openPicture(material, own, capture)
    try {
      await proveLiveStream(document, opened.stream, signal)
      return opened
    } catch (error) {
      stopTracks(opened.stream, liveSounds(capture.stream))
      throw error
    }
  }

  /** The sound of a device may end alone: with the browser's own process for it, for one. */
  function watchSound(material: Material, capture: AcquiredCapture, stream: MediaStream | undefined): void {
    for (const track of liveSounds(stream)) track.addEventListener('ended', () => checkSound(material, capture))
  }

  /** Its microphone may have been chosen since the camera was opened. */
  function hear(material: Material, capture: AcquiredCapture, stream: MediaStream): void {
    capture.key = keyOf(captureSourceOf(material).captureId, material)
    watchSound(material, capture, stream)
    followers.soundRecovered(material.id, stream)
  }

  function checkSound(material: Material, capture: AcquiredCapture): void {
    bringSoundBack(material, capture)
      .catch((error: unknown) => console.error('[LYR2 CAPTURE AUDIO]', error))
      .finally(() => captures.get(material.id) === capture && followers.setHealth(material.id, !capture.unavailable))
  }

  async function bringSoundBack(material: Material, capture: AcquiredCapture): Promise<void> {
    const now = materials.get(material.id) ?? material
    const isMissing = () => captures.get(material.id) === capture && lacksSound(now, capture)
    if (!isMissing()) return
    const { audio } = resolveCaptureDevicePair(await mediaDevices.enumerateDevices(), now)
    if (!audio) return
    const opened = await openMicrophone(audio.deviceId)
    const { stream } = capture
    if (!stream || !isMissing()) return stopTracks(opened)
    for (const track of stream.getAudioTracks()) stream.removeTrack(track)
    for (const track of opened.getAudioTracks()) stream.addTrack(track)
    hear(now, capture, stream)
  }

  function attachRecovery(material: Material, capture: AcquiredCapture, own: number): void {
    const { id } = material
    const isCurrent = () => isEpoch(own) && captures.get(id) === capture && materials.has(id)
    const now = () => materials.get(id) ?? material
    capture.recovery?.dispose()
    capture.recovery = createCaptureRecoverySession({
      capture,
      isCurrent,
      probe() {
        if (lacksSound(now(), capture)) checkSound(now(), capture)
        return isStillThere(now(), capture)
      },
      connect: ({ signal }) => reconnect(now(), capture, own, signal),
      async install({ stream, captureId, deckLinkId, others, windowIdentity }) {
        const before = capture.stream
        const sounds = before?.getAudioTracks() ?? []
        const bringsSound = liveSounds(stream).length > 0
        const next = sounds.length > 0 && !bringsSound ? new MediaStream([...stream.getVideoTracks(), ...sounds]) : stream
        guard(now(), capture, next)
        replaceVideo(capture, next)
        capture.stream = next
        capture.captureId = captureId
        capture.deckLinkId = deckLinkId
        capture.others = others
        capture.windowIdentity = windowIdentity ?? capture.windowIdentity
        capture.preparedVideo = undefined
        for (const track of before?.getVideoTracks() ?? []) track.stop()
        if (bringsSound) hear(now(), capture, next)
      },
      onRetry: (error) => followers.setHint(id, error),
      onUnavailable() {
        followers.sourceUnavailable(capture.sourceId)
        followers.setHealth(id, false)
        const message = `Источник «${now().name}» временно недоступен. Восстанавливаем изображение.`
        followers.report('CAPTURE_SOURCE_ENDED', message)
      },
      onRecovered() {
        followers.sourceRecovered(capture.sourceId)
        followers.setHealth(id, true)
        followers.recovered(id, capture)
      },
    })
  }

  /* ------------------------------------------------------------ acquisition */

  function createCapture(
    material: Material,
    opened: Partial<OpenedDevice> & { readonly captureId: string; readonly windowIdentity: WindowIdentity | null },
  ): AcquiredCapture {
    return {
      key: keyOf(captureSourceOf(material).captureId, material),
      captureId: opened.captureId,
      deckLinkId: opened.deckLinkId,
      others: opened.others,
      stream: opened.stream,
      noVideoSignal: false,
      captureMode: captureModeOf(material),
      windowIdentity: opened.windowIdentity,
      sourceId: `renderer-capture:${crypto.randomUUID()}`,
      unavailable: opened.stream === undefined,
      recoveryError: '',
      switchingCaptureMode: false,
    }
  }

  function register(material: Material, capture: AcquiredCapture, own: number): void {
    const former = captures.get(material.id)
    captures.set(material.id, capture)
    if (former) retired.add(former)
    offerVideo(capture, videos)
    attachRecovery(material, capture, own)
    watchSound(material, capture, capture.stream)
    if (lacksSound(material, capture)) checkSound(material, capture)
  }

  async function openSource(material: Material, own: number, options: AcquireOptions) {
    const { captureId, captureKind } = captureSourceOf(material)
    if (captureKind !== 'device') return openPicture(material, own)
    const release = occupy([captureId])
    try {
      return { ...(await openDevice(material, captureModeOf(material), options)), windowIdentity: null }
    } finally {
      release()
    }
  }

  /** A window that was minimised since it was opened would show its last picture, which may be an hour old. */
  const wake = (material: Material, { captureId, windowIdentity }: AcquiredCapture) =>
    // The material goes by the id that its window had when it was added.
    select({ captureId, windowIdentity, openedFor: captureSourceOf(material).captureId }).catch(() => undefined)

  async function acquireFresh(material: Material, options: AcquireOptions): Promise<AcquiredCapture> {
    const own = epoch
    const known = captures.get(material.id)
    if (known?.key === keyOf(captureSourceOf(material).captureId, material)) {
      if (known.unavailable) {
        known.recovery?.lost()
        const reason = known.recoveryError || 'Источник временно недоступен, восстановление продолжается.'
        throw codedError('CAPTURE_SOURCE_ENDED', reason)
      }
      // Somebody else may have sent its browser to another page.
      const isThere = captureSourceOf(material).captureKind !== 'browser' || (await openPage(material)) === known.captureId
      if (isLive(known) && isThere) {
        if (captureSourceOf(material).captureKind === 'window') await wake(material, known)
        if (options.modeUpdate) await changeMode(material, known, options.signal, own)
        return known
      }
    }
    const opened = await openSource(material, own, options)
    if (!isEpoch(own) || !materials.has(material.id)) {
      stopTracks(opened.stream)
      throw replaced()
    }
    const capture = createCapture(material, opened)
    try {
      guard(material, capture, opened.stream)
    } catch (error) {
      stopCapture(capture)
      throw error
    }
    // What it replaces stays on air until the new picture is there.
    register(material, capture, own)
    return capture
  }

  /** The source is away: it joins as soon as it is there. */
  function expect(material: Material, error: unknown, own: number): void {
    const code = errorCode(error)
    const isAway = code === 'CAPTURE_SOURCE_UNAVAILABLE' || code === 'CAPTURE_SOURCE_ENDED' || isAbsent(error)
    if (!isAway || !isEpoch(own) || !materials.has(material.id) || captures.has(material.id)) return
    const { captureId } = captureSourceOf(material)
    const capture = createCapture(material, { captureId, windowIdentity: windowIdentityOfMaterial(material) })
    capture.recoveryError = errorMessage(error)
    register(material, capture, own)
    followers.setHealth(material.id, false)
    capture.recovery?.lost()
  }

  async function acquire(material: Material, options: AcquireOptions = {}): Promise<AcquiredCapture> {
    const own = epoch
    const key = [own, material.id, captureSourceOf(material).captureId, audioOf(material)].join(':')
    const running = pending.get(key)
    if (running && !options.modeUpdate) return running
    // With nothing to wait for there is no pause: whoever asks in the same moment would open the source a second time.
    if (running) await running.catch(() => undefined)
    const acquiring = acquireFresh(material, options)
    pending.set(key, acquiring)
    try {
      return await acquiring
    } catch (error) {
      expect(material, error, own)
      throw error
    } finally {
      if (pending.get(key) === acquiring) pending.delete(key)
    }
  }

  const changeMode = (material: Material, capture: AcquiredCapture, signal: AbortSignal | undefined, own: number) =>
    reconfigureCamera(material, capture, {
      document,
      mediaDevices,
      signal,
      isCurrent: () => isEpoch(own) && captures.get(material.id) === capture,
      attachRecovery: () => attachRecovery(material, capture, own),
      occupy,
    })

  function drop(materialId: string): void {
    const capture = captures.get(materialId)
    captures.delete(materialId)
    if (capture) stopCapture(capture)
  }

  function reset(): void {
    epoch++
    for (const materialId of [...captures.keys()]) drop(materialId)
    retired.stopAll()
    materials.clear()
  }

  return Object.freeze({
    captures: captures as ReadonlyMap<string, AcquiredCapture>,
    /** As the page knows them, with the settings that scenes gave them last. */
    materials,
    acquire,
    epoch: () => epoch,
    isEpoch,
    isBusy: (deviceId: string) => busyDevices.has(deviceId),
    releaseRetired: retired.release,
    /** No preparation holds it any more. */
    preparationReleased(materialId: string, capture: AcquiredCapture): void {
      if (captures.get(materialId) !== capture) retired.add(capture)
      retired.release()
    },
    drop,
    /** Sources whose devices are gone, or came back under another id. */
    checkDevices(devices: readonly MediaDeviceInfo[]): void {
      const ids = new Set(devices.filter(({ kind }) => kind === 'videoinput').map(({ deviceId }) => deviceId))
      for (const [materialId, capture] of captures) {
        const material = materials.get(materialId)
        const isDevice = material && captureSourceOf(material).captureKind === 'device'
        if (!isDevice || capture.switchingCaptureMode) continue
        const track = liveTrack(capture.stream)
        const deviceId = ownField(track?.getSettings() ?? {}, 'deviceId')
        const isGone = !capture.stream?.active || !track || (typeof deviceId === 'string' && !ids.has(deviceId))
        if (capture.deckLinkId === undefined) {
          if (isGone) {
            capture.recovery?.lost()
            continue
          }
          capture.others = camerasBeside(cameraOf(capture), devices)
        }
        // Its microphone may have been away when it was looked for.
        checkSound(material, capture)
      }
    },
    reset,
    dispose(): void {
      closed = true
      reset()
    },
  })
}

export type CaptureAcquisition = ReturnType<typeof createCaptureAcquisition>
