/*
 * Feeds generated tones through the resampler and checks length, pitch, silence in gaps, mono
 * input and refused formats. The tones are computed from their absolute frame number, so pieces
 * pushed one after another join without a break.
 */
import { expect, test } from 'vitest'
import { createAudioPcmResampler, type TimedAudioFrame } from './audio-pcm-resampler.ts'
import type { PcmPacket } from './pcm-packets.ts'

/** A piece of a 1 kHz tone; the second channel is silent. */
function tone(rate: number, from: number, frames: number, channels = 2): TimedAudioFrame {
  return {
    sampleRate: rate,
    numberOfFrames: frames,
    numberOfChannels: channels,
    timestamp: Math.round((from * 1_000_000) / rate),
    copyTo(target, { planeIndex }) {
      for (let i = 0; i < frames; i++) target[i] = planeIndex === 0 ? Math.sin(((from + i) * 2000 * Math.PI) / rate) : 0
    },
  }
}

/**
 * Left and right samples alternate in the result, so even indexes are the left channel.
 */
const samplesOf = (packets: readonly PcmPacket[]) => packets.flatMap(({ packet }) => [...new Float32Array(packet.buffer)])

test.each([44_100, 48_000, 96_000])('a second at %d Hz stays a second and keeps its pitch', (rate) => {
  const resampler = createAudioPcmResampler()
  const packets: PcmPacket[] = []
  // 96,000 is no multiple of 441, hence the shorter last piece.
  for (let from = 0; from < rate; from += 441) packets.push(...resampler.push(tone(rate, from, Math.min(441, rate - from))))
  const rest = resampler.finish()
  if (rest) packets.push(rest)
  expect(packets).toHaveLength(50)
  expect(packets.map(({ positionFrames }) => positionFrames)).toEqual(packets.map((_, index) => index * 960))
  const samples = samplesOf(packets)
  // At 44.1 kHz the last output frame falls between two input frames, and the second never comes,
  // so one may be missing.
  expect(samples.length / 2).toBeGreaterThanOrEqual(47_999)
  const worst = samples.reduce((most, value, index) => {
    const wanted = index % 2 === 0 ? Math.sin(((index / 2) * 2000 * Math.PI) / 48_000) : 0
    return Math.max(most, Math.abs(value - wanted))
  }, 0)
  // Blending in a straight line between 44.1 kHz frames misses this sine by about 0.0025 at most.
  expect(worst).toBeLessThan(0.004)
})

test('an interrupted track has silence where it was silent, and early pieces follow at once', () => {
  const resampler = createAudioPcmResampler()
  resampler.pushTimed(tone(44_100, 0, 441))
  // Starts 4410 frames, or 100 ms, late, far above the jitter allowed; the silence counts as
  // input.
  resampler.pushTimed(tone(44_100, 441 + 4410, 441))
  expect(resampler.diagnostics().inputFrames).toBe(441 + 4410 + 441)
  // Its time has already passed, so it is appended without any silence.
  resampler.pushTimed(tone(44_100, 441, 441))
  expect(resampler.diagnostics().inputFrames).toBe(441 + 4410 + 882)
})

test('one channel feeds both', () => {
  const samples = samplesOf(createAudioPcmResampler().push(tone(48_000, 0, 960, 1)))
  expect(samples.filter((_, index) => index % 2 === 0)).toEqual(samples.filter((_, index) => index % 2 === 1))
  expect(samples).toHaveLength(1920)
})

test('what is no sound is refused', () => {
  const resampler = createAudioPcmResampler()
  // The refused rate is not remembered, so the next push can still set 48 kHz.
  expect(() => resampler.push(tone(0, 0, 1))).toThrow('AUDIO_PCM_FORMAT_INVALID')
  resampler.push(tone(48_000, 0, 1))
  expect(() => resampler.push(tone(44_100, 0, 1))).toThrow('AUDIO_PCM_SAMPLE_RATE_CHANGED')
  expect(() => resampler.pushTimed({ ...tone(48_000, 0, 1), timestamp: 0.5 })).toThrow('AUDIO_SOURCE_TIMESTAMP_INVALID')
})
