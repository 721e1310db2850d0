import { codedError } from '#contracts/core/coded-error.ts'
import type { EncodedAudioPacket, EncodedVideoPacket, EncoderProfile } from '#contracts/media/encoded-packets.ts'
import { ebml, float, openEbml, signed, text, unsigned, type EbmlElement } from './ebml.ts'

const MIB = 1024 * 1024
const MAX_VIDEO_PACKET_BYTES = 16 * MIB
const SAMPLE_RATE = 48_000
const BYTES_PER_FRAME = 8

const VIDEO_TRACK = 1
const AUDIO_TRACK = 2

/** Names the writer in every stream; interrupted recordings are recognised by it. */
export const MATROSKA_APPLICATION = 'ЛИРDarave'
export const MATROSKA_AVC_CODEC_ID = 'V_MPEG4/ISO/AVC'
export const MATROSKA_HEVC_CODEC_ID = 'V_MPEGH/ISO/HEVC'

/** What the writer reads of the packets; the rest may be missing. */
export type MuxedVideoPacket = Pick<EncodedVideoPacket, 'packet' | 'timestampUs'> & Partial<EncodedVideoPacket>
export type MuxedAudioPacket = Pick<EncodedAudioPacket, 'packet' | 'timestampUs'> & Partial<EncodedAudioPacket>

export interface TimestampedMatroskaMuxerOptions {
  readonly profile: Pick<EncoderProfile, 'width' | 'height' | 'fps' | 'videoCodec'>
  /** Takes one whole header or cluster. Exactly false, or an exception, ends the writer. */
  readonly write: (chunk: Uint8Array) => unknown
  /** Media clock time that becomes 0. */
  readonly epochUs?: number
  /** Most sound held while the picture has not started. */
  readonly maxPendingAudioBytes?: number
}

/**
 * Writes live packets as Matroska, strictly forward: one complete cluster per packet, no index, no trailer, nothing
 * patched afterwards. Whatever cuts the stream off, it stays readable up to the last whole cluster.
 */
