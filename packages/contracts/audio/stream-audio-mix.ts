import { isNumberFrom, isOneOf, isRecord } from '../core/shape.ts'

/** How loud recording and stream carry the studio's program, the stream's own program, and both together: 0 to 1. */
export interface StreamAudioMix {
  readonly air: number
  readonly custom: number
  readonly master: number
}

export const isStreamMixKey = isOneOf(['air', 'custom', 'master'] as const)
export const isStreamMixLevel = isNumberFrom(0, 1)

export function defaultStreamAudioMix(): StreamAudioMix {
  return { air: 1, custom: 1, master: 1 }
}

/** The base with the given levels over it. */
export function normalizeStreamAudioMix(mix: unknown = {}, base: StreamAudioMix = defaultStreamAudioMix()): StreamAudioMix {
  if (!isRecord(mix) || !Object.keys(mix).every(isStreamMixKey)) throw new Error('STREAM_AUDIO_MIX_INVALID')
  if (!Object.values(mix).every(isStreamMixLevel)) throw new Error('STREAM_AUDIO_LEVEL_INVALID')
  return { ...base, ...mix }
}
