/*
 * Plays stretches of sound files through HTML audio elements, one for each prepared sound, which
 * reach the mixer through `audioRuntime`. `prepare` loads a file and hands back the `PadSound`
 * that the other methods take; it is bound to its mixer source there or, when deferred, by a later
 * `bind`. `isActive`, `range` and `rangeTimer` describe the current run, and `forgetRange` clears
 * them before a new run, a pause or a release. A run that plays out ends in `finish`, which media
 * events and the range timer can both reach. Aborting `released` ends the listeners, loads and
 * seeks of a sound together.
 */
import { codedError } from '#contracts/core/coded-error.ts'
import { fileNameOf, withoutExtension } from '#contracts/material/file-names.ts'
import type { DecodedSound, PadDecoderPort } from '#ports/audio/audio-decoder.ts'
import type { AudioGraphRuntime } from '../audio/graph/audio-graph-runtime.ts'
import {
  closeSoundElement,
  createSoundElement,
  elementEvent,
  knownDuration,
  loadSoundFile,
  reviveSoundFile,
} from '../audio/sound-element.ts'

export interface SamplerPadDecoderOptions {
  readonly document: Document
  readonly audioRuntime: Pick<
    AudioGraphRuntime,
    'bindMediaElement' | 'unbindMediaElement' | 'activatePlayback' | 'pauseMediaElement' | 'setMediaPlaybackEnd'
  >
  /** A pad has come to the end of its range, or of its file. */
  readonly onEnded?: (trackId: string) => void
}

interface Range {
  readonly start: number
  readonly end: number
}

/** The open file of one pad. */
export interface PadSound extends DecodedSound {
  readonly trackId: string
  readonly location: string
  readonly element: HTMLAudioElement
  /**
   * Aborted once, by `release`; its signal is also the mark by which the other functions know that
   * the sound is closed.
   */
  readonly released: AbortController
  duration: number
  /** Where it waits for its next press: a jump would hold that up. */
  home: number
  /**
   * Stays undefined while `play` runs the whole file, so there is neither an early end nor a
   * progress value then.
   */
  range: Range | undefined
  rangeTimer: ReturnType<typeof setTimeout> | undefined
  isActive: boolean
  seeking: AbortController | undefined
}

const METADATA_MS = 30_000
const SEEK_MS = 5_000
/** Seconds. */
const NEAR = 0.001
/**
 * Also seconds: a range counts as played out with 2 ms or less left, because a timer can't meet
 * the end exactly.
 */
const BEFORE_END = 0.002
/** The end is looked for at half of what is left, but within these limits, in milliseconds. */
const [SHORTEST_LOOK, LONGEST_LOOK] = [4, 25]

const closed = () => codedError('SAMPLER_DECODER_DISPOSED', 'Сэмплер закрыт.')
const cancelled = () => codedError('SAMPLER_PREPARATION_CANCELLED', 'Подготовка сэмпла отменена.')
const unreadable = () => codedError('SAMPLER_DECODER_FAILURE', 'Не удалось открыть сэмпл.')
/**
 * What isn't a number becomes 0 before the limits apply: `NaN` between 2 and 5 gives 2.
 */
const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, Number(value) || 0))