export function createTimestampedMatroskaMuxer({
  profile,
  write,
  epochUs = 0,
  maxPendingAudioBytes = MIB,
}: TimestampedMatroskaMuxerOptions) {
  if (typeof write !== 'function' || !Number.isSafeInteger(epochUs) || epochUs < 0)
    throw new TypeError('MATROSKA_WRITER_CLOCK_REQUIRED')
  const isSide = (value: number) => Number.isInteger(value) && value >= 2
  if (!isSide(profile.width) || !isSide(profile.height) || !Number.isFinite(profile.fps) || profile.fps <= 0)
    throw new TypeError('MATROSKA_PROFILE_INVALID')

  const codec = profile.videoCodec === 'hevc' ? HEVC : AVC
  let description: Uint8Array | undefined
  let heldAudio: Uint8Array[] = []
  let pendingAudioBytes = 0
  let ended = false
  let failure: { readonly error: unknown } | undefined
  let lastVideoUs = -1
  let lastAudioUs = -1
  let lastAudioDurationUs = 0
  let videoPackets = 0
  let audioPackets = 0

  function pushVideo({ packet, timestampUs, durationUs, keyFrame = false, decoderDescription }: MuxedVideoPacket): true {
    if (ended) throw new Error('MEDIA_MUX_ENDED')
    const duration = durationUs ?? Math.round(1_000_000 / profile.fps)
    const isPacket = packet instanceof Uint8Array && packet.length >= 1 && packet.length <= MAX_VIDEO_PACKET_BYTES
    if (!isPacket || !Number.isSafeInteger(duration) || duration < 1) throw new Error(`MEDIA_${codec.name}_PACKET_INVALID`)
    const offset = offsetAfter(lastVideoUs, timestampUs)

    if (description === undefined) {
      if (!keyFrame || !decoderDescription)
        throw codedError(
          'MEDIA_MUX_KEYFRAME_REQUIRED',
          'Первая видеопосылка должна содержать ключевой кадр и настройки декодера.',
        )
      if (decoderDescription.length < codec.shortestDescription || decoderDescription[0] !== 1)
        throw new Error(`MEDIA_${codec.name}_CONFIG_INVALID`)
      const settings = Uint8Array.from(decoderDescription)
      emit(header(profile, codec.id, settings))
      description = settings
    } else if (decoderDescription && Buffer.compare(decoderDescription, description) !== 0)
      throw codedError('MEDIA_MUX_SEGMENT_REQUIRED', 'Формат видео изменился: нужен новый сегмент записи.')

    // A frame that needs an earlier one says how far back that one lies.
    const reference = keyFrame ? [] : ebml('fb', signed(lastVideoUs - offset))
    emit(cluster(VIDEO_TRACK, offset, packet, duration, reference))
    for (const chunk of heldAudio) emit(chunk)
    heldAudio = []
    pendingAudioBytes = 0
    lastVideoUs = offset
    videoPackets += 1
    return true
  }

  function pushAudio({ packet, timestampUs, frames = 960, sampleRate, channels }: MuxedAudioPacket): true {
    if (ended) throw new Error('MEDIA_MUX_ENDED')
    const isBlock =
      Number.isInteger(frames) && frames >= 1 && frames <= SAMPLE_RATE && (sampleRate ?? SAMPLE_RATE) === SAMPLE_RATE
    const isPacket = packet instanceof Uint8Array && packet.length === frames * BYTES_PER_FRAME && (channels ?? 2) === 2
    if (!isBlock || !isPacket) throw new Error('MEDIA_PCM_PACKET_INVALID')
    const offset = offsetAfter(lastAudioUs, timestampUs)
    if (lastAudioUs >= 0 && offset < lastAudioUs + lastAudioDurationUs - 1)
      throw codedError('MEDIA_PCM_TIMESTAMP_OVERLAP', 'Звуковые пакеты перекрывают друг друга.')
    if (!hasFiniteSamples(packet)) throw new Error('MEDIA_PCM_SAMPLE_INVALID')
    const isHeld = description === undefined
    if (isHeld && pendingAudioBytes + packet.length > maxPendingAudioBytes)
      throw codedError('MEDIA_MUX_VIDEO_START_TIMEOUT', 'Видео не начало выдачу пакетов вовремя.')

    const duration = Math.round((frames * 1_000_000) / SAMPLE_RATE)
    const chunk = cluster(AUDIO_TRACK, offset, packet, duration)
    if (isHeld) {
      heldAudio.push(chunk)
      pendingAudioBytes += packet.length
    } else emit(chunk)
    lastAudioUs = offset
    lastAudioDurationUs = duration
    audioPackets += 1
    return true
  }

  /** Time since the epoch. Each track runs forward; the two are independent of each other. */
  function offsetAfter(last: number, timestampUs: number): number {
    const offset = timestampUs - epochUs
    if (!Number.isSafeInteger(timestampUs) || offset < 0 || offset <= last)
      throw codedError('MEDIA_PACKET_TIMESTAMP_INVALID', 'Неверная временная метка пакета.')
    return offset
  }

  function emit(chunk: Uint8Array): void {
    try {
      if (write(chunk) === false) throw codedError('MEDIA_MUX_BACKPRESSURE', 'Очередь контейнера переполнена.')
    } catch (error) {
      failure = { error }
      ended = true
      throw error
    }
  }

  /** Nothing is written at the end; a stream without a picture is no success. */
  function end(): void {
    if (failure) throw failure.error
    if (ended) return
    ended = true
    if (heldAudio.length > 0) throw codedError('MEDIA_MUX_VIDEO_MISSING', 'Видео не подготовлено для завершения контейнера.')
  }

  return Object.freeze({
    pushVideo,
    pushAudio,
    end,
    diagnostics: () => ({
      started: description !== undefined,
      ended,
      failed: failure !== undefined,
      pendingAudioBytes,
      lastVideoTimestampUs: lastVideoUs,
      lastAudioTimestampUs: lastAudioUs,
      videoPackets,
      audioPackets,
    }),
  })
}

