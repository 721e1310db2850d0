import { codedError } from '#contracts/core/coded-error.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import type { AudioGraphRuntime } from './graph/audio-graph-runtime.ts'
import { STORE } from './graph/song-way.ts'
import type { SoundSettings } from './graph-sources.ts'
import { createSeamlessRepeat, type SeamlessRepeatOptions } from './loops/seamless-repeat.ts'
import { playableAddress } from './playable-address.ts'
import { closeSoundElement, createRevival, createSoundElement } from './sound-element.ts'

const METADATA_LIMIT = { timeoutMs: 30_000, code: 'AUDIO_MATERIAL_TIMEOUT', message: 'Аудиофайл не подготовлен за 30 секунд.' }
const PICTURE_LIMIT = { timeoutMs: 10_000, code: 'AUDIO_MATERIAL_TIMEOUT', message: 'Звуковой кадр не подготовлен.' }
const unreadable = () => codedError('AUDIO_MATERIAL_UNREADABLE', 'Аудиофайл не загрузился.')
/** In seconds; closer than that nobody hears a difference. */
const NEAR = 0.01

export interface GraphBindingOptions {
  readonly sourceId?: string
  readonly staged?: boolean
}

export interface AudioPlayerOptions {
  readonly document: Document
  readonly surface: MaterialSurface
  readonly materialId: string
  /** What the operator calls it. */
  readonly name?: string | undefined
  readonly location: string
  readonly runtime: SeamlessRepeatOptions['runtime'] & Pick<AudioGraphRuntime, 'pauseMediaElement'>
  /** The file as samples, for when it repeats. */
  readonly openLoop: SeamlessRepeatOptions['openLoop']
}

/** A player for one sound file. It is heard through the mixer alone. */
export function createAudioPlayer(options: AudioPlayerOptions) {
  const { document, surface, materialId, name, location, runtime, openLoop } = options
  const element = createSoundElement(document)
  element.dataset['materialId'] = materialId
  const repeat = createSeamlessRepeat({ element, runtime, openLoop })
  const released = new AbortController()
  let isHeard = false
  const { signal } = released

  const event = (name: string, failure: string, limit: typeof METADATA_LIMIT) =>
    createOperationBoundary(limit).run(
      () =>
        new Promise<void>((resolve, reject) => {
          element.addEventListener(name, () => resolve(), { once: true, signal })
          element.addEventListener('error', () => reject(new Error(element.error?.message || failure)), { once: true, signal })
        }),
      { ...limit, signal },
    )

  const metadata = event('loadedmetadata', 'Аудиофайл не загрузился.', METADATA_LIMIT)
  metadata.catch(() => undefined)
  element.src = playableAddress(location)

  return {
    surface,
    materialId,
    element,
    metadata,
    isReleased: () => signal.aborted,
    /** Not while it waits for its take, nor after it made room for another. */
    isHeard: () => isHeard && !signal.aborted,
    async playable(): Promise<void> {
      const isReady = () => element.readyState >= element.HAVE_CURRENT_DATA
      await metadata
      if (!isReady()) await this.revive()
      if (!isReady()) await event('loadeddata', 'Звуковой кадр не загрузился.', PICTURE_LIMIT)
    },
    duration: (): number => (Number.isFinite(element.duration) ? element.duration : 0),
    moveTo(position: number): void {
      const end = Number.isFinite(element.duration) ? element.duration : position
      const wanted = Math.min(Math.max(0, position), end)
      if (Math.abs(repeat.position() - wanted) > NEAR) repeat.moveTo(wanted)
    },
    position: repeat.position,
    setLoop: repeat.set,
    /** Heard as samples, which need no file any more. */
    isSafe: repeat.isReplaced,
    /** Reads the file anew if it had broken off. */
    revive: createRevival(element, location, { signal, timeoutMs: METADATA_LIMIT.timeoutMs, refusal: unreadable }),
    /** Makes it a source of the mixer, or gives the source it is new settings. What sounded there before is kept. */
    async bind(settings: SoundSettings, { sourceId, staged = false }: GraphBindingOptions = {}): Promise<void> {
      isHeard = !staged
      const detail: { ready?: Promise<unknown>; [field: string]: unknown } = {
        surface,
        materialId,
        name,
        element,
        settings,
        sourceId: sourceId ?? element.dataset['audioSourceId'],
        staged,
      }
      document.dispatchEvent(new CustomEvent('lyr-audio-material-bind', { detail }))
      if (!detail.ready) throw codedError('AUDIO_GRAPH_NOT_READY', 'Звуковая шина не подтвердила подключение материала.')
      await detail.ready
    },
    /** Still there, but not heard any more. With `isHeardOut` devices play what they have in store: so long the next sound takes to them. */
    async silence(settings: SoundSettings, { isHeardOut = false } = {}): Promise<void> {
      const mute = () => this.bind({ ...settings, muted: true }, { staged: true })
      isHeard = false
      await Promise.all([runtime.pauseMediaElement(element, { isHeardOut }), isHeardOut || mute()])
      if (!isHeardOut) return
      setTimeout(() => {
        if (!isHeard && !signal.aborted) mute().catch(() => undefined)
      }, STORE)
    },
    release(): void {
      if (signal.aborted) return
      released.abort(codedError('AUDIO_MATERIAL_CANCELLED', 'Аудиоматериал заменён.'))
      element.pause()
      element.muted = true
      const detail = { surface, materialId, element, sourceId: element.dataset['audioSourceId'] }
      document.dispatchEvent(new CustomEvent('lyr-audio-material-release', { detail }))
      repeat.dispose()
      closeSoundElement(element)
    },
  }
}

export type AudioPlayer = ReturnType<typeof createAudioPlayer>
