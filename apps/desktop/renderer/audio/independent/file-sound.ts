import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { closeSoundElement, createSoundElement, loadSoundFile } from '../sound-element.ts'

/** What of a file is played, in seconds. */
export interface FileRange {
  readonly start: number
  /** Infinite for the end of the file. */
  readonly end: number
  readonly loop: boolean
}

const REFUSED = 'Файл звука недоступен или его формат не поддерживается.'
const LOAD_MS = 15_000
/** It turns back somewhat before the end: a player may be past it at the next look. */
const BEFORE_END = 0.015
const LAST_SOUND = 0.02
const LONGEST_LOOK_MS = 1000

/** A file that sounds by itself, apart from every scene. */
export function createFileSound(
  document: Document,
  path: string,
  runtime: Pick<AudioGraphRuntime, 'setMediaPlaybackEnd' | 'pauseMediaElement' | 'seekMediaElement'>,
) {
  const element = createSoundElement(document)
  // Whoever keeps the pitch cuts the sound into pieces.
  element.preservesPitch = false
  const released = new AbortController()
  const { signal } = released
  let range: FileRange | undefined
  let onEnd = () => {}
  let isWanted = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const ready = loadSoundFile(element, path, { signal, timeoutMs: LOAD_MS, refusal: () => new Error(REFUSED) })
  ready.catch(() => undefined)

  /** Players tell the time only a few times a second: the end is waited for. */
  function watch(): void {
    clearTimeout(timer)
    if (!range || element.paused) return
    const rest = range.end - BEFORE_END - element.currentTime
    if (rest > 0) {
      timer = setTimeout(watch, Math.min(LONGEST_LOOK_MS, (rest * 1000) / element.playbackRate))
      return
    }
    if (range.loop) {
      element.currentTime = range.start
      timer = setTimeout(watch, BEFORE_END * 1000)
    } else {
      element.pause()
      onEnd()
    }
  }
  for (const name of ['playing', 'seeked', 'timeupdate']) element.addEventListener(name, watch, { signal })

  return {
    element,
    path,
    ready,
    async play(): Promise<void> {
      isWanted = true
      await element.play()
    },
    /** With `isHeardOut` devices play what they have in store of it. */
    async pause({ isHeardOut = false } = {}): Promise<void> {
      isWanted = false
      clearTimeout(timer)
      await runtime.pauseMediaElement(element, { stillWanted: () => !isWanted, isHeardOut })
    },
    setRange(next: FileRange, ended: () => void): void {
      range = { ...next, end: Math.min(next.end, element.duration || Infinity) }
      onEnd = ended
      const isWhole = next.start === 0 && next.end === Infinity
      element.loop = next.loop && isWhole
      runtime.setMediaPlaybackEnd(element, next.loop || isWhole ? null : range.end)
      if (element.loop) range = undefined
    },
    /** Goes to where it would be now, had it played from `position` for so long. */
    async align({ start, end: wanted, loop }: FileRange, position: number, elapsed: number): Promise<void> {
      const end = Math.min(wanted, element.duration || Infinity)
      const span = end - start
      const isRepeated = loop && span > 0 && span < Infinity
      const target = position + (isRepeated ? elapsed % span : Math.min(elapsed, Math.max(0, span - LAST_SOUND)))
      const wrapped = isRepeated && target >= end ? target - span : target
      await runtime.seekMediaElement(element, () => (element.currentTime = Math.max(start, Math.min(wrapped, end - BEFORE_END))))
    },
    setRate: (rate: number): void => void (element.playbackRate = rate),
    dispose(): void {
      clearTimeout(timer)
      released.abort(new Error(REFUSED))
      closeSoundElement(element)
    },
  }
}

export type FileSound = ReturnType<typeof createFileSound>