export type TimestampedMatroskaMuxer = ReturnType<typeof createTimestampedMatroskaMuxer>

const AVC = { name: 'AVC', id: MATROSKA_AVC_CODEC_ID, shortestDescription: 7 }
const HEVC = { name: 'HEVC', id: MATROSKA_HEVC_CODEC_ID, shortestDescription: 23 }

function header(
  { width, height, fps }: TimestampedMatroskaMuxerOptions['profile'],
  codecId: string,
  decoderDescription: Uint8Array,
): Uint8Array {
  const head = ebml(
    '1a45dfa3',
    ebml('4286', unsigned(1)), // EBMLVersion
    ebml('42f7', unsigned(1)), // EBMLReadVersion
    ebml('42f2', unsigned(4)), // EBMLMaxIDLength
    ebml('42f3', unsigned(8)), // EBMLMaxSizeLength
    ebml('4282', text('matroska')), // DocType
    ebml('4287', unsigned(4)), // DocTypeVersion
    ebml('4285', unsigned(2)), // DocTypeReadVersion
  )
  const info = ebml(
    '1549a966',
    ebml('2ad7b1', unsigned(1000)), // TimestampScale: a tick is a microsecond
    ebml('4d80', text(MATROSKA_APPLICATION)), // MuxingApp
    ebml('5741', text(MATROSKA_APPLICATION)), // WritingApp
  )
  const video = ebml(
    'ae',
    ...trackIdentity(VIDEO_TRACK, codecId),
    ebml('63a2', decoderDescription), // CodecPrivate
    ebml('23e383', unsigned(Math.round(1_000_000_000 / fps))), // DefaultDuration
    ebml('e0', ebml('b0', unsigned(width)), ebml('ba', unsigned(height))), // Video: PixelWidth, PixelHeight
  )
  const audio = ebml(
    'ae',
    ...trackIdentity(AUDIO_TRACK, 'A_PCM/FLOAT/IEEE'),
    // Audio: SamplingFrequency, Channels, BitDepth
    ebml('e1', ebml('b5', float(SAMPLE_RATE)), ebml('9f', unsigned(2)), ebml('6264', unsigned(32))),
  )
  const segment = openEbml('18538067', info, ebml('1654ae6b', video, audio))
  return Buffer.concat([...head, ...segment])
}

/** TrackNumber, TrackUID, TrackType, FlagLacing and CodecID. The type codes of picture and sound are 1 and 2 as well. */
function trackIdentity(track: number, codecId: string): EbmlElement[] {
  const number = unsigned(track)
  return [ebml('d7', number), ebml('73c5', number), ebml('83', number), ebml('9c', unsigned(0)), ebml('86', text(codecId))]
}

function cluster(
  track: number,
  offsetUs: number,
  packet: Uint8Array,
  durationUs: number,
  reference: EbmlElement = [],
): Uint8Array {
  // Track number, time relative to the cluster, no flags.
  const blockHeader = Uint8Array.of(0x80 | track, 0, 0, 0)
  const group = ebml('a0', ebml('a1', blockHeader, packet), ebml('9b', unsigned(durationUs)), reference)
  return Buffer.concat(ebml('1f43b675', ebml('e7', unsigned(offsetUs)), group))
}

function hasFiniteSamples(packet: Uint8Array): boolean {
  const samples = new DataView(packet.buffer, packet.byteOffset, packet.byteLength)
  // Nothing but infinity and NaN gives anything other than zero here, and no sample costs a branch.
  let sum = 0
  for (let at = 0; at < packet.byteLength; at += 4) sum += samples.getFloat32(at, true) * 0
  return sum === 0
}
