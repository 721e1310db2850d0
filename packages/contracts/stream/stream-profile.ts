import { isRecord, shape } from '../core/shape.ts'
import { frameRateField, isEvenSize, numberField, refuse } from './profile-fields.ts'

const readSize = shape({
  width: numberField('STREAM_WIDTH_INVALID', { min: 320, max: 7680, fallback: 1920 }),
  height: numberField('STREAM_HEIGHT_INVALID', { min: 180, max: 4320, fallback: 1080 }),
})

const readQuality = shape({
  fps: frameRateField('STREAM_FPS_INVALID'),
  videoBitrateKbps: numberField('STREAM_VIDEO_BITRATE_INVALID', { min: 500, max: 100_000, fallback: 6000 }),
  audioBitrateKbps: numberField('STREAM_AUDIO_BITRATE_INVALID', { min: 64, max: 512, fallback: 192 }),
  /** Seconds between key frames. */
  gopSeconds: numberField('STREAM_GOP_INVALID', { min: 1, max: 10, fallback: 2 }),
})

export type StreamProfile = ReturnType<typeof normalizeStreamProfile>

/** How a stream is encoded. What is absent takes its default. */
export function normalizeStreamProfile(profile: unknown = {}) {
  if (!isRecord(profile)) throw refuse('STREAM_WIDTH_INVALID')
  const size = readSize(profile)
  if (!isEvenSize(size)) throw refuse('STREAM_DIMENSIONS_EVEN_REQUIRED')
  return Object.freeze({ ...size, ...readQuality(profile) })
}