/** Plays parts of sound files exactly, each pad as a source of the mixer. */
export function createSamplerPadDecoder({ document, audioRuntime, onEnded = () => {} }: SamplerPadDecoderOptions) {
  const live = new Set<PadSound>()
  let disposed = false

  const sourceOf = ({ trackId }: PadSound) => `sampler:${trackId}`
  const isReleased = ({ released }: PadSound) => released.signal.aborted
  const readingOf = ({ released }: PadSound) => ({ signal: released.signal, timeoutMs: METADATA_MS, refusal: unreadable })

  function forgetRange(sound: PadSound): void {
    clearTimeout(sound.rangeTimer)
    sound.range = undefined
    sound.isActive = false
  }

  // The timer, `timeupdate` and `ended` may all notice the same end. `isActive` falls before
  // `onEnded` is called, so one run reports its end once.
  function finish(sound: PadSound): void {
    if (!sound.isActive || isReleased(sound)) return
    forgetRange(sound)
    sound.element.pause()
    onEnded(sound.trackId)
  }

  function checkRange(sound: PadSound): void {
    clearTimeout(sound.rangeTimer)
    // What is played to the end of its file ends with it: some files are longer than they say.
    if (!sound.isActive || !sound.range || sound.range.end >= sound.duration || isReleased(sound)) return
    // Half of the seconds left, in milliseconds, is `left * 500`. With 0.03 s left the next look
    // comes after 15 ms; 1 s would give 500 and is cut to 25; 0.004 s would give 2 and is raised
    // to 4.
    const left = sound.range.end - sound.element.currentTime
    if (left <= BEFORE_END) finish(sound)
    else sound.rangeTimer = setTimeout(checkRange, Math.min(LONGEST_LOOK, Math.max(SHORTEST_LOOK, left * 500)), sound)
  }

  function release(sound: PadSound): void {
    if (isReleased(sound)) return
    // Aborting comes first: it takes the element's listeners off before the element is closed, and
    // breaks off a load or seek that still waits.
    sound.released.abort(cancelled())
    forgetRange(sound)
    audioRuntime.unbindMediaElement(sourceOf(sound), { element: sound.element })
    closeSoundElement(sound.element)
    live.delete(sound)
  }

  async function seek(sound: PadSound, seconds: number): Promise<void> {
    const { element, released } = sound
    if (isReleased(sound)) throw codedError('SAMPLER_DECODER_DISPOSED', 'Сэмпл закрыт.')
    // One search at a time: the older one rejects, and so does a `playRange` that was waiting for
    // it.
    sound.seeking?.abort(codedError('SAMPLER_SEEK_SUPERSEDED', 'Поиск позиции сэмпла отменён.'))
    const target = clamp(seconds, 0, sound.duration)
    // Set before the jump, so `stop` returns here even if this search fails or proves needless.
    sound.home = target
    if (Math.abs(element.currentTime - target) <= NEAR) return
    const own = (sound.seeking = new AbortController())
    const follow = () => own.abort(codedError('SAMPLER_SEEK_SUPERSEDED', 'Поиск позиции сэмпла отменён.'))
    released.signal.addEventListener('abort', follow, { once: true })
    const refusal = () => codedError('SAMPLER_SEEK_FAILED', 'Не удалось перейти к выбранному месту сэмпла.')
    try {
      // The wait for `seeked` begins before the position changes, so the event can't slip by
      // unheard.
      const seeked = elementEvent(element, 'seeked', { signal: own.signal, timeoutMs: SEEK_MS, refusal })
      element.currentTime = target
      await seeked
    } finally {
      released.signal.removeEventListener('abort', follow)
      // A newer search may have put its own controller here already, and that one must stay.
      if (sound.seeking === own) sound.seeking = undefined
    }
  }

  async function start(sound: PadSound): Promise<void> {
    // Raised before `play()` settles, so an end or error that comes meanwhile still counts for
    // this run.
    sound.isActive = true
    try {
      await sound.element.play()
    } catch (error) {
      forgetRange(sound)
      throw error
    }
  }

  async function pause(sound: PadSound): Promise<void> {
    // Ends the run before the element stops, so a pause is not reported through `onEnded`.
    forgetRange(sound)
    await audioRuntime.pauseMediaElement(sound.element)
  }

  function bind(sound: PadSound): void {
    if (isReleased(sound)) throw new Error('SAMPLER_DECODER_DISPOSED')
    audioRuntime.bindMediaElement(sourceOf(sound), sound.element)
  }

  return Object.freeze({
    async prepare(
      location: string,
      { trackId, deferBinding = false, signal }: Parameters<PadDecoderPort<PadSound>['prepare']>[1],
    ): Promise<PadSound> {
      if (disposed) throw closed()
      const released = new AbortController()
      const element = createSoundElement(document)
      const name = withoutExtension(fileNameOf(location)) || 'Сэмпл'
      const sound: PadSound = {
        trackId,
        location,
        element,
        released,
        name,
        duration: 0,
        home: 0,
        isActive: false,
        range: undefined,
        rangeTimer: undefined,
        seeking: undefined,
      }
      const options = { signal: released.signal }
      // A file that breaks off has nothing more to say either.
      for (const ending of ['ended', 'error']) element.addEventListener(ending, () => finish(sound), options)
      element.addEventListener('timeupdate', () => checkRange(sound), options)
      // Listed before the load begins, so that `dispose` can also release a sound that is still
      // opening.
      live.add(sound)
      const follow = () => release(sound)
      signal?.addEventListener('abort', follow, options)
      try {
        if (signal?.aborted) throw cancelled()
        await loadSoundFile(element, location, readingOf(sound))
        // The decoder may have been disposed, or the sound released, during the load; such a sound
        // must not reach the mixer.
        if (disposed || isReleased(sound)) throw closed()
        sound.duration = knownDuration(element)
        if (!deferBinding) bind(sound)
        return sound
      } catch (error) {
        release(sound)
        throw error
      } finally {
        signal?.removeEventListener('abort', follow)
      }
    },
    bind,
    async playRange(sound: PadSound, from: number, to: number): Promise<void> {
      const { element, location, duration } = sound
      forgetRange(sound)
      element.pause()
      await reviveSoundFile(element, location, readingOf(sound))
      const first = clamp(from, 0, duration)
      // A zero or unreadable `to` means the end of the file, and an end before the start is raised
      // to the start. In a file of 10 s, 4 to 0 plays from 4 to 10, while 4 to 2 leaves an empty
      // range.
      const end = Math.max(first, Math.min(duration, Number(to) || duration))
      await seek(sound, first)
      await audioRuntime.activatePlayback()
      sound.range = { start: first, end }
      audioRuntime.setMediaPlaybackEnd(element, end < duration ? end : null)
      // `finish` ignores a sound that isn't active, so an empty range needs this too if its end is
      // to be reported.
      sound.isActive = true
      if (end <= first) finish(sound)
      else {
        await start(sound)
        checkRange(sound)
      }
    },
    async play(sound: PadSound): Promise<void> {
      forgetRange(sound)
      await reviveSoundFile(sound.element, sound.location, readingOf(sound))
      audioRuntime.setMediaPlaybackEnd(sound.element, null)
      await audioRuntime.activatePlayback()
      await start(sound)
    },
    pause,
    async stop(sound: PadSound): Promise<void> {
      await pause(sound)
      // Only sets the position and doesn't wait for `seeked`, unlike `seek`.
      if (sound.element.currentTime !== sound.home) sound.element.currentTime = sound.home
    },
    seek,
    setLoop(sound: PadSound, on: boolean): void {
      sound.element.loop = on
    },
    getProgress({ isActive, range, element }: PadSound): number | null {
      // With a range from 2 to 6 and the element at 3, the result is 0.25. An empty range would
      // divide by zero and gives null.
      if (!isActive || !range || range.end <= range.start) return null
      return clamp((element.currentTime - range.start) / (range.end - range.start), 0, 1)
    },
    getState: ({ element, duration, isActive }: PadSound) => ({
      position: element.currentTime || 0,
      duration,
      playing: isActive && !element.paused,
    }),
    release,
    dispose(): void {
      disposed = true
      // `release` takes each sound out of the set during this loop; a `Set` allows that without
      // skipping the rest.
      for (const sound of live) release(sound)
    },
  }) satisfies PadDecoderPort<PadSound>
}

export type SamplerPadDecoder = ReturnType<typeof createSamplerPadDecoder>
