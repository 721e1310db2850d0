import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import type { FileLoop } from './open-file-loop.ts'

export interface SeamlessRepeatOptions {
  readonly element: HTMLMediaElement
  readonly runtime: Pick<AudioGraphRuntime, 'replaceMediaSound'>
  /** Gives the file as samples; `fail` is told when they can't go on. */
  readonly openLoop: (signal: AbortSignal, fail: (error: unknown) => void) => Promise<FileLoop>
}

/**
 * Lets a player repeat its file without a seam. By itself it is silent for a moment at every turn. So as soon as the file is there
 * as samples, from its next beginning on, these are heard in its place. Without them it goes on by itself.
 */
export function createSeamlessRepeat({ element, runtime, openLoop }: SeamlessRepeatOptions) {
  let ending: AbortController | undefined
  let loop: FileLoop | undefined
  let hasJumped = false

  const isReplaced = () => loop?.isPlaying() === true && !hasJumped
  const position = () => (loop && isReplaced() ? loop.position() : element.currentTime)

  /** The player has lost time at every turn. */
  function keepPlace(): void {
    if (isReplaced()) element.currentTime = position()
  }

  function fallBack(): void {
    keepPlace()
    loop?.pause()
    runtime.replaceMediaSound(element)
  }

  function follow(): void {
    if (!loop || element.paused || isReplaced()) return
    hasJumped = false
    runtime.replaceMediaSound(element, loop.output)
    loop.play({ start: 0, end: loop.length, position: element.currentTime }).catch(fallBack)
  }

  function rest(): void {
    keepPlace()
    loop?.pause()
  }

  const listening = new AbortController()
  for (const name of ['playing', 'seeked']) element.addEventListener(name, follow, listening)
  element.addEventListener('pause', rest, listening)

  async function begin(): Promise<void> {
    const own = (ending = new AbortController())
    const opened = await openLoop(own.signal, fallBack)
    if (own === ending) loop = opened
  }

  function end(): void {
    const ended = loop
    if (ended) fallBack()
    ending?.abort()
    ending = loop = undefined
    void ended?.dispose().then(() => ended.output.disconnect())
  }

  return {
    set(on: boolean): void {
      element.loop = on
      if (on === (ending !== undefined)) return
      if (on) begin().catch(() => undefined)
      else end()
    },
    /** Seconds of the file at which it is heard. */
    position,
    moveTo(seconds: number): void {
      hasJumped = true
      element.currentTime = seconds
    },
    dispose(): void {
      listening.abort()
      end()
    },
  }
}

export type SeamlessRepeat = ReturnType<typeof createSeamlessRepeat>
