import { captureSourceOf } from '#contracts/capture/capture-source.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { supportsManualCaptureMode, type CaptureMode } from '#contracts/material/capture-mode.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { captureModeOf, liveTrack, type AcquiredCapture } from './acquired-capture.ts'
import {
  applyCameraCaptureMode,
  assertCameraCaptureModeBounds,
  isModeFailure,
  openCameraCapture,
  reopenCameraVideo,
  stopTracks,
  verifyCameraCaptureMode,
} from './camera-modes.ts'
import { replaceVideo, suspendVideo } from './shown-video.ts'
import { proveLiveStream } from './wait-for-decoded-live-frame.ts'

export interface ReconfigureCameraOptions {
  readonly document: Document
  readonly mediaDevices: MediaDevices
  readonly signal: AbortSignal | undefined
  /** Whether the capture still belongs to the material of the open project. */
  readonly isCurrent: () => boolean
  readonly attachRecovery: () => void
  readonly occupy: (deviceIds: readonly string[]) => () => void
}

/**
 * Gives a running camera another mode: without a break where the camera can, with a picture that stands for a moment where
 * it can't. Its sound goes on in any case, and what it can't do leaves the former mode.
 */
export async function reconfigureCamera(
  material: Material,
  capture: AcquiredCapture,
  options: ReconfigureCameraOptions,
): Promise<void> {
  const { document, mediaDevices, signal, isCurrent, attachRecovery } = options
  const target = captureModeOf(material)
  const before = capture.captureMode
  if (JSON.stringify(target) === JSON.stringify(before)) return
  if (!supportsManualCaptureMode(material.source))
    throw codedError('CAPTURE_MODE_UNSUPPORTED', 'Ручной режим доступен для камер и USB-карт захвата.')
  const running = liveTrack(capture.stream)
  if (!running) throw codedError('CAPTURE_SOURCE_ENDED', 'Источник захвата завершился.')
  assertCameraCaptureModeBounds(running, target)

  const constraints = running.getConstraints()
  const deviceId = running.getSettings().deviceId ?? capture.captureId

  function assertCurrent(): void {
    signal?.throwIfAborted()
    if (!isCurrent()) throw codedError('CAPTURE_PROJECT_REPLACED', 'Проект захвата или устройство изменилось.')
  }
  const notRestored = (cause: unknown) =>
    codedError('CAPTURE_MODE_RESTORE_FAILED', 'Не удалось восстановить прежний режим захвата.', { cause })

  function install(candidate: MediaStream, mode: CaptureMode | null, staged: boolean): void {
    const former = capture.stream?.getVideoTracks() ?? []
    const stream = new MediaStream([...candidate.getVideoTracks(), ...(capture.stream?.getAudioTracks() ?? [])])
    if (!staged) replaceVideo(capture, stream)
    capture.recovery?.dispose()
    capture.stream = stream
    capture.preparedVideo = undefined
    capture.captureMode = mode
    attachRecovery()
    for (const track of former) track.stop()
  }

  /** The camera changes while it runs. */
  async function changeInPlace(track: MediaStreamTrack, mode: CaptureMode): Promise<boolean> {
    let isApplied = false
    try {
      assertCurrent()
      await applyCameraCaptureMode(track, mode, signal)
      isApplied = true
      await verifyCameraCaptureMode(track, mode, { signal })
      assertCurrent()
      if (capture.stream) replaceVideo(capture, capture.stream)
      capture.captureMode = mode
      return true
    } catch (error) {
      if (isApplied && isCurrent() && track.readyState === 'live') {
        try {
          await track.applyConstraints(constraints)
        } catch (cause) {
          capture.recovery?.lost()
          throw notRestored(cause)
        }
      }
      if (!isModeFailure(error)) throw error
      return false
    }
  }

  /** Some cameras can be opened twice: then the new picture is there before the old one ends. */
  async function openBeside(mode: CaptureMode): Promise<boolean> {
    let candidate: MediaStream | undefined
    try {
      assertCurrent()
      candidate = await openCameraCapture(mediaDevices, { deviceId, mode, signal })
      assertCurrent()
      const track = liveTrack(candidate)
      if (track) await verifyCameraCaptureMode(track, mode, { signal })
      assertCurrent()
      install(candidate, mode, false)
      return true
    } catch (error) {
      stopTracks(candidate)
      if (!isModeFailure(error)) throw error
      return false
    }
  }

  /** Proves a camera that was just opened. Its pictures go to everybody at once, those of the wrong size to nobody. */
  async function prove(candidate: MediaStream, mode: CaptureMode | null, stop: AbortSignal | undefined): Promise<void> {
    replaceVideo(capture, candidate, mode)
    const track = liveTrack(candidate)
    if (!mode) await proveLiveStream(document, candidate, stop)
    else if (track) await verifyCameraCaptureMode(track, mode, { signal: stop, lowLatency: true })
  }

  async function openAnew(
    open: () => Promise<MediaStream>,
    mode: CaptureMode | null,
    stop: AbortSignal | undefined,
    check: () => void,
  ): Promise<void> {
    let candidate: MediaStream | undefined
    try {
      candidate = await reopenCameraVideo(
        async () => {
          check()
          return open()
        },
        { signal: stop },
      )
      check()
      await prove(candidate, mode, stop)
      check()
      install(candidate, mode, true)
    } catch (error) {
      if (candidate) suspendVideo(capture)
      stopTracks(candidate)
      throw error
    }
  }

  async function bringBack(failure: unknown): Promise<void> {
    const assertWanted = () => {
      if (!isCurrent()) throw failure
    }
    const video = { ...constraints, deviceId: { exact: deviceId } }
    try {
      await openAnew(() => mediaDevices.getUserMedia({ video, audio: false }), before, undefined, assertWanted)
    } catch (cause) {
      if (!isCurrent()) throw failure
      attachRecovery()
      capture.recovery?.lost()
      throw notRestored(cause)
    }
  }

  async function reopen(track: MediaStreamTrack): Promise<void> {
    const release = options.occupy([deviceId, capture.captureId, captureSourceOf(material).captureId])
    capture.switchingCaptureMode = true
    try {
      assertCurrent()
      suspendVideo(capture)
      capture.recovery?.dispose()
      track.stop()
      try {
        await openAnew(() => openCameraCapture(mediaDevices, { deviceId, mode: target, signal }), target, signal, assertCurrent)
      } catch (failure) {
        if (!isCurrent()) throw failure
        await bringBack(failure)
        throw failure
      }
    } finally {
      capture.switchingCaptureMode = false
      release()
    }
  }

  if (target && (await changeInPlace(running, target))) return
  if (target && (await openBeside(target))) return
  await reopen(running)
}
