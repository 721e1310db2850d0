import { materialAudioRange } from '#domain/audio/material-audio-range.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { MaterialMonitor } from '../graph/material-monitors.ts'
import type { StereoPeaks } from '../graph/level-meters.ts'
import { closeSoundElement, createSoundElement, knownDuration } from '../sound-element.ts'
import type { PreviewVideo } from '../strips/material-solo.ts'

export interface PreviewShadowOptions {
  readonly document: Document
  readonly runtime: Pick<AudioGraphRuntime, 'createMaterialMonitor' | 'activateProcessing'>
  readonly load: (element: HTMLMediaElement, materialId: string, signal: AbortSignal) => Promise<void>
}

/** How far the shadow may be off, in seconds: a jump would be seen in the meter. */
const [PLAYING_OFF, RESTING_OFF] = [0.25, 0.01]
const SILENCE: StereoPeaks = [0, 0]

/** Plays along with a film on Preview that is decoded elsewhere. Nobody hears it: it is there to be measured. */
export function createPreviewShadow({ document, runtime, load }: PreviewShadowOptions) {
  let shown: PreviewVideo | undefined
  let monitor: MaterialMonitor | undefined
  let ending = new AbortController()
  let isAligning = false
  let hasFailed = false
  let element: HTMLMediaElement | undefined

  function clear(): void {
    ending.abort()
    shown = monitor = element = undefined
    hasFailed = false
  }

  async function align(element: HTMLMediaElement, signal: AbortSignal): Promise<void> {
    if (!shown) return
    const { position, playing, observedAt, settings } = shown
    const { end } = materialAudioRange({ settings }, knownDuration(element))
    const elapsed = playing ? (performance.now() - observedAt) / 1000 : 0
    const target = Math.min(end, Math.max(0, position + elapsed))
    const isPlaying = playing && !element.paused
    if (Math.abs(element.currentTime - target) > (isPlaying ? PLAYING_OFF : RESTING_OFF)) element.currentTime = target
    const volume = Math.min(1, Math.max(0, Number(settings['volume'] ?? 100) / 100))
    monitor?.setGain(settings['muted'] === true ? 0 : volume)
    monitor?.setPlaybackEnd?.(end)
    if (!playing) element.pause()
    else if (element.paused) {
      await runtime.activateProcessing()
      if (!signal.aborted && shown?.playing) await element.play()
    }
  }

  async function follow(signal: AbortSignal): Promise<void> {
    if (isAligning || hasFailed || !element) return
    isAligning = true
    try {
      await align(element, signal)
    } catch {
      if (!signal.aborted) hasFailed = true
    } finally {
      isAligning = false
    }
  }

  async function begin({ materialId }: PreviewVideo): Promise<void> {
    ending = new AbortController()
    const { signal } = ending
    const own = createSoundElement(document)
    signal.addEventListener('abort', () => closeSoundElement(own))
    try {
      await load(own, materialId, signal)
      monitor = runtime.createMaterialMonitor(own)
      signal.addEventListener('abort', monitor.dispose)
      element = own
      await follow(signal)
    } catch {
      if (!signal.aborted) hasFailed = true
    }
  }

  return {
    clear,
    observe(next: PreviewVideo): StereoPeaks {
      if (!next.playing || !next.hasAudio) {
        clear()
        return SILENCE
      }
      const isNew = shown?.materialId !== next.materialId || shown.nativeSourceId !== next.nativeSourceId
      if (isNew) clear()
      shown = next
      if (isNew) {
        void begin(next)
        return SILENCE
      }
      void follow(ending.signal)
      const isHeard = !hasFailed && element?.paused === false
      return (isHeard && monitor?.read()) || SILENCE
    },
  }
}
