import { reportRuntimeError } from '../../toolkit/runtime-error.ts'
import type { AudioGraphRuntime } from '../graph/audio-graph-runtime.ts'
import { brokenOff } from '../sound-element.ts'
import type { FileRange, FileSound } from './file-sound.ts'
import type { IndependentSource } from './independent-source.ts'
import { elapsedOf, isMuted, rangeOf, type Sounding } from './sounding.ts'

export interface IndependentFileOptions {
  readonly document: Document
  readonly runtime: Pick<AudioGraphRuntime, 'bindMediaElement' | 'unbindMediaElement' | 'activateProcessing'>
  readonly source: IndependentSource
  readonly report: (error: unknown) => void
}

interface LoadedFile {
  readonly sound: FileSound
  /** Of the overlay or the material. */
  id: string
  /** When what is heard began, as it was told; nothing while it rests. */
  startedAt?: number | undefined
  range?: FileRange
}

/** Seconds. No operator jumps as little. */
export const NEAR = 0.25

/** Plays files under a source of the mixer, one at a time. */
export function createIndependentFile({ document, runtime, source, report }: IndependentFileOptions) {
  let loaded: LoadedFile | undefined

  /** By itself, a player whose file can't be read any more is only silent. */
  function tellBreaks({ element, isSafe }: FileSound, name: string): void {
    element.addEventListener('error', () => {
      if (element.paused || isSafe()) return
      const { code, message } = brokenOff(name)
      reportRuntimeError(document, { source: 'audio', code, message })
    })
  }

  async function remove(): Promise<void> {
    if (!loaded) return
    const { sound } = loaded
    loaded = undefined
    await sound.pause()
    runtime.unbindMediaElement(source.key, { element: sound.element })
    await source.detach()
    sound.dispose()
  }

  const setRange = (sound: FileSound, range: FileRange, onEnd = () => {}) =>
    sound.setRange(range, () => {
      source.mute(true).catch(report)
      onEnd()
    })

  return {
    loaded: (): Readonly<LoadedFile> | undefined => loaded,
    async load(record: Sounding, path: string, open: () => FileSound): Promise<void> {
      if (!path) throw new Error('Файл звука не назначен.')
      // Where its file broke off, a player would say that it plays, and be silent.
      if (loaded?.sound.path === path && !loaded.sound.element.error) {
        loaded.id = record.id
        return
      }
      await remove()
      const sound = open()
      loaded = { sound, id: record.id }
      try {
        await sound.ready
        tellBreaks(sound, record.name)
        await source.attach(record)
        runtime.bindMediaElement(source.key, sound.element)
      } catch (error) {
        await remove()
        throw error
      }
    },
    /** From where it would be by now. `isCurrent`: whether somebody still wants that. */
    async play(record: Sounding, isCurrent: () => boolean, onEnd?: () => void): Promise<void> {
      if (!loaded) return
      const own = loaded
      const { sound } = own
      const { startedAt } = record
      const range = rangeOf(record)
      const isSameRange = range.start === own.range?.start && range.end === own.range.end
      if (!startedAt || startedAt !== own.startedAt || !isSameRange)
        await sound.align(range, record.position ?? range.start, elapsedOf(record))
      own.range = range
      setRange(sound, range, onEnd)
      await runtime.activateProcessing()
      if (!isCurrent()) return
      try {
        await sound.play()
        own.startedAt = startedAt
        await source.mute(isMuted(record))
      } catch (error) {
        await source.mute(true)
        throw error
      }
    },
    /** What is heard already goes on where it is, unless the operator has moved it, and does at once what he wants. */
    async goOn(record: Sounding): Promise<void> {
      if (!loaded) return
      const own = loaded
      const { sound } = own
      const range = rangeOf(record)
      const { position = range.start, startedAt } = record
      const elapsed = elapsedOf(record)
      const isMoved = own.startedAt !== startedAt && Math.abs(sound.element.currentTime - position - elapsed) > NEAR
      if (isMoved) await sound.align(range, position, elapsed)
      setRange(sound, range)
      const isHeard = () => !sound.element.paused || sound.isReturning()
      if (isHeard()) own.startedAt = startedAt
      await source.route(record)
      // By itself it only falls silent at its end.
      if (isHeard()) await source.mute(isMuted(record))
    },
    async rest(): Promise<void> {
      if (!loaded) return
      await loaded.sound.pause()
      loaded.startedAt = undefined
      await source.mute(true)
    },
    remove,
  }
}
