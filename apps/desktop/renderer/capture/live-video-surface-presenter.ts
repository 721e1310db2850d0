import type { CaptureKind } from '#contracts/capture/capture-source.ts'
import { applyMaterialPresentation, type PicturePresentation } from '../scene/material-presentation-style.ts'
import { replaceSceneContent, sceneFrameHooks } from '../scene/scene-frame.ts'
import { shownStream, type AcquiredCapture } from './acquired-capture.ts'
import { createLiveVideo, detachLiveVideo, waitForDecodedLiveFrame } from './wait-for-decoded-live-frame.ts'
import { watchLastPicture } from './watch-last-picture.ts'

export interface CapturePicture extends PicturePresentation {
  readonly kind: string
  readonly captureKind?: CaptureKind
}

export interface LivePresentation {
  readonly frame: HTMLElement
  readonly materialId: string
  readonly presentation: CapturePicture
  readonly acquire: () => Promise<AcquiredCapture>
}

export interface LiveVideoSurfacePresenterOptions {
  readonly document: Document
  /** An element has left its frame, and somebody may still listen to it. */
  readonly onReleaseVideo: (video: HTMLVideoElement) => void
}

/** Shows live sources in scene frames of this page. */
export function createLiveVideoSurfacePresenter({ document, onReleaseVideo }: LiveVideoSurfacePresenterOptions) {
  const running = new Map<HTMLElement, AbortController>()
  let disposed = false

  function cancel(frame: HTMLElement): void {
    running.get(frame)?.abort()
    running.delete(frame)
  }

  const ownVideo = (frame: HTMLElement) => frame.querySelector<HTMLVideoElement>(':scope > video')

  function findVideo(frame: HTMLElement, materialId: string, capture: AcquiredCapture, stream: MediaStream) {
    const shown = ownVideo(frame)
    const isSame = shown?.dataset['captureMaterialId'] === materialId && shown.srcObject === stream
    if (shown && isSame && shown.readyState >= shown.HAVE_CURRENT_DATA) return { video: shown, isReady: true }
    const prepared = capture.preparedVideo
    const video = prepared && !prepared.isConnected ? prepared : createLiveVideo(document, stream)
    video.srcObject = stream
    return { video, isReady: false }
  }

  function place(frame: HTMLElement, video: HTMLVideoElement, { materialId, presentation }: LivePresentation): void {
    const former = ownVideo(frame)
    const hooks = sceneFrameHooks(frame)
    video.dataset['captureMaterialId'] = materialId
    video.dataset['presentationGeneration'] = frame.dataset['visualGeneration'] ?? ''
    Object.assign(video.style, { width: '100%', height: '100%', transformOrigin: 'center' })
    // Web pages stand on their bottom edge: what lies above them is the browser's.
    video.style.objectPosition = presentation.captureKind === 'browser' ? '50% 100%' : ''
    if (hooks.configureExternalPresentation) hooks.configureExternalPresentation(video)
    else applyMaterialPresentation(frame, video, presentation)
    if (former !== video) {
      replaceSceneContent(frame, video)
      if (former) {
        former.pause()
        onReleaseVideo(former)
        detachLiveVideo(former)
      }
    }
    hooks.completeExternalPresentation?.(true)
    if (former === video) return
    watchLastPicture(video, (picture) => {
      picture.style.cssText = video.style.cssText
      onReleaseVideo(video)
      video.replaceWith(picture)
      detachLiveVideo(video)
    })
  }

  /** Answers the source that is shown, or false when something else is wanted meanwhile. */
  async function present(wish: LivePresentation): Promise<AcquiredCapture | false> {
    const { frame, materialId, acquire } = wish
    cancel(frame)
    if (disposed) return false
    const own = new AbortController()
    running.set(frame, own)
    const generation = frame.dataset['visualGeneration']
    const isCurrent = () =>
      !own.signal.aborted && frame.dataset['visualGeneration'] === generation && frame.dataset['materialId'] === materialId
    let unplaced: HTMLVideoElement | undefined
    try {
      const capture = await acquire()
      const stream = shownStream(capture)
      if (!isCurrent() || !stream) return false
      const { video, isReady } = findVideo(frame, materialId, capture, stream)
      if (!isReady) {
        unplaced = video
        await waitForDecodedLiveFrame(video, { signal: own.signal })
        if (!isCurrent()) return false
      }
      place(frame, video, wish)
      unplaced = undefined
      return capture
    } catch (error) {
      if (!isCurrent()) return false
      sceneFrameHooks(frame).completeExternalPresentation?.(false)
      throw error
    } finally {
      if (unplaced && !unplaced.isConnected) detachLiveVideo(unplaced)
      if (running.get(frame) === own) running.delete(frame)
    }
  }

  return Object.freeze({
    present,
    cancel,
    dispose(): void {
      disposed = true
      for (const frame of [...running.keys()]) cancel(frame)
    },
  })
}

export type LiveVideoSurfacePresenter = ReturnType<typeof createLiveVideoSurfacePresenter>
