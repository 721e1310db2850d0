import { isOneOf, isRecord, shape, type Read } from '../core/shape.ts'
import { toText } from '../core/to-text.ts'
import { frameRateField, isEvenSize, numberField, refuse } from '../stream/profile-fields.ts'

function wordField<const Word extends string>(code: string, words: readonly Word[]): Read<Word> {
  const isKnown = isOneOf(words)
  return (value) => {
    const word = toText(value).toLowerCase()
    if (isKnown(word)) return word
    throw refuse(code)
  }
}

const containerField = wordField('RECORD_CONTAINER_INVALID', ['mkv', 'mp4'])
const videoCodecField = wordField('RECORD_VIDEO_CODEC_INVALID', ['h264', 'hevc'])

const readSize = shape({
  width: numberField('RECORD_WIDTH_INVALID', { min: 320, max: 7680, fallback: 1920, whole: true }),
  height: numberField('RECORD_HEIGHT_INVALID', { min: 180, max: 4320, fallback: 1080, whole: true }),
})

const readQuality = shape({
  fps: frameRateField('RECORD_FPS_INVALID'),
  videoBitrateKbps: numberField('RECORD_VIDEO_BITRATE_INVALID', { min: 500, max: 200_000, fallback: 12_000 }),
  audioBitrateKbps: numberField('RECORD_AUDIO_BITRATE_INVALID', { min: 64, max: 512, fallback: 256 }),
  container: (value) => containerField(toText(value) || 'mkv'),
  /** Absent when the recorder is to choose. */
  videoCodec: (value) => (value === undefined || value === null ? undefined : videoCodecField(toText(value).trim())),
})

export type RecordProfile = ReturnType<typeof normalizeRecordProfile>

/** How a recording is encoded. What is absent takes its default. */
export function normalizeRecordProfile(profile: unknown = {}) {
  if (!isRecord(profile)) throw refuse('RECORD_WIDTH_INVALID')
  const size = readSize(profile)
  if (!isEvenSize(size)) throw refuse('RECORD_DIMENSIONS_EVEN_REQUIRED')
  return Object.freeze({ ...size, ...readQuality(profile) })
}
