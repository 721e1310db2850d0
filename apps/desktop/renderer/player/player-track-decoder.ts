import { codedError } from '#contracts/core/coded-error.ts'
import { fileNameOf } from '#contracts/material/file-names.ts'
import type { DecodedSound, PlayerDecoderPort } from '#ports/audio/audio-decoder.ts'
import type { AudioGraphRuntime } from '../audio/graph/audio-graph-runtime.ts'
import type { FileLoop } from '../audio/loops/open-file-loop.ts'
import {
  createSeamlessRepeat,
  type RepeatedPart,
  type SeamlessRepeat,
  type SeamlessRepeatOptions,
} from '../audio/loops/seamless-repeat.ts'
import {
  closeSoundElement,
  createSoundElement,
  elementEvent,
  knownDuration,
  loadSoundFile,
  reviveSoundFile,
} from '../audio/sound-element.ts'

export interface PlayerTrackDecoderOptions {
  readonly document: Document
  readonly audioRuntime: Pick<
    AudioGraphRuntime,
    | 'bindMediaElement'
    | 'unbindMediaElement'
    | 'activatePlayback'
    | 'pauseMediaElement'
    | 'seekMediaElement'
    | 'replaceMediaSound'
  >
  /** A file as samples, for when it repeats. */
  readonly openLoop: (location: string, ...options: Parameters<SeamlessRepeatOptions['openLoop']>) => Promise<FileLoop>
  /** Keeps a file that plays open, whatever becomes of it on its disk. */
  readonly files: { hold(location: string): void; letGo(location: string): void }
  /** Where a track is, in seconds: once for each picture that the page shows. */
  readonly onClock: (trackId: string, position: number, duration: number) => void
  readonly onEnded: (trackId: string) => void
  readonly metadataTimeoutMs?: number
  readonly seekTimeoutMs?: number
}

/** One open file. */
export interface PlayerSound extends DecodedSound {
  readonly trackId: string
  readonly location: string
  readonly element: HTMLAudioElement
  readonly repeat: SeamlessRepeat
  readonly released: AbortController
  duration: number
  isHeld: boolean
  /** Playing was asked for last. */
  isWanted: boolean
  isSeeking: boolean
  hasEnded: boolean
  tick: number | undefined
}

const UNNAMED = 'Композиция'
/** Seconds; nearer than that nobody hears a difference. */
const NEAR = 0.001
/** Seconds; so long before its end a file makes room for the next one, which takes as long until it is heard. */
const BEFORE_END = 0.06

const cancelled = (message: string) => codedError('PLAYER_DECODER_CANCELLED', message)
const failed = () => codedError('PLAYER_DECODER_FAILURE', 'Не удалось открыть или перемотать аудиофайл.')

