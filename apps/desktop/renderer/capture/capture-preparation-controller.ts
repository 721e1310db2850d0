import type {
  CapturePreparationAnswer,
  CapturePreparationRequest,
  CaptureSurface,
  PreparedCaptureSound,
} from '#contracts/capture/capture-preparation.ts'
import type { CompositionLayerRequest } from '#contracts/composition/composition-presentation.ts'
import { codedError, errorMessage, failureOf } from '#contracts/core/coded-error.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { shownStream, watchVideoEnd, type AcquiredCapture } from './acquired-capture.ts'
import { createLiveVideo, detachLiveVideo, waitForDecodedLiveFrame } from './wait-for-decoded-live-frame.ts'

export interface CaptureSoundPlace {
  readonly surface: CaptureSurface
  readonly token: string
  readonly compositionLayer: CompositionLayerRequest | undefined
}

export interface CapturePreparationControllerOptions {
  readonly document: Document
  readonly bridge: {
    subscribe(listener: (request: CapturePreparationRequest) => void): () => void
    acknowledge(answer: CapturePreparationAnswer): void
  }
  readonly acquire: (
    material: Material,
    options?: { readonly modeUpdate: true; readonly signal: AbortSignal },
  ) => Promise<AcquiredCapture>
  readonly prepareAudio: (material: Material, capture: AcquiredCapture, place: CaptureSoundPlace) => Promise<PreparedCaptureSound>
  readonly releaseAudio: (token: string) => Promise<unknown>
  /** A source delivers pictures; `live` where an audience sees them. */
  readonly onFrame: (material: Material, video: HTMLVideoElement, capture: AcquiredCapture, live: boolean) => void
  /** A source is there that the main process no longer waited for. */
  readonly onLate: (materialId: string) => void
  /** No preparation needs the source any more. */
  readonly onRelease: (materialId: string, capture: AcquiredCapture) => void
}

interface Entry {
  readonly token: string
  readonly materialId: string
  readonly identity: string
  abort: AbortController
  capture?: AcquiredCapture
  video?: HTMLVideoElement
  ended: boolean
  unwatch: () => void
}

const LIVE_SURFACES: readonly string[] = ['program', 'stream-program']

const ended = () => codedError('CAPTURE_SOURCE_ENDED', 'Источник захвата завершился.')
const identityOf = ({ id, source, settings }: Material) =>
  JSON.stringify([id, source['captureId'], settings['audioDeviceId'] ?? ''])

