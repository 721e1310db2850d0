import { codedError } from '#contracts/core/coded-error.ts'

export interface LiveFrameWait {
  readonly signal?: AbortSignal | undefined
  readonly timeoutMs?: number
}

const cancelled = () => codedError('CAPTURE_SURFACE_CANCELLED', 'Подготовка поверхности отменена.')

/** Whether there is a picture behind the element, not only the promise of one. */
function hasFrame(video: HTMLVideoElement): boolean {
  if (video.readyState < video.HAVE_CURRENT_DATA || video.videoWidth === 0 || video.videoHeight === 0) return false
  if (!('VideoFrame' in globalThis)) return !('requestVideoFrameCallback' in video)
  try {
    new VideoFrame(video).close()
    return true
  } catch {
    return false
  }
}

/** Resolves once a live stream really shows pictures in the element. */
export function waitForDecodedLiveFrame(
  video: HTMLVideoElement,
  { signal, timeoutMs = 5000 }: LiveFrameWait = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) return reject(cancelled())
    const listeners = new AbortController()
    const settle = (end: () => void) => {
      if (listeners.signal.aborted) return
      listeners.abort()
      clearTimeout(timer)
      if (request !== undefined) video.cancelVideoFrameCallback(request)
      end()
    }
    const look = () => hasFrame(video) && settle(resolve)
    const fail = (error: unknown) => settle(() => reject(error))
    const timer = setTimeout(() => fail(new Error('Источник не выдал видеокадр за 5 секунд.')), timeoutMs)
    const request = video.requestVideoFrameCallback?.(() => {
      if (video.videoWidth > 0 && video.videoHeight > 0) settle(resolve)
    })
    const { signal: own } = listeners
    signal?.addEventListener('abort', () => fail(cancelled()), { signal: own })
    video.addEventListener('loadeddata', look, { signal: own })
    video.addEventListener('error', () => fail(video.error ?? new Error('Источник не передал видеокадр.')), { signal: own })
    Promise.resolve(video.play()).then(look, fail)
  })
}

/** A muted element that shows a stream and stands nowhere yet. */
export function createLiveVideo(document: Document, stream: MediaStream): HTMLVideoElement {
  const video = document.createElement('video')
  video.muted = true
  video.playsInline = true
  video.srcObject = stream
  return video
}

export function detachLiveVideo(video: HTMLVideoElement): void {
  video.pause()
  video.srcObject = null
}

/** Resolves once a live stream that nobody shows yet gives pictures. */
export async function proveLiveStream(document: Document, stream: MediaStream, signal: AbortSignal | undefined): Promise<void> {
  const scratch = createLiveVideo(document, stream)
  try {
    await waitForDecodedLiveFrame(scratch, { signal })
  } finally {
    detachLiveVideo(scratch)
  }
}
