import { codedError } from '#contracts/core/coded-error.ts'
import type { CaptureMode } from '#contracts/material/capture-mode.ts'

const unavailable = (cause?: unknown) =>
  codedError('CAPTURE_MODE_UNAVAILABLE', 'Источник не поддерживает выбранное разрешение и частоту кадров.', { cause })

/** The device can't do what it was asked for, or can't be started: another mode or another moment may help. */
export const isDeviceRefusal = (error: unknown): boolean =>
  error instanceof Error && ['OverconstrainedError', 'NotReadableError'].includes(error.name)

const MODE_FAILURE = 'CAPTURE_MODE_UNAVAILABLE'
export const isModeFailure = (error: unknown): boolean =>
  isDeviceRefusal(error) || (error as { code?: unknown } | null)?.code === MODE_FAILURE

/** Refuses a mode larger than what the device says of itself. */
export function assertCameraCaptureModeBounds(track: MediaStreamTrack, mode: CaptureMode | null): void {
  if (!mode) return
  const { width, height } = track.getCapabilities?.() ?? {}
  const exceeds = (most: number | undefined, wanted: number) => Number.isFinite(most) && wanted > Number(most)
  if (exceeds(width?.max, mode.width) || exceeds(height?.max, mode.height)) throw unavailable()
}

/**
 * The device itself has to deliver the size. The browser would cut pictures of another shape to the wanted one, as those of a phone
 * that is held upright.
 */
const UNCUT: object = { resizeMode: { exact: 'none' } }

const manualConstraints = ({ width, height, fps }: CaptureMode): MediaTrackConstraints => ({
  width: { exact: width },
  height: { exact: height },
  frameRate: { min: fps * 0.995, ideal: fps, max: Math.min(60, fps * 1.0011) },
  ...UNCUT,
})

/** Boxes give what is plugged into them, which in many countries has 50 pictures: with 30 of them every movement is jerky. */
const SMOOTH: MediaTrackConstraints = {
  width: { ideal: 1280 },
  height: { ideal: 720 },
  frameRate: { min: 49, ideal: 60, max: 60 },
  ...UNCUT,
}
const LARGE: MediaTrackConstraints = {
  width: { ideal: 1920 },
  height: { ideal: 1080 },
  // Webcams without that size may have 1280 × 960 beside 1280 × 720: it would stand between black bars.
  aspectRatio: { ideal: 16 / 9 },
  frameRate: { ideal: 30, max: 30 },
  ...UNCUT,
}

/** A manual mode is had as it is or not at all; without one a smooth picture goes before a large one. */
async function negotiate<Result>(
  attempt: (constraints: MediaTrackConstraints) => Promise<Result>,
  mode: CaptureMode | null,
  signal: AbortSignal | undefined,
): Promise<Result> {
  signal?.throwIfAborted()
  if (mode) {
    try {
      return await attempt(manualConstraints(mode))
    } catch (error) {
      throw isDeviceRefusal(error) ? unavailable(error) : error
    }
  }
  try {
    return await attempt(SMOOTH)
  } catch (error) {
    signal?.throwIfAborted()
    if (!isDeviceRefusal(error)) throw error
    return attempt(LARGE)
  }
}

export interface CameraOpening {
  readonly deviceId: string
  readonly audio?: false | MediaTrackConstraints
  readonly mode?: CaptureMode | null
  readonly signal?: AbortSignal | undefined
}

export function stopTracks(stream: MediaStream | undefined, keep: readonly MediaStreamTrack[] = []): void {
  for (const track of stream?.getTracks() ?? []) if (!keep.includes(track)) track.stop()
}

export async function openCameraCapture(
  mediaDevices: Pick<MediaDevices, 'getUserMedia'>,
  { deviceId, audio = false, mode = null, signal }: CameraOpening,
): Promise<MediaStream> {
  const open = (constraints: MediaTrackConstraints) =>
    mediaDevices.getUserMedia({ video: { ...constraints, deviceId: { exact: deviceId } }, audio })
  const stream = await negotiate(open, mode, signal)
  if (signal?.aborted) stopTracks(stream)
  signal?.throwIfAborted()
  return stream
}

