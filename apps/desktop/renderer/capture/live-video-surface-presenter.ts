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
  /** By the elements that show a source, or its last picture, what they are for. */
  const shown = new WeakMap<Element, LivePresentation>()
  let disposed = false

  function cancel(frame: HTMLElement): void {
    running.get(frame)?.abort()
    running.delete(frame)
  }

  const ownVideo = (frame: HTMLElement) => frame.querySelector<HTMLVideoElement>(':scope > video')

  function findVideo(frame: HTMLElement, materialId: string, capture: AcquiredCapture, stream: MediaStream) {
    const own = ownVideo(frame)
    const isSame = own?.dataset['captureMaterialId'] === materialId && own.srcObject === stream
    if (own && isSame && own.readyState >= own.HAVE_CURRENT_DATA) return { video: own, isReady: true }
    const prepared = capture.preparedVideo
    // One that was shown is about to be paused, and two layers can't have the same.
    const isFree = prepared && !prepared.isConnected && !shown.has(prepared)
    if (isFree) capture.preparedVideo = undefined
    const video = isFree ? prepared : createLiveVideo(document, stream)
    video.srcObject = stream
    return { video, isReady: false }
  }

  function place(video: HTMLVideoElement, wish: LivePresentation): void {
    const { frame, materialId, presentation } = wish
    const former = ownVideo(frame)
    const hooks = sceneFrameHooks(frame)
    shown.set(video, wish)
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
      picture.dataset['captureMaterialId'] = materialId
      shown.set(picture, shown.get(video) ?? wish)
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
      place(video, wish)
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
    /** A source is back: it takes the place of its last picture, unless somebody brings it there already. */
    async recovered(materialId: string): Promise<void> {
      const elements = [...document.querySelectorAll(`[data-capture-material-id="${CSS.escape(materialId)}"]`)]
      const wishes = elements.flatMap((element) => shown.get(element) ?? [])
      await Promise.all(wishes.filter(({ frame }) => !running.has(frame)).map(present))
    },
    dispose(): void {
      disposed = true
      for (const frame of [...running.keys()]) cancel(frame)
    },
  })
}

export type LiveVideoSurfacePresenter = ReturnType<typeof createLiveVideoSurfacePresenter>
