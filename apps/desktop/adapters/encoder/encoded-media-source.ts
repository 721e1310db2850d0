import { settleOwners } from '#application/core/settle-owners.ts'
import type { AudioSourceEnd } from '#contracts/media/audio-source-protocol.ts'
import type { EncoderProfile } from '#contracts/media/encoded-packets.ts'
import type { MediaSource, MediaSourceRequest } from '#ports/media/media-source.ts'
import { createEncodedAudioSource, type EncodedAudioSourceOptions } from './encoded-audio-source.ts'
import { createFinalVideoEncoderHost, type FinalVideoEncoderHostOptions } from './final-video-encoder-host.ts'
import type { VideoEncoderSummary } from './video-encoder-host.ts'

export interface EncodedMediaSource extends MediaSource {
  stop(): Promise<{ readonly video: VideoEncoderSummary; readonly audio: AudioSourceEnd | undefined }>
}

export type EncodedMediaSourceOptions = Omit<MediaSourceRequest, 'profile'> &
  Pick<EncodedAudioSourceOptions, 'getRenderer' | 'sampleClock'> &
  Pick<
    FinalVideoEncoderHostOptions,
    'compositor' | 'createVideoEncoder' | 'createWindow' | 'channels' | 'createMessageChannel' | 'clock' | 'trace'
  > & { readonly profile: EncoderProfile | Promise<EncoderProfile> }

/** Picture and sound of one output, encoded and stamped by one clock, from one start to one stop. */
export function createEncodedMediaSource({
  destination,
  profile,
  onVideo,
  onAudio,
  onError,
  getRenderer,
  sampleClock,
  ...shell
}: EncodedMediaSourceOptions): EncodedMediaSource {
  let starting: Promise<{ readonly ready: true }> | undefined
  let stopping: ReturnType<EncodedMediaSource['stop']> | undefined
  let aborted = false

  function report(error: Error): void {
    if (aborted) return
    try {
      onError(error)
    } catch {
      // The output has been told; what it makes of it is its own affair.
    }
  }

  const { channels, createMessageChannel } = shell
  const audio = createEncodedAudioSource({
    destination,
    onPacket: onAudio,
    onError: report,
    channels,
    createMessageChannel,
    getRenderer,
    ...(sampleClock && { sampleClock }),
  })
  const video = createFinalVideoEncoderHost({
    ...shell,
    destination,
    consumerId: `${destination}-encoder`,
    warmup: true,
    onPacket: onVideo,
    onError: report,
    // Sound flows before the first frame is encoded.
    beforeFrames: audio.start,
  })

  async function begin(): Promise<{ readonly ready: true }> {
    if (aborted) throw new Error('MEDIA_SOURCE_CANCELLED')
    const encode = async () => video.start(await profile)
    await Promise.all([audio.start(), encode()])
    return { ready: true }
  }

  async function end() {
    await starting?.catch(() => {})
    const ends = [video.stop(), audio.stop()] as const
    await settleOwners(
      ends.map((ended) => () => ended),
      'Не все источники закодированного выхода завершились.',
    )
    return { video: await ends[0], audio: await ends[1] }
  }

  return Object.freeze({
    start: () => (starting ??= begin()),
    stop: () => (stopping ??= end()),
    async abort(reason?: unknown) {
      aborted = true
      await Promise.allSettled([video.abort(reason), audio.abort(), starting])
    },
    requestKeyframe: video.requestKeyframe,
    setVideoBitrateKbps: (kbps: number) => !aborted && !stopping && video.setVideoBitrateKbps?.(kbps) === true,
    diagnostics: () => ({ destination, video: video.diagnostics(), audio: audio.diagnostics(), aborted }),
  })
}
