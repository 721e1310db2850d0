import { shownStream, type AcquiredCapture } from './acquired-capture.ts'
import { createLiveVideo, detachLiveVideo } from './wait-for-decoded-live-frame.ts'

export interface CaptureInputState {
  readonly status: 'live' | 'measuring' | 'inactive' | 'unavailable'
  readonly width: number | null
  readonly height: number | null
  readonly fps: number | null
  /** What the device itself says of its rate. */
  readonly trackFps: number | null
}

export interface CaptureInputStatsOptions {
  readonly document: Document
  readonly findSession: (materialId: string) => AcquiredCapture | undefined
  /** An element of the page that plays the capture, seen or not. */
  readonly findVideo: (capture: AcquiredCapture) => HTMLVideoElement | undefined
  readonly now?: () => number
}

type Listener = (state: CaptureInputState) => void

interface Sample {
  readonly video: HTMLVideoElement
  readonly track: MediaStreamTrack
  readonly frames: number
  readonly at: number
  readonly fps: number | undefined
}

interface Entry {
  readonly listeners: Set<Listener>
  sample: Sample | undefined
  /** Plays the capture while this page shows it nowhere: only an element counts pictures. */
  own: HTMLVideoElement | undefined
  state: CaptureInputState
  told: string
}

const MEASURE_MS = 500
const SAMPLE_MS = 800
const NOTHING = { width: null, height: null, fps: null, trackFps: null }

const positive = (value: unknown): number | null => (Number(value) > 0 ? Number(value) : null)
const decimal = (value: number): number => Math.round(value * 10) / 10

/** What each live source really delivers, for whoever looks at its settings. */
export function createCaptureInputStats({
  document,
  findSession,
  findVideo,
  now = () => performance.now(),
}: CaptureInputStatsOptions) {
  const entries = new Map<string, Entry>()
  let timer: ReturnType<typeof setInterval> | undefined

  function forgetOwn(entry: Entry): void {
    if (entry.own) detachLiveVideo(entry.own)
    entry.own = undefined
  }

  function videoOf(entry: Entry, capture: AcquiredCapture): HTMLVideoElement | undefined {
    const stream = shownStream(capture)
    const shown = findVideo(capture)
    if (shown || entry.own?.srcObject !== stream) forgetOwn(entry)
    if (shown || !stream) return shown
    if (!entry.own) {
      entry.own = createLiveVideo(document, stream)
      entry.own.play().catch(() => undefined)
    }
    return entry.own
  }

  function measureVideo(
    entry: Entry,
    capture: AcquiredCapture,
    track: MediaStreamTrack,
    trackFps: number | null,
  ): CaptureInputState {
    const settings = track.getSettings()
    const video = videoOf(entry, capture)
    const frames = video?.getVideoPlaybackQuality?.().totalVideoFrames
    const width = positive(video?.videoWidth) ?? positive(settings.width)
    const height = positive(video?.videoHeight) ?? positive(settings.height)
    if (!video || frames === undefined) return { status: 'inactive', width, height, fps: null, trackFps }
    const at = now()
    const before = entry.sample
    if (!before || before.video !== video || before.track !== track || frames < before.frames)
      entry.sample = { video, track, frames, at, fps: undefined }
    else if (at - before.at >= SAMPLE_MS)
      entry.sample = { video, track, frames, at, fps: decimal(((frames - before.frames) * 1000) / (at - before.at)) }
    const fps = entry.sample?.fps
    const status = fps === undefined ? 'measuring' : fps > 0 ? 'live' : 'unavailable'
    return { status, width, height, fps: positive(fps), trackFps }
  }

  function measure(materialId: string, entry: Entry): CaptureInputState {
    const capture = findSession(materialId)
    const track = capture?.stream?.getVideoTracks()[0]
    if (!capture || capture.unavailable || track?.readyState === 'ended') return { status: 'unavailable', ...NOTHING }
    if (!track) return { status: 'inactive', ...NOTHING }
    const settings = track.getSettings()
    const trackFps = positive(settings.frameRate)
    return measureVideo(entry, capture, track, trackFps)
  }

  function tell(listener: Listener, state: CaptureInputState): void {
    try {
      listener(state)
    } catch {
      // One who fails takes nothing from the others.
    }
  }

  function update(): void {
    for (const [materialId, entry] of entries) {
      entry.state = measure(materialId, entry)
      const text = JSON.stringify(entry.state)
      if (text === entry.told) continue
      entry.told = text
      for (const listener of entry.listeners) tell(listener, entry.state)
    }
  }

  function stopIfIdle(): void {
    if (entries.size > 0) return
    clearInterval(timer)
    timer = undefined
  }

  return Object.freeze({
    subscribe(materialId: string, listener: Listener): () => void {
      const known = entries.get(materialId)
      const entry: Entry = known ?? {
        listeners: new Set(),
        sample: undefined,
        own: undefined,
        state: { status: 'inactive', ...NOTHING },
        told: '',
      }
      entries.set(materialId, entry)
      if (!known) {
        entry.state = measure(materialId, entry)
        entry.told = JSON.stringify(entry.state)
      }
      entry.listeners.add(listener)
      tell(listener, entry.state)
      timer ??= setInterval(update, MEASURE_MS)
      return () => {
        entry.listeners.delete(listener)
        if (entry.listeners.size === 0 && entries.get(materialId) === entry) {
          entries.delete(materialId)
          forgetOwn(entry)
        }
        stopIfIdle()
      }
    },
    dispose(): void {
      for (const entry of entries.values()) forgetOwn(entry)
      entries.clear()
      stopIfIdle()
    },
  })
}

export type CaptureInputStats = ReturnType<typeof createCaptureInputStats>
