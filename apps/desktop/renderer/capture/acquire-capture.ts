import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { Material } from '#contracts/project/project-document.ts'
import {
  captureKey,
  captureModeOf,
  isLive,
  lacksSound,
  liveSounds,
  stopCapture,
  type AcquiredCapture,
  type OpenedSource,
  type SourceOpening,
} from './acquired-capture.ts'
import { stopTracks } from './camera-modes.ts'
import { createCaptureRecoverySession } from './capture-recovery-session.ts'
import { createDesktopSources, windowIdentityOfMaterial, type DesktopSourcesOptions } from './desktop-sources.ts'
import { createDeviceSources, isAbsent, staysPlugged, type DeviceSourcesOptions } from './device-sources.ts'
import { reconfigureCamera } from './reconfigure-camera.ts'
import { createRetiredCaptures } from './retired-captures.ts'
import { createReturningMicrophones } from './returning-microphones.ts'
import { guardVideo, offerVideo, replaceVideo } from './shown-video.ts'
import { proveLiveStream } from './wait-for-decoded-live-frame.ts'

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

export interface CaptureAcquisitionOptions extends DesktopSourcesOptions, Pick<DeviceSourcesOptions, 'deckLink'> {
  readonly document: Document
  readonly followers: CaptureFollowers
}

export type AcquireOptions = Pick<SourceOpening, 'modeUpdate' | 'signal'>

const replaced = () => codedError('CAPTURE_PROJECT_REPLACED', 'Проект захвата изменился.')

