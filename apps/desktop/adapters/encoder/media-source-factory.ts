import { codedError } from '#contracts/core/coded-error.ts'
import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { EncoderProfile } from '#contracts/media/encoded-packets.ts'
import { macVideoEncoderProfile } from '#domain/media/mac-video-encoder-profile.ts'
import type { MediaSourceRequest } from '#ports/media/media-source.ts'
import { createEncodedMediaSource, type EncodedMediaSource, type EncodedMediaSourceOptions } from './encoded-media-source.ts'
import type { EncodedComposition } from './video-encoder-host.ts'

/** The composition whose frames leave the studio. */
export interface StreamProgramComposition extends EncodedComposition {
  /** Resolves when it has a picture. */
  ready(): Promise<unknown>
}

export interface MediaSourceFactoryOptions extends Omit<EncodedMediaSourceOptions, keyof MediaSourceRequest | 'compositor'> {
  readonly getComposition: () => StreamProgramComposition | undefined
  readonly peerVideoProfile: (destination: EncodedDestination) => Promise<EncoderProfile | undefined>
}

export type MediaSourceFactory = (request: MediaSourceRequest) => EncodedMediaSource

/** Makes the picture and sound of streams and recordings, a new source for each start. */
export function createMediaSourceFactory({
  getComposition,
  peerVideoProfile,
  ...shell
}: MediaSourceFactoryOptions): MediaSourceFactory {
  async function sharedProfile({ destination, profile }: MediaSourceRequest): Promise<EncoderProfile> {
    return macVideoEncoderProfile(profile, await peerVideoProfile(destination))
  }

  return function mediaSourceFactory(request) {
    const compositor = getComposition()
    if (!compositor) throw codedError('FINAL_COMPOSITION_UNAVAILABLE', 'Модуль итогового кадра на этой системе пока недоступен.')
    const source = createEncodedMediaSource({ ...shell, ...request, profile: sharedProfile(request), compositor })
    let cancelled = false
    return Object.freeze({
      ...source,
      async start() {
        await compositor.ready()
        if (cancelled) throw new Error('MEDIA_SOURCE_CANCELLED')
        return source.start()
      },
      abort(reason?: unknown) {
        cancelled = true
        return source.abort(reason)
      },
    })
  }
}
