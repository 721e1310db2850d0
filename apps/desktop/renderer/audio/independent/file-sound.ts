import { withinRound } from '../../toolkit/within-round.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { createSeamlessRepeat, type SeamlessRepeatOptions } from '../loops/seamless-repeat.ts'
import { closeSoundElement, createRevival, createSoundElement, loadSoundFile, READ_AGAIN_MS } from '../sound-element.ts'

/** What of a file is played, in seconds. */
export interface FileRange {
  readonly start: number
  /** Infinite for the end of the file. */
  readonly end: number
  readonly loop: boolean
}

/** What a file needs to repeat in step with a picture. */
export interface Pictured {
  readonly openLoop: SeamlessRepeatOptions['openLoop']
  /** That of the picture, in seconds. */
  readonly duration: number
}

const REFUSED = 'Файл звука недоступен или его формат не поддерживается.'
const LOAD_MS = 15_000
/** It turns back somewhat before the end: a player may be past it at the next look. */
const BEFORE_END = 0.015
const LAST_SOUND = 0.02
const LONGEST_LOOK_MS = 1000
const RELEASE_WAIT_MS = 20
/** Seconds by which sound may be beside its picture. */
export const MOST_OFF = 0.02
/** Seconds by which the picture of a clip is late on its display: the way there, and what its turns cost. */
const PICTURE_LATE = 0.05
/** No ear notices such a change of pitch. */
export const HURRY = 0.005

/** A file that sounds by itself, apart from every scene. */
export function createFileSound(
  document: Document,
  path: string,
  runtime: Pick<AudioGraphRuntime, 'setMediaPlaybackEnd' | 'pauseMediaElement' | 'seekMediaElement' | 'replaceMediaSound'>,
  pictured?: Pictured,
) {
  const element = createSoundElement(document)
  // Whoever keeps the pitch cuts the sound into pieces.
  element.preservesPitch = false
  const repeat = pictured && createSeamlessRepeat({ element, runtime, openLoop: pictured.openLoop })
  const released = new AbortController()
  const { signal } = released
  let range: FileRange | undefined
  /** What is repeated in step with a picture, and when that began. */
  let round: Pick<FileRange, 'start' | 'end'> | undefined
  let begun = 0
  let onEnd = () => {}
  let isWanted = false
  let isReturning = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const reading = { signal, timeoutMs: LOAD_MS, refusal: () => new Error(REFUSED) }
  const ready = loadSoundFile(element, path, reading)
  ready.catch(() => undefined)
  const revive = createRevival(element, path, reading)

  /** Players tell the time only a few times a second: the end is waited for. */
  function watch(): void {
    clearTimeout(timer)
    // Sound may be somewhat shorter than its file, and a busy page looks late: then the player has stopped by itself.
    const hasEnded = isWanted && element.ended
    if (!range || (element.paused && !hasEnded)) return
    const rest = range.end - BEFORE_END - (repeat?.position() ?? element.currentTime)
    if (rest > 0 && !hasEnded) {
      timer = setTimeout(watch, Math.min(LONGEST_LOOK_MS, (rest * 1000) / element.playbackRate))
      return
    }
    if (range.loop) {
      element.currentTime = range.start
      if (hasEnded) element.play().catch(() => undefined)
      timer = setTimeout(watch, BEFORE_END * 1000)
    } else {
      element.pause()
      onEnd()
    }
  }
  for (const name of ['playing', 'seeked', 'timeupdate']) element.addEventListener(name, watch, { signal })

  /** The picture keeps to the same time. */
  function keepInStep(): void {
    if (!round || !repeat?.isReplaced()) return
    const played = (performance.now() - begun) / 1000 - PICTURE_LATE
    const lag = withinRound(round.start + played - repeat.position(), round)
    repeat.setRate(Math.abs(lag) > MOST_OFF ? 1 + Math.sign(lag) * HURRY : 1)
  }
  element.addEventListener('timeupdate', keepInStep, { signal })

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
      isWanted = isReturning = false
      clearTimeout(timer)
      const isReplaced = repeat?.isReplaced()
      await runtime.pauseMediaElement(element, { stillWanted: () => !isWanted, isHeardOut })
      // Samples fade out when the player has told that it rests.
      if (isReplaced) await new Promise((resolve) => setTimeout(resolve, RELEASE_WAIT_MS))
    },
    setRange(next: FileRange, ended: () => void): void {
      range = { ...next, end: Math.min(next.end, element.duration || Infinity) }
      onEnd = ended
      const isWhole = next.start === 0 && next.end === Infinity
      element.loop = next.loop && isWhole
      runtime.setMediaPlaybackEnd(element, next.loop || isWhole ? null : range.end)
      if (element.loop) range = undefined
      if (!repeat) return
      round = next.loop ? { start: next.start, end: Math.min(next.end, pictured.duration || element.duration) } : undefined
      repeat.set(next.loop, next)
    },
    /** Goes to where it would be now, had it played from `position` for so long. */
    async align({ start, end: wanted, loop }: FileRange, position: number, elapsed: number): Promise<void> {
      const end = Math.min(wanted, element.duration || Infinity)
      const span = end - start
      const isRepeated = loop && span > 0 && span < Infinity
      const target = position + (isRepeated ? elapsed % span : Math.min(elapsed, Math.max(0, span - LAST_SOUND)))
      const wrapped = isRepeated && target >= end ? target - span : target
      const place = Math.max(start, Math.min(wrapped, end - BEFORE_END))
      begun = performance.now() - (position - start + elapsed) * 1000
      await runtime.seekMediaElement(element, () => (repeat ? repeat.moveTo(place) : (element.currentTime = place)))
    },
    /** Plays on as soon as its file, which broke off, can be read again, unless somebody pauses it before. */
    async comeBack(): Promise<void> {
      const playOn = () => {
        if (isReturning) element.play().catch(() => undefined)
        isReturning = false
      }
      isReturning = true
      while (isReturning) {
        await new Promise((resolve) => setTimeout(resolve, READ_AGAIN_MS))
        if (isReturning) await revive().then(playOn, () => undefined)
      }
    },
    isReturning: (): boolean => isReturning,
    /** Heard as samples, which need no file any more. */
    isSafe: (): boolean => repeat?.isReplaced() === true,
    setRate: (rate: number): void => void (element.playbackRate = rate),
    dispose(): void {
      clearTimeout(timer)
      released.abort(new Error(REFUSED))
      repeat?.dispose()
      closeSoundElement(element)
    },
  }
}

export type FileSound = ReturnType<typeof createFileSound>
