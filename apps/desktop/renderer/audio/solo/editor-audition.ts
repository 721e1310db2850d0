/*
 * Plays a range of one file through a media element and a monitor output. `begin` comes first: it
 * loads the file, learns the duration, makes the monitor and starts to play. While sound runs, a
 * timer and the element's events lead back to one check that stops at the end of the range.
 * Seeking, pausing and resuming change the same position, end and phase, and a counter makes a
 * start that was overtaken give up.
 */
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { MaterialMonitor } from '../graph/material-monitors.ts'
import { closeSoundElement, createSoundElement, knownDuration } from '../sound-element.ts'

export interface EditorRange {
  /** Seconds; without it the audition stays where it is. */
  readonly position?: number | undefined
  /** Null for the end of the file. */
  readonly end?: number | null | undefined
}

export interface EditorAuditionOptions {
  readonly document: Document
  readonly runtime: Pick<AudioGraphRuntime, 'createMaterialMonitor'>
  readonly trackId: string
  readonly range: EditorRange
  readonly load: (element: HTMLMediaElement, signal: AbortSignal) => Promise<void>
  readonly onChange: () => void
}

export type AuditionPhase = 'loading' | 'playing' | 'paused' | 'ended' | 'error'

/** Seconds; nearer than that nobody hears a difference. */
const NEAR = 0.001
const [SHORTEST_LOOK, LONGEST_LOOK] = [12, 1000]

const isTime = (value: unknown) => typeof value === 'number' && value >= 0 && Number.isFinite(value)

export const isEditorRange = ({ position, end }: EditorRange): boolean =>
  (position === undefined || isTime(position)) && (end === undefined || end === null || isTime(end))

