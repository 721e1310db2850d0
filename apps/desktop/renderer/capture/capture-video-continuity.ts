import type { PictureSize } from '#platform/frames/exchange-file.ts'

export interface ContinuityInput {
  readonly generation: number
  /** Absent while the card gives nothing. */
  readonly readable: ReadableStream<VideoFrame> | null
  readonly expectedSize: PictureSize | null
}

export type ContinuityOrder =
  { readonly type: 'start'; readonly writable: WritableStream<VideoFrame> } | ({ readonly type: 'replace' } & ContinuityInput)

export type ContinuityReport =
  | { readonly type: 'input-signal'; readonly generation: number; readonly lost: boolean }
  | { readonly type: 'input-error'; readonly generation: number; readonly message: string }

export interface CaptureVideoContinuityOptions {
  readonly onSignalChange: (lost: boolean) => void
  readonly onError: (error: Error) => void
}

const TRACK_NEWS = ['mute', 'unmute', 'ended'] as const
const UNKNOWN = 'Не удалось проверить сигнал карты захвата.'

/**
 * Stands between a card and all who show it: when the card has no signal, the last real picture stays in place of the colour
 * bars that it sends then.
 */
export function createCaptureVideoContinuity({ onSignalChange, onError }: CaptureVideoContinuityOptions) {
  const generator = new MediaStreamTrackGenerator({ kind: 'video' })
  let track: MediaStreamTrack | null = null
  let expectedSize: PictureSize | null = null
  let generation = 0
  let isLost = false
  let closed = false
  const worker = startWorker()

  function startWorker(): Worker {
    try {
      const address = new URL('./video-continuity-worker.js', import.meta.url)
      return new Worker(address, { type: 'module', name: 'Сигнал карты захвата' })
    } catch (error) {
      generator.stop()
      throw error
    }
  }

  function report(lost: boolean): void {
    if (closed || lost === isLost) return
    isLost = lost
    onSignalChange(lost)
  }

  function fail(message: string): void {
    if (closed) return
    report(true)
    onError(new Error(message))
  }

  function handOver(): void {
    try {
      const isThere = track !== null && !track.muted && track.readyState === 'live'
      const readable = isThere && track ? new MediaStreamTrackProcessor({ track, maxBufferSize: 2 }).readable : null
      const order: ContinuityOrder = { type: 'replace', generation: ++generation, readable, expectedSize }
      worker.postMessage(order, readable ? [readable] : [])
    } catch (error) {
      fail(error instanceof Error ? error.message : UNKNOWN)
    }
  }

  worker.onmessage = ({ data }: MessageEvent<ContinuityReport>) => {
    if (closed || data.generation !== generation) return
    if (data.type === 'input-signal') report(data.lost)
    else onError(new Error(data.message))
  }
  worker.onerror = ({ message }) => fail(message || UNKNOWN)

  function watch(next: MediaStreamTrack | null): void {
    for (const news of TRACK_NEWS) track?.removeEventListener(news, handOver)
    track = next
    for (const news of TRACK_NEWS) track?.addEventListener(news, handOver)
  }

  function dispose(): void {
    if (closed) return
    closed = true
    watch(null)
    worker.terminate()
    generator.stop()
  }

  try {
    const { writable } = generator
    worker.postMessage({ type: 'start', writable } satisfies ContinuityOrder, [writable])
  } catch (error) {
    dispose()
    throw error
  }

  return Object.freeze({
    /** What everybody shows of the card. */
    stream: new MediaStream([generator]),
    /** Pictures of another size than the expected one are left out. */
    replace(next: MediaStreamTrack | null, size: PictureSize | null = null): void {
      const isSame = next === track && size?.width === expectedSize?.width && size?.height === expectedSize?.height
      if (closed || (isSame && generation > 0)) return
      watch(next)
      expectedSize = size
      handOver()
    },
    dispose,
  })
}

export type CaptureVideoContinuity = ReturnType<typeof createCaptureVideoContinuity>
