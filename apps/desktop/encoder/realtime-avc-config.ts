import type { EncoderProfile } from '#contracts/media/encoded-packets.ts'

/** Each bound is inclusive. */
const LEVELS = [
  { number: 0x2a, frameBlocks: 8_704, blocksPerSecond: 522_240, kilobits: 50_000 },
  { number: 0x34, frameBlocks: 36_864, blocksPerSecond: 2_073_600, kilobits: 200_000 },
  { number: 0x3e, frameBlocks: 139_264, blocksPerSecond: 16_711_680, kilobits: 200_000 },
]

const isSide = (value: number) => Number.isInteger(value) && value % 2 === 0 && value >= 2 && value <= 16_384
const isWithin = (value: number, most: number) => Number.isFinite(value) && value >= 1 && value <= most

/** H.264 High, as the Matroska writer takes it: units behind their lengths, the decoder's settings apart. */
export function makeRealtimeAvcConfig({ width, height, fps, videoBitrateKbps }: EncoderProfile): VideoEncoderConfig {
  if (!isSide(width) || !isSide(height) || !isWithin(fps, 120) || !isWithin(videoBitrateKbps, 200_000))
    throw new Error('VIDEO_ENCODER_PROFILE_INVALID')
  const blocks = Math.ceil(width / 16) * Math.ceil(height / 16)
  const level = LEVELS.find(
    ({ frameBlocks, blocksPerSecond, kilobits }) =>
      blocks <= frameBlocks && blocks * fps <= blocksPerSecond && videoBitrateKbps <= kilobits,
  )
  if (!level) throw new Error('VIDEO_ENCODER_LEVEL_UNAVAILABLE')
  return {
    codec: `avc1.6400${level.number.toString(16)}`,
    width,
    height,
    bitrate: videoBitrateKbps * 1000,
    framerate: fps,
    latencyMode: 'realtime',
    hardwareAcceleration: 'prefer-hardware',
    avc: { format: 'avc' },
  }
}