/** A part of a file on the headphones, to and fro as an editor moves in it. */
export function createEditorAudition({ document, runtime, trackId, range, load, onChange }: EditorAuditionOptions) {
  const ending = new AbortController()
  const { signal } = ending
  const element = createSoundElement(document)
  let monitor: MaterialMonitor | undefined
  let phase: AuditionPhase = 'loading'
  let position = range.position ?? 0
  // The end as asked for, kept apart from `end`, which is cut to the duration. With 200 wanted and
  // a file of 180 seconds, `end` becomes 180.
  let wantedEnd = range.end ?? Infinity
  let end = wantedEnd
  let duration = 0
  /** Rises with every wish to play, to pause or to stop: what began before one of them is not wanted any more. */
  let generation = 0
  // True while `element.play()` is pending. The phase is still 'loading' then, but the element
  // already holds the position.
  let isPlayRequested = false
  let isReady = false
  let timer: ReturnType<typeof setTimeout> | undefined
  let failure: string | undefined

  const isHeard = () => phase === 'playing' || isPlayRequested

  function finish(): void {
    clearTimeout(timer)
    // A `play` still waiting finds another number and does not set the phase back to 'playing'.
    generation++
    phase = 'ended'
    isPlayRequested = false
    position = end
    element.pause()
    monitor?.pauseOutput()
    if (Math.abs(element.currentTime - end) > NEAR) element.currentTime = end
    onChange()
  }

  /** Players tell the time only a few times a second: the end is waited for. */
  function follow(): void {
    // During a seek the check is left to the 'seeked' event, which calls this again.
    if (phase !== 'playing' || element.seeking) return
    clearTimeout(timer)
    const left = end - element.currentTime
    if (element.ended || left <= NEAR) {
      finish()
      return
    }
    // Looks again when the end is due, within limits: 0.5 s left waits 500 ms, 30 s left waits
    // 1000 ms, 0.005 s left waits 12 ms.
    if (!element.paused) timer = setTimeout(follow, Math.min(LONGEST_LOOK, Math.max(SHORTEST_LOOK, left * 1000)))
    onChange()
  }

  function free(): void {
    clearTimeout(timer)
    // Cancels the load and removes the element's listeners, before the element is closed.
    ending.abort()
    monitor?.dispose()
    closeSoundElement(element)
  }

  function fail(error: unknown): void {
    // After a release, or after a first failure, further errors are dropped.
    if (signal.aborted) return
    phase = 'error'
    failure = errorMessage(error)
    free()
    onChange()
  }

  async function play(): Promise<void> {
    // Compared again after each wait, since a pause, a finish or a newer `play` may have come
    // meanwhile. A rejection of `element.play()` that such a change brought about is swallowed
    // below.
    const own = ++generation
    await monitor?.resumeOutput()
    if (own !== generation) return
    if (position >= end) {
      finish()
      return
    }
    element.currentTime = position
    isPlayRequested = true
    try {
      await element.play()
    } catch (error) {
      if (own === generation) throw error
    } finally {
      if (own === generation) isPlayRequested = false
    }
    if (own !== generation) return
    phase = 'playing'
    follow()
  }

  function changeRange({ position: given, end: wanted }: EditorRange): void {
    if (!isEditorRange({ position: given, end: wanted })) throw new Error('Неверная позиция прослушивания.')
    position = given ?? (phase === 'playing' ? element.currentTime : position)
    // Undefined keeps the wanted end, null sets it to the end of the file. `begin` passes an empty
    // range to cut the end once the duration is known.
    if (wanted !== undefined) wantedEnd = wanted ?? Infinity
    end = duration > 0 ? Math.min(wantedEnd, duration) : wantedEnd
    monitor?.setPlaybackEnd?.(end)
  }

  function playAnew(): void {
    phase = 'loading'
    onChange()
    // Before the output is ready only the phase changes; `begin` starts the sound itself.
    if (isReady) play().catch(fail)
  }

  return {
    trackId,
    /** Fails when nothing can be heard; cancelled by `release`. */
    async begin(deviceId: string): Promise<void> {
      await load(element, signal)
      duration = knownDuration(element)
      if (!(duration > 0)) throw new Error('Не удалось определить длительность трека.')
      monitor = runtime.createMaterialMonitor(element, { exactEnd: true })
      changeRange({})
      for (const name of ['timeupdate', 'seeked', 'ended']) element.addEventListener(name, follow, { signal })
      element.addEventListener('error', () => fail(new Error(element.error?.message || 'Файл трека недоступен.')), { signal })
      await monitor.selectOutput(deviceId)
      signal.throwIfAborted()
      isReady = true
      // A pause during loading is kept: the output is paused and nothing starts.
      if (phase !== 'paused') {
        await play()
        return
      }
      monitor.pauseOutput()
      onChange()
    },
    // Before the element is asked to play, a new position is merely stored, and `play` reads it
    // after its wait. With a new end alone the sound goes on, unless it is already past it: at 40
    // s, an end of 30 finishes at once.
    seek(next: EditorRange): boolean {
      if (phase === 'error') return false
      changeRange(next)
      if (phase === 'paused') position = Math.min(position, end)
      if (phase === 'paused' || !isReady) onChange()
      else if (next.position === undefined) {
        if (!isHeard()) onChange()
        else if (element.currentTime >= end) finish()
        else follow()
      } else if (phase === 'ended' && position < end) playAnew()
      else if (phase !== 'loading' || isPlayRequested) {
        if (position >= end) finish()
        else {
          element.currentTime = position
          follow()
        }
      }
      return true
    },
    pause(): boolean {
      if (phase !== 'playing' && phase !== 'loading') return false
      // If nothing was started yet, the element does not have the wanted position, so the stored
      // one stays.
      if (isHeard()) position = Math.min(element.currentTime, end)
      clearTimeout(timer)
      generation++
      isPlayRequested = false
      phase = 'paused'
      element.pause()
      if (isReady) monitor?.pauseOutput()
      onChange()
      return true
    },
    resume(next: EditorRange): boolean {
      if (phase !== 'paused' && phase !== 'ended') return false
      changeRange(next)
      // After 'ended' the position equals the end, so resuming needs an earlier position or a
      // later end.
      if (position >= end) return false
      playAnew()
      return true
    },
    snapshot: () => ({
      phase,
      position: phase === 'playing' ? Math.min(element.currentTime, end) : position,
      duration,
      end: duration > 0 ? end : null,
      ...(failure !== undefined && { error: failure }),
    }),
    release(): void {
      if (!signal.aborted) free()
    },
  }
}

export type EditorAudition = ReturnType<typeof createEditorAudition>
