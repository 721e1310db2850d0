import { codedError } from '#contracts/core/coded-error.ts'
import type { EncoderProfile } from '#contracts/media/encoded-packets.ts'
import type { VideoEncoderComponent } from '#native/video-encoder/index.ts'
import { createNativeVideoEncoderHost } from './native-video-encoder-host.ts'
import { createPageVideoEncoderHost, type PageVideoEncoderHostOptions } from './page-video-encoder-host.ts'
import type { VideoEncoderHost } from './video-encoder-host.ts'

export interface FinalVideoEncoderHostOptions extends PageVideoEncoderHostOptions {
  /** Absent where pictures are not encoded natively. */
  readonly createVideoEncoder?: VideoEncoderComponent['createVideoEncoder']
}

/** Encodes natively where the composition hands out native pictures, otherwise in a hidden page. */
export function createFinalVideoEncoderHost(options: FinalVideoEncoderHostOptions): VideoEncoderHost {
  const { createVideoEncoder, compositor } = options
  const { attach, attachNative } = compositor
  if (createVideoEncoder && attachNative)
    return createNativeVideoEncoderHost({ ...options, createVideoEncoder, compositor: { attach, attachNative } })

  const host = createPageVideoEncoderHost(options)
  return Object.freeze({
    ...host,
    async start(profile: EncoderProfile) {
      if (profile.videoCodec !== 'hevc') return host.start(profile)
      throw codedError('VIDEO_ENCODER_PROFILE_UNAVAILABLE', 'Запись HEVC требует нативного кодировщика.')
    },
  })
}