const isDevice = (material: Material) => captureSourceOf(material).captureKind === 'device'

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
  let epoch = 0
  let closed = false

  const { setHealth, soundRecovered, isShown, closePreviews } = followers
  const devices = createDeviceSources({ mediaDevices, deckLink, closePreviews })
  const desktop = createDesktopSources({ mediaDevices, videos, select, openBrowser })
  const microphones = createReturningMicrophones({ mediaDevices, materials, captures, setHealth, soundRecovered })
  const retired = createRetiredCaptures(isShown)

  const isEpoch = (one: number) => !closed && one === epoch

  function open(material: Material, own: number, opening: SourceOpening): Promise<OpenedSource> {
    if (isDevice(material)) return devices.open(material, opening)
    const assertWanted = () => {
      if (!isEpoch(own)) throw replaced()
    }
    return desktop.open(material, assertWanted, opening.retained)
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
    if (isDevice(material)) return devices.isThere(capture)
    const { isThere, isStill } = await desktop.look(capture)
    if (capture.noVideoSignal !== isStill && captures.get(material.id) === capture) {
      capture.noVideoSignal = isStill
      followers.setHealth(material.id, !capture.unavailable)
    }
    return isThere
  }

  async function reconnect(material: Material, capture: AcquiredCapture, signal: AbortSignal): Promise<OpenedSource> {
    const opened = await open(material, epoch, { signal, retained: capture })
    try {
      await proveLiveStream(document, opened.stream, signal)
      return opened
    } catch (error) {
      stopTracks(opened.stream, liveSounds(capture.stream))
      throw error
    }
  }

  /** Everybody goes on with what was opened anew. */
  async function install(material: Material, capture: AcquiredCapture, opened: OpenedSource): Promise<void> {
    const { stream, captureId, deckLinkId, others, windowIdentity } = opened
    const before = capture.stream
    const sounds = before?.getAudioTracks() ?? []
    const bringsSound = liveSounds(stream).length > 0
    const next = sounds.length > 0 && !bringsSound ? new MediaStream([...stream.getVideoTracks(), ...sounds]) : stream
    guard(material, capture, next)
    replaceVideo(capture, next)
    capture.stream = next
    capture.captureId = captureId
    capture.deckLinkId = deckLinkId
    capture.others = others
    capture.windowIdentity = windowIdentity ?? capture.windowIdentity
    capture.preparedVideo = undefined
    for (const track of before?.getVideoTracks() ?? []) track.stop()
    if (bringsSound) microphones.hear(material, capture, next)
  }

  function attachRecovery(material: Material, capture: AcquiredCapture): void {
    const { id } = material
    const now = () => materials.get(id) ?? material
    capture.recovery?.dispose()
    capture.recovery = createCaptureRecoverySession({
      capture,
      isCurrent: () => captures.get(id) === capture,
      probe() {
        if (lacksSound(now(), capture)) microphones.check(now(), capture)
        return isStillThere(now(), capture)
      },
      connect: ({ signal }) => reconnect(now(), capture, signal),
      install: (opened) => install(now(), capture, opened),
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

  function createCapture(material: Material, opened: Partial<OpenedSource> & Pick<OpenedSource, 'captureId'>): AcquiredCapture {
    return {
      key: captureKey(material),
      captureId: opened.captureId,
      deckLinkId: opened.deckLinkId,
      others: opened.others,
      stream: opened.stream,
      noVideoSignal: false,
      captureMode: captureModeOf(material),
      windowIdentity: opened.windowIdentity ?? null,
      sourceId: `renderer-capture:${crypto.randomUUID()}`,
      unavailable: opened.stream === undefined,
      recoveryError: '',
      switchingCaptureMode: false,
    }
  }

  function register(material: Material, capture: AcquiredCapture): void {
    const former = captures.get(material.id)
    captures.set(material.id, capture)
    if (former) retired.add(former)
    offerVideo(capture, videos)
    attachRecovery(material, capture)
    microphones.watch(material, capture)
    if (lacksSound(material, capture)) microphones.check(material, capture)
  }

  async function acquireFresh(material: Material, options: AcquireOptions): Promise<AcquiredCapture> {
    const own = epoch
    const known = captures.get(material.id)
    if (known?.key === captureKey(material)) {
      if (known.unavailable) {
        known.recovery?.lost()
        const reason = known.recoveryError || 'Источник временно недоступен, восстановление продолжается.'
        throw codedError('CAPTURE_SOURCE_ENDED', reason)
      }
      const { captureKind } = captureSourceOf(material)
      // Somebody else may have sent its browser to another page.
      const isThere = captureKind !== 'browser' || (await desktop.openPage(material)) === known.captureId
      if (isLive(known) && isThere) {
        if (captureKind === 'window') await desktop.wake(material, known)
        if (options.modeUpdate) await changeMode(material, known, options.signal)
        return known
      }
    }
    const opened = await open(material, own, options)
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
    register(material, capture)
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
    register(material, capture)
    followers.setHealth(material.id, false)
    capture.recovery?.lost()
  }

  async function acquire(material: Material, options: AcquireOptions = {}): Promise<AcquiredCapture> {
    const own = epoch
    const key = `${own}:${material.id}:${captureKey(material)}`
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

  const changeMode = (material: Material, capture: AcquiredCapture, signal: AbortSignal | undefined) =>
    reconfigureCamera(material, capture, {
      document,
      mediaDevices,
      signal,
      isCurrent: () => captures.get(material.id) === capture,
      attachRecovery: () => attachRecovery(material, capture),
      occupy: devices.occupy,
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
    isBusy: devices.isBusy,
    releaseRetired: retired.release,
    /** No preparation holds it any more. */
    preparationReleased(materialId: string, capture: AcquiredCapture): void {
      if (captures.get(materialId) !== capture) retired.add(capture)
      retired.release()
    },
    drop,
    /** Sources whose devices are gone, or came back under another id. */
    checkDevices(listed: readonly MediaDeviceInfo[]): void {
      for (const [materialId, capture] of captures) {
        const material = materials.get(materialId)
        if (!material || !isDevice(material) || capture.switchingCaptureMode) continue
        // Its microphone may have been away when it was looked for.
        if (staysPlugged(capture, listed)) microphones.check(material, capture)
        else capture.recovery?.lost()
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
