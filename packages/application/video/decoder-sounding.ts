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
  async function openPort(decoder: Decoder, { surface, settings, hasAudio }: VideoSourceRequest): Promise<void> {
    if (decoder.hasSound || !hasAudio || !audio) return
    await audio.prepare(soundOf(decoder, { surface, settings }))
    try {
      await setProperties(decoder, { mute: false })
      decoder.hasSound = true
    } catch (error) {
      await audio.release(decoder.id).catch((problem: unknown) => {
        throw new AggregateError([error, problem], 'Не удалось подготовить звуковой порт видео.', { cause: error })
      })
      throw error
    }
  }

  async function setTap(decoder: Decoder, activation: Activation): Promise<void> {
    const enabled = activation.active && isLiveMaterialSurface(activation.surface)
    if (decoder.hasSound) await audio?.set({ ...soundOf(decoder, activation), enabled })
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