export const applyCameraCaptureMode = (track: MediaStreamTrack, mode: CaptureMode | null, signal?: AbortSignal): Promise<void> =>
  negotiate((constraints) => track.applyConstraints(constraints), mode, signal)

const REOPEN_PAUSES_MS = [45, 100, 205]

/** A camera that was just let go may need a moment before it can be had again. */
export async function reopenCameraVideo<Result>(
  open: () => Promise<Result>,
  { signal }: { readonly signal?: AbortSignal | undefined } = {},
): Promise<Result> {
  for (const pause of [...REOPEN_PAUSES_MS, undefined]) {
    signal?.throwIfAborted()
    try {
      return await open()
    } catch (error) {
      const reason = (error as { cause?: unknown } | null)?.cause ?? error
      if (pause === undefined || !isDeviceRefusal(reason)) throw error
      signal?.throwIfAborted()
      await new Promise((resolve) => setTimeout(resolve, pause))
    }
  }
  throw unavailable()
}

export interface ModeVerification {
  readonly signal?: AbortSignal | undefined
  readonly timeoutMs?: number
  /** Takes a few regular pictures for proof enough. */
  readonly lowLatency?: boolean
}

const TOLERANCE = 0.08
const WINDOW_US = 600_000
const GOOD_GAPS = 3
const SLOWEST_QUICK_RATE = 24

/** Judges by the times of a camera's pictures whether it keeps the rate: true or false, and nothing as long as it can't be said. */
export function createRateJudge({ fps }: Pick<CaptureMode, 'fps'>, lowLatency: boolean) {
  const interval = 1_000_000 / fps
  const window = Math.max(WINDOW_US, 2 * interval)
  const matches = (count: number, span: number) => Math.abs((count * 1_000_000) / span - fps) <= TOLERANCE * fps
  let first: number | undefined
  let last: number | undefined
  let gaps = 0
  let run: { readonly since: number; good: number } | undefined

  return (timestamp: number): boolean | undefined => {
    if (!Number.isFinite(timestamp) || (last !== undefined && timestamp <= last)) return undefined
    const before = last
    last = timestamp
    if (first === undefined || before === undefined) {
      first = timestamp
      return undefined
    }
    gaps++
    const gap = timestamp - before
    if (gap > 0.8 * interval && gap < 1.2 * interval) {
      run ??= { since: before, good: 0 }
      run.good++
    } else run = undefined
    if (lowLatency && fps >= SLOWEST_QUICK_RATE && run && run.good >= GOOD_GAPS && matches(run.good, timestamp - run.since))
      return true
    return timestamp - first >= window ? matches(gaps, timestamp - first) : undefined
  }
}

/** Resolves once the track really delivers the mode. It goes on running either way. */
export async function verifyCameraCaptureMode(
  track: MediaStreamTrack,
  mode: CaptureMode | null,
  { signal, timeoutMs = 4500, lowLatency = false }: ModeVerification = {},
): Promise<void> {
  if (!mode) return
  const { width, height } = track.getSettings()
  if (width !== mode.width || height !== mode.height) throw unavailable()
  signal?.throwIfAborted()

  const clone = track.clone()
  const reader = new MediaStreamTrackProcessor({ track: clone, maxBufferSize: 2 }).readable.getReader()
  const cancel = () => void reader.cancel().catch(() => undefined)
  const timer = setTimeout(cancel, timeoutMs)
  signal?.addEventListener('abort', cancel)
  const judge = createRateJudge(mode, lowLatency)
  try {
    for (;;) {
      const { value: frame } = await reader.read()
      if (!frame) break
      const { displayWidth, displayHeight, timestamp } = frame
      frame.close()
      if (displayWidth !== mode.width || displayHeight !== mode.height) continue
      const verdict = judge(timestamp)
      if (verdict === true) return
      if (verdict === false) break
    }
    signal?.throwIfAborted()
    throw unavailable()
  } finally {
    clearTimeout(timer)
    signal?.removeEventListener('abort', cancel)
    cancel()
    clone.stop()
  }
}
