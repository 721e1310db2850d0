import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { FileLoop } from './open-file-loop.ts'

export interface SeamlessRepeatOptions {
  readonly element: HTMLMediaElement
  readonly runtime: Pick<AudioGraphRuntime, 'replaceMediaSound'>
  /** Gives the file as samples; `fail` is told when they can't go on. */
  readonly openLoop: (signal: AbortSignal, fail: (error: unknown) => void) => Promise<FileLoop>
}

/** What is repeated of a file, in seconds. Its end may be infinite. */
export interface RepeatedPart {
  readonly start: number
  readonly end: number
}

const WHOLE: RepeatedPart = { start: 0, end: Infinity }
/** Seconds; nearer than that one sound passes into the other unheard. */
const TOGETHER = 0.004
/** Seconds; what is farther away jumps there. */
const FAR = 0.25
const LOOK_MS = 30
/** So long before its end the player must be heard itself, whatever it has lost. */
const LATEST = 0.1
/** Seconds; the samples of a longer file would burden the disk for the sake of one short silence in all that time. */
export const LONGEST = 30 * 60

/**
 * Lets a player repeat its file, or a part of it, without a seam. By itself it is silent for a moment at every turn. So as soon as
 * the file is there as samples, these are heard in its place, going on where it is. Without them a whole file goes on by itself,
 * and a part of one plays past its end.
 */
export function createSeamlessRepeat({ element, runtime, openLoop }: SeamlessRepeatOptions) {
  let part: RepeatedPart | undefined
  let ending: AbortController | undefined
  let loop: FileLoop | undefined
  let hasJumped = false
  /** The player itself is silent. */
  let isSilent = false

  const isReplaced = () => loop?.isPlaying() === true && !hasJumped
  const position = () => (loop && isReplaced() ? loop.position() : element.currentTime)

  function followLoop(): void {
    element.loop = part !== undefined && (isSilent || (part.start <= 0 && part.end >= (element.duration || Infinity)))
  }

  /** The player has lost time at every turn. */
  function keepPlace(): void {
    if (isReplaced() && Math.abs(element.currentTime - position()) > TOGETHER) element.currentTime = position()
  }

  function fallBack(): void {
    keepPlace()
    loop?.pause()
    runtime.replaceMediaSound(element)
    isSilent = false
    followLoop()
  }

  async function join({ length, play, output }: FileLoop, { start, end }: RepeatedPart): Promise<void> {
    const place = position()
    const range = { start, end: Math.min(end, length), position: place }
    const joins = !isSilent || isReplaced()
    if (place >= range.end) return
    hasJumped = false
    const heard = await play(range, { joins })
    if (heard === undefined) return
    runtime.replaceMediaSound(element, output, heard)
    isSilent = true
    followLoop()
  }

  function follow(): void {
    if (!loop || !part || element.paused || element.seeking || isReplaced()) return
    join(loop, part).catch(fallBack)
  }

  function rest(): void {
    keepPlace()
    loop?.pause()
  }

  const listening = new AbortController()
  for (const name of ['playing', 'seeked', 'timeupdate']) element.addEventListener(name, follow, listening)
  element.addEventListener('pause', rest, listening)

  async function begin(): Promise<void> {
    if (ending || !part || !(element.duration <= LONGEST)) return
    const own = (ending = new AbortController())
    const opened = await openLoop(own.signal, fallBack)
    if (own !== ending) return
    loop = opened
    follow()
  }

  const start = () => void begin().catch(() => undefined)
  // Before that nobody knows whether the file is too long.
  element.addEventListener('loadedmetadata', start, listening)

  function end(): void {
    const ended = loop
    if (ended) fallBack()
    ending?.abort()
    ending = loop = undefined
    void ended?.dispose().then(() => ended.output.disconnect())
  }

  /** Brings the silent player to where the samples are, so that it can take over from them. */
  async function handBack({ end: last }: RepeatedPart): Promise<void> {
    const isWanted = () => !part && isReplaced() && !listening.signal.aborted
    const behind = () => position() - element.currentTime
    while (isWanted() && Math.min(last, element.duration) - position() > LATEST) {
      // It stands still until it has read on.
      if (element.seeking || element.readyState < element.HAVE_FUTURE_DATA) element.playbackRate = 1
      else if (Math.abs(behind()) > FAR) element.currentTime = position() + LATEST
      else if (Math.abs(behind()) > TOGETHER) element.playbackRate = 1 + 2 * behind()
      else break
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
    }
    element.playbackRate = 1
    if (!part) end()
  }

  return {
    set(on: boolean, wanted = WHOLE): void {
      const before = part
      part = on ? wanted : undefined
      followLoop()
      if (!part) {
        if (before) void handBack(before)
      } else if (!ending) start()
      else if (loop && isReplaced() && (before?.start !== part.start || before.end !== part.end)) join(loop, part).catch(fallBack)
    },
    isOn: (): boolean => part !== undefined,
    /** The samples are heard, whatever becomes of the player. */
    isReplaced,
    /** Seconds of the file at which it is heard. */
    position,
    /** How fast the samples go on; nothing for the player. */
    setRate: (rate: number): void => loop?.setRate(rate),
    moveTo(seconds: number): void {
      hasJumped = true
      element.currentTime = seconds
    },
    dispose(): void {
      listening.abort()
      part = undefined
      end()
    },
  }
}

export type SeamlessRepeat = ReturnType<typeof createSeamlessRepeat>
