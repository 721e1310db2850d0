import { deepEqual } from '#contracts/core/deep-equal.ts'
import { isLiveMaterialSurface, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { DecoderProperties } from '#contracts/video/decoder-protocol.ts'
import type { DecoderSound, DecoderSounds, VideoSourceRequest } from '#ports/video/decoder-process.ts'

/** Where a video stands and what it does there. */
export interface Activation {
  readonly surface: MaterialSurface
  readonly active: boolean
  readonly playing: boolean
  readonly settings: Readonly<Record<string, unknown>>
}

/** A decoder, as far as its sound is concerned. */
export interface SoundingDecoder {
  readonly id: string
  readonly worker: { readonly pid: number | undefined }
  request: VideoSourceRequest
  /** It can be let into the mix. */
  hasSound: boolean
}

export interface DecoderSoundingOptions<Decoder extends SoundingDecoder> {
  readonly audio: DecoderSounds | undefined
  readonly setProperties: (decoder: Decoder, values: DecoderProperties) => Promise<void>
}

export interface SoundChange {
  readonly updatePlayback?: boolean
  readonly updateTap?: boolean
}

const soundOf = (
  { id, worker, request }: SoundingDecoder,
  { surface, settings }: Pick<Activation, 'surface' | 'settings'>,
): DecoderSound => ({
  sourceId: id,
  materialId: request.materialId,
  pid: worker.pid,
  surface: surface.startsWith('stream-') ? 'stream-program' : 'program',
  settings,
})

/** Lets every film be heard as its decoder plays it, wherever the audience sees it. */
export function createDecoderSounding<Decoder extends SoundingDecoder>({
  audio,
  setProperties,
}: DecoderSoundingOptions<Decoder>) {
  /** What the mixer was last told of each film that nobody hears. */
  const silent = new WeakMap<Decoder, DecoderSound>()

  /** The way into the mix is made while the film is still being opened. */
  async function openPort(
    decoder: Decoder,
    { surface, settings, hasAudio }: VideoSourceRequest,
    opened: Promise<void> = Promise.resolve(),
  ): Promise<void> {
    if (decoder.hasSound || !hasAudio || !audio) return opened
    const sound = soundOf(decoder, { surface, settings })
    const [film, port] = await Promise.allSettled([opened, audio.prepare(sound)])
    if (port.status === 'rejected') throw film.status === 'rejected' ? film.reason : port.reason
    try {
      if (film.status === 'rejected') throw film.reason
      await setProperties(decoder, { mute: false })
      decoder.hasSound = true
      silent.set(decoder, sound)
    } catch (error) {
      await audio.release(decoder.id).catch((problem: unknown) => {
        throw new AggregateError([error, problem], 'Не удалось подготовить звуковой порт видео.', { cause: error })
      })
      throw error
    }
  }

  async function setTap(decoder: Decoder, activation: Activation): Promise<void> {
    const enabled = activation.active && isLiveMaterialSurface(activation.surface)
    const sound = soundOf(decoder, activation)
    if (!decoder.hasSound || (!enabled && deepEqual(silent.get(decoder), sound))) return
    silent.delete(decoder)
    await audio?.set({ ...sound, enabled })
    if (!enabled) silent.set(decoder, sound)
  }

  return Object.freeze({
    openPort,
    /** What begins is heard before it moves; what ends stands still first. */
    async apply(
      decoder: Decoder,
      activation: Activation,
      { updatePlayback = false, updateTap = true }: SoundChange,
    ): Promise<void> {
      const { playing } = activation
      if (updateTap && playing) await setTap(decoder, activation)
      if (updatePlayback) await setProperties(decoder, { pause: !playing })
      if (updateTap && !playing) await setTap(decoder, activation)
    },
    /** Its decoder has failed: nothing of it may be heard any more. */
    async silence(decoder: Decoder): Promise<void> {
      if (decoder.hasSound) await audio?.set({ ...soundOf(decoder, decoder.request), enabled: false })
    },
    async release(decoder: Decoder): Promise<void> {
      if (decoder.hasSound) await audio?.release(decoder.id)
    },
  })
}

export type DecoderSounding<Decoder extends SoundingDecoder> = ReturnType<typeof createDecoderSounding<Decoder>>