/** Opens live sources for the main process, and keeps them for as long as it wants them. */
export function createCapturePreparationController({
  document,
  bridge,
  acquire,
  prepareAudio,
  releaseAudio,
  onFrame,
  onLate,
  onRelease,
}: CapturePreparationControllerOptions) {
  const entries = new Map<string, Entry>()
  let disposed = false

  const isCurrent = (entry: Entry) => !disposed && entries.get(entry.token) === entry
  const isShared = ({ identity, capture }: Entry) =>
    [...entries.values()].some((other) => other.identity === identity || (capture !== undefined && other.capture === capture))

  function release(token: string): void {
    const entry = entries.get(token)
    if (!entry) return
    entries.delete(token)
    entry.unwatch()
    entry.abort.abort()
    releaseAudio(token).catch(() => undefined)
    const { video, capture, materialId } = entry
    if (video && !video.isConnected && ![...entries.values()].some((other) => other.video === video)) detachLiveVideo(video)
    if (capture && !isShared(entry)) onRelease(materialId, capture)
  }

  function end(entry: Entry): void {
    if (!isCurrent(entry) || entry.ended) return
    entry.ended = true
    if (entry.capture) entry.capture.unavailable = true
    entry.abort.abort()
    bridge.acknowledge({ type: 'source-ended', token: entry.token })
  }

  function watch(entry: Entry, { stream }: AcquiredCapture): void {
    entry.unwatch()
    entry.unwatch = watchVideoEnd(stream, () => end(entry))
  }

  /** An element that shows the source already saves the decoding of a second one. */
  function videoOf(stream: MediaStream): HTMLVideoElement {
    const shown = [...document.querySelectorAll('video')].find(
      (video) => video.srcObject === stream && video.readyState >= video.HAVE_CURRENT_DATA,
    )
    return shown ?? createLiveVideo(document, stream)
  }

  async function proveFrame(entry: Entry, capture: AcquiredCapture): Promise<HTMLVideoElement> {
    const stream = shownStream(capture)
    if (!stream) throw ended()
    const video = videoOf(stream)
    entry.video = video
    try {
      await waitForDecodedLiveFrame(video, { signal: entry.abort.signal })
      return video
    } catch (error) {
      if (!entry.ended && capture.noVideoSignal)
        throw codedError('CAPTURE_SOURCE_UNAVAILABLE', 'Нет видеосигнала на HDMI-входе карты.')
      throw codedError(entry.ended ? 'CAPTURE_SOURCE_ENDED' : 'CAPTURE_FIRST_FRAME_FAILED', errorMessage(error), { cause: error })
    }
  }

  async function answer(
    entry: Entry,
    { material, surface, compositionLayer }: Extract<CapturePreparationRequest, { type: 'prepare' }>,
  ): Promise<void> {
    const { token } = entry
    const options = surface === 'capture-mode' ? ({ modeUpdate: true, signal: entry.abort.signal } as const) : undefined
    const capture = await acquire(material, options)
    entry.capture = capture
    if (!isCurrent(entry)) {
      if (!isShared(entry)) onRelease(entry.materialId, capture)
      return
    }
    watch(entry, capture)
    if (
      capture.unavailable ||
      !capture.stream?.active ||
      capture.stream.getVideoTracks().some((one) => one.readyState === 'ended')
    ) {
      end(entry)
      throw ended()
    }
    const video = await proveFrame(entry, capture)
    if (!isCurrent(entry)) return
    const sound = await prepareAudio(material, capture, { surface, token, compositionLayer })
    if (!isCurrent(entry)) return
    if (entry.ended) throw ended()
    capture.preparedVideo = video
    onFrame(material, video, capture, LIVE_SURFACES.includes(surface))
    const { videoWidth: width, videoHeight: height } = video
    const { captureId, sourceId: frameSourceId } = capture
    bridge.acknowledge({ token, ok: true, ready: true, width, height, captureId, frameSourceId, ...sound })
  }

  const unsubscribe = bridge.subscribe((request) => {
    if (request.type === 'release') return release(request.token)
    if (disposed) return
    const { token, material } = request
    const entry: Entry = {
      token,
      materialId: material.id,
      identity: identityOf(material),
      abort: new AbortController(),
      ended: false,
      unwatch: () => {},
    }
    entries.set(token, entry)
    answer(entry, request)
      .finally(() => {
        if (entry.capture && !disposed && !isCurrent(entry)) onLate(material.id)
      })
      .catch((error: unknown) => {
        if (!isCurrent(entry)) return
        const failure = failureOf(error, 'CAPTURE_PREPARATION_FAILED')
        if (failure.code === 'CAPTURE_FIRST_FRAME_FAILED') entry.capture?.recovery?.lost()
        bridge.acknowledge({ token, ok: false, ...failure })
        release(token)
      })
  })

  return Object.freeze({
    /** Whether the main process still wants this source. */
    holds: (capture: AcquiredCapture): boolean => [...entries.values()].some((entry) => entry.capture === capture),
    sourceUnavailable(sourceId: string): void {
      for (const entry of [...entries.values()]) if (entry.capture?.sourceId === sourceId) end(entry)
    },
    sourceRecovered(sourceId: string): void {
      for (const entry of entries.values()) {
        const { capture, token } = entry
        if (capture?.sourceId !== sourceId) continue
        watch(entry, capture)
        if (!entry.ended) continue
        entry.ended = false
        entry.abort = new AbortController()
        bridge.acknowledge({ type: 'source-recovered', token })
      }
    },
    dispose(): void {
      disposed = true
      unsubscribe()
      for (const token of [...entries.keys()]) release(token)
    },
  })
}

export type CapturePreparationController = ReturnType<typeof createCapturePreparationController>