/** Plays the files of the music player, each as a source of the mixer. */
export function createPlayerTrackDecoder(options: PlayerTrackDecoderOptions) {
  const { document, audioRuntime, files, openLoop, onClock, onEnded } = options
  const { metadataTimeoutMs = 30_000, seekTimeoutMs = 5_000 } = options
  const { requestAnimationFrame, cancelAnimationFrame } = document.defaultView ?? globalThis
  const live = new Set<PlayerSound>()
  /** A file that is read before anybody has asked to play it. */
  let waiting: { readonly sound: PlayerSound; readonly ready: Promise<void> } | undefined
  /** The one whose file is read to its end ahead of time. */
  let warmed: PlayerSound | undefined
  let disposed = false

  const sourceOf = ({ trackId }: PlayerSound) => `player:${trackId}`
  const isReleased = ({ released }: PlayerSound) => released.signal.aborted
  const readingOf = ({ released }: PlayerSound) => ({ signal: released.signal, timeoutMs: metadataTimeoutMs, refusal: failed })

  function reportClock(sound: PlayerSound): void {
    if (isReleased(sound) || sound.isSeeking) return
    onClock(sound.trackId, sound.repeat.position(), knownDuration(sound.element) || sound.duration)
  }

  function stopClock(sound: PlayerSound): void {
    if (sound.tick !== undefined) cancelAnimationFrame(sound.tick)
    sound.tick = undefined
  }

  function startClock(sound: PlayerSound): void {
    stopClock(sound)
    sound.tick = requestAnimationFrame(() => {
      sound.tick = undefined
      if (isReleased(sound) || sound.element.paused || sound.element.ended) return
      reportClock(sound)
      startClock(sound)
      const left = knownDuration(sound.element) - sound.element.currentTime
      if (left > 0 && left <= BEFORE_END && !sound.repeat.isOn()) reportEnd(sound)
    })
  }

  function reportEnd(sound: PlayerSound): void {
    if (isReleased(sound) || sound.isSeeking || sound.hasEnded) return
    sound.hasEnded = true
    onEnded(sound.trackId)
  }

  function open(location: string, trackId: string, preload: 'auto' | 'metadata'): PlayerSound {
    if (disposed) throw cancelled('Плеер закрыт.')
    const element = createSoundElement(document, preload)
    const released = new AbortController()
    const sound: PlayerSound = {
      trackId,
      location,
      name: fileNameOf(location) || UNNAMED,
      duration: 0,
      element,
      repeat: createSeamlessRepeat({
        element,
        runtime: audioRuntime,
        openLoop: (signal, fail) => openLoop(location, signal, fail),
      }),
      released,
      isHeld: false,
      isWanted: false,
      isSeeking: false,
      // Nothing comes to its end before it has begun: a damaged file is only not opened.
      hasEnded: true,
      tick: undefined,
    }
    const on = (name: string, follow: () => void) => element.addEventListener(name, follow, { signal: released.signal })
    on('timeupdate', () => reportClock(sound))
    on('play', () => {
      sound.hasEnded = false
      startClock(sound)
    })
    on('pause', () => {
      stopClock(sound)
      reportClock(sound)
    })
    // A file that breaks off has nothing more to say either.
    for (const name of ['ended', 'error'])
      on(name, () => {
        stopClock(sound)
        reportEnd(sound)
      })
    live.add(sound)
    return sound
  }

  async function load(sound: PlayerSound): Promise<void> {
    const { element, location } = sound
    try {
      await loadSoundFile(element, location, readingOf(sound))
      if (disposed || isReleased(sound)) throw cancelled('Плеер закрыт.')
      sound.duration = knownDuration(element)
    } catch (error) {
      release(sound)
      throw error
    }
  }

  function release(sound: PlayerSound): void {
    if (isReleased(sound)) return
    sound.released.abort(cancelled('Открытие аудиофайла отменено.'))
    stopClock(sound)
    letGo(sound)
    if (warmed === sound) warmed = undefined
    sound.element.pause()
    sound.repeat.dispose()
    closeSoundElement(sound.element)
    audioRuntime.unbindMediaElement(sourceOf(sound), { element: sound.element })
    live.delete(sound)
  }

  function letGo(sound: PlayerSound): void {
    if (sound.isHeld) files.letGo(sound.location)
    sound.isHeld = false
  }

  function clearPreload(trackId?: string): void {
    if (warmed && (trackId === undefined || warmed.trackId === trackId)) {
      warmed.element.preload = 'metadata'
      warmed = undefined
    }
    if (!waiting || (trackId !== undefined && waiting.sound.trackId !== trackId)) return
    const { sound } = waiting
    waiting = undefined
    release(sound)
  }

  async function seek(sound: PlayerSound, seconds: number): Promise<void> {
    const { element, repeat, location, released } = sound
    await reviveSoundFile(element, location, readingOf(sound))
    const duration = knownDuration(element) || sound.duration
    const wanted = Math.max(0, Number(seconds) || 0)
    const target = duration > 0 ? Math.min(wanted, duration) : wanted
    const wasPlaying = !element.paused && !element.ended

    async function move(): Promise<void> {
      if (isReleased(sound)) throw cancelled('Аудиофайл закрыт.')
      const seeked = elementEvent(element, 'seeked', { signal: released.signal, timeoutMs: seekTimeoutMs, refusal: failed })
      repeat.moveTo(target)
      await seeked
      if (wasPlaying && element.paused && !element.ended) await element.play()
    }

    try {
      if (Math.abs(repeat.position() - target) <= NEAR) return
      sound.isSeeking = true
      try {
        await audioRuntime.seekMediaElement(element, move)
      } finally {
        sound.isSeeking = false
      }
      if (!element.ended) sound.hasEnded = false
      else if (wasPlaying) reportEnd(sound)
    } finally {
      reportClock(sound)
    }
  }

  async function pause(sound: PlayerSound, isHeardOut = false): Promise<void> {
    sound.isWanted = false
    await audioRuntime.pauseMediaElement(sound.element, { isHeardOut, stillWanted: () => !sound.isWanted })
    if (!sound.isWanted) stopClock(sound)
  }

  /** Files that are being looked at before their turn. */
  let expected = new Map<string, Promise<DecodedSound>>()

  async function look(location: string): Promise<DecodedSound> {
    const sound = open(location, '', 'metadata')
    await load(sound)
    release(sound)
    return { name: sound.name, duration: sound.duration }
  }

  return Object.freeze({
    inspect: (location: string): Promise<DecodedSound> => expected.get(location) ?? look(location),
    /** Says which files will be asked about next: thousands of songs are added one by one. Resolves once the first has been read. */
    async expect(locations: readonly string[]): Promise<void> {
      expected = new Map(locations.map((location) => [location, expected.get(location) ?? look(location)]))
      const [first] = [...expected.values()].map((answer) => answer.catch(() => undefined))
      await first
    },
    async prepare(location: string, { trackId }: { readonly trackId: string }): Promise<PlayerSound> {
      const early = waiting?.sound.trackId === trackId && waiting.sound.location === location ? waiting : undefined
      if (early) waiting = undefined
      const sound = early?.sound ?? open(location, trackId, 'metadata')
      await (early?.ready ?? load(sound))
      try {
        audioRuntime.bindMediaElement(sourceOf(sound), sound.element)
      } catch (error) {
        release(sound)
        throw error
      }
      return sound
    },
    async preload(
      location: string,
      { trackId, resource }: { readonly trackId: string; readonly resource: PlayerSound | null },
    ): Promise<void> {
      if (disposed) return
      if (waiting?.sound.trackId === trackId && waiting.sound.location === location) {
        await waiting.ready.catch(() => undefined)
        return
      }
      if (resource && resource === warmed) return
      clearPreload()
      if (resource && !isReleased(resource)) {
        warmed = resource
        resource.element.preload = 'auto'
        return
      }
      const sound = open(location, trackId, 'auto')
      const own = { sound, ready: load(sound) }
      waiting = own
      warmed = sound
      try {
        await own.ready
      } catch {
        if (waiting === own) waiting = undefined
      }
    },
    clearPreload,
    async play(sound: PlayerSound): Promise<void> {
      if (isReleased(sound)) throw new Error('Аудиофайл закрыт.')
      sound.isWanted = true
      await reviveSoundFile(sound.element, sound.location, readingOf(sound))
      if (!sound.isHeld) files.hold(sound.location)
      sound.isHeld = true
      await audioRuntime.activatePlayback()
      await sound.element.play()
      startClock(sound)
    },
    pause,
    async stop(sound: PlayerSound, isHeardOut?: boolean): Promise<void> {
      await pause(sound, isHeardOut)
      letGo(sound)
      sound.repeat.moveTo(0)
      reportClock(sound)
    },
    seek,
    setLoop: ({ repeat }: PlayerSound, on: boolean, part?: RepeatedPart): void => repeat.set(on, part),
    release,
    dispose(): void {
      disposed = true
      clearPreload()
      for (const sound of live) release(sound)
    },
  }) satisfies PlayerDecoderPort<PlayerSound>
}

export type PlayerTrackDecoder = ReturnType<typeof createPlayerTrackDecoder>
