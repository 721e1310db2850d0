/*
 * Plays a steady tone through the clock correction and compares the output with the media clock:
 * with no readings, with a slow mixer, and with a mixer that stood still. Readings are given after
 * the sound they cover, so a correction takes effect from the next push.
 */
import { expect, test } from 'vitest'
import { createMixerClockPcm } from './mixer-clock-pcm.ts'
import type { PcmPacket } from './pcm-packets.ts'

const HERTZ = 440

/**
 * Both channels carry the same value, and the phase follows the frame counter, so a jump in the
 * output comes from the correction and not from the input.
 */
function tone(frame: number, frames: number) {
  const samples = new Float32Array(frames * 2)
  for (let index = 0; index < frames; index += 1)
    samples.fill(Math.sin((2 * Math.PI * HERTZ * (frame + index)) / 48_000), index * 2, index * 2 + 2)
  return { packet: new Uint8Array(samples.buffer), frames, frame }
}

test('without clock samples the sound passes unchanged', () => {
  const pcm = createMixerClockPcm({ referenceFrame: 100, referenceUs: 0 })
  const input = [tone(100, 960), tone(1060, 40)]
  const output = [...input.flatMap((packet) => pcm.push(packet)), ...pcm.finish()]
  expect(output).toEqual(input.map(({ packet, frames, frame }) => ({ packet, frames, positionFrames: frame - 100 })))
  // 1000 frames came from frame 100 on, so 1100 would be next; 1101 leaves one out.
  expect(() => pcm.push(tone(1101, 960))).toThrow('OUTPUT_PCM_RENDER_FRAME_GAP')
})

test('a minute from a mixer 0.5 % slow ends in step with the media clock', () => {
  const pcm = createMixerClockPcm({ referenceFrame: 0, referenceUs: 1_000_000 })
  // After 60 seconds the counter stands at 2,865,600 instead of 2,880,000, so 14,400 frames, or
  // 300 ms, must be made up.
  const frameAt = (seconds: number) => Math.round(seconds * 48_000 * 0.995)
  const output: PcmPacket[] = []
  let pushed = 0
  for (let tick = 1; tick <= 300; tick += 1) {
    const seconds = tick / 5
    for (; pushed + 960 <= frameAt(seconds); pushed += 960) output.push(...pcm.push(tone(pushed, 960)))
    pcm.updateClock({ frame: frameAt(seconds), tickUs: 1_000_000 + seconds * 1_000_000 })
    // This reading lies behind the last one and must be ignored.
    pcm.updateClock({ frame: 0, tickUs: 0 })
  }
  output.push(...pcm.push(tone(pushed, frameAt(60) - pushed)), ...pcm.finish())

  const frames = output.reduce((sum, packet) => sum + packet.frames, 0)
  expect(Math.abs(frames / 48 - 60_000)).toBeLessThan(5)
  expect(output.every(({ positionFrames }, index) => positionFrames === index * 960)).toBe(true)

  // No click anywhere: the tone never jumps further than its steepest slope at the strongest correction.
  let previous = 0
  let widestJump = 0
  for (const { packet } of output.slice(0, -1)) {
    const samples = new Float32Array(packet.buffer)
    for (let index = 0; index < samples.length; index += 2) {
      const sample = samples[index] ?? 0
      widestJump = Math.max(widestJump, Math.abs(sample - previous))
      previous = sample
    }
  }
  // Reading runs at most 1.8 % faster than normal, which the factor 1.02 covers.
  expect(widestJump).toBeLessThan(((2 * Math.PI * HERTZ) / 48_000) * 1.02)
})

test('what a mixer leaves out that had stood still becomes silence, and no single odd reading does', () => {
  const pcm = createMixerClockPcm({ referenceFrame: 0, referenceUs: 0 })
  // The counter rests at 96,000 from 2 to 2.5 seconds and stays half a second behind afterwards.
  const frameAt = (seconds: number) => Math.round((seconds < 2 ? seconds : Math.max(2, seconds - 0.5)) * 48_000)
  const output: PcmPacket[] = []
  let pushed = 0
  for (let tick = 1; tick <= 50; tick += 1) {
    const seconds = tick / 5
    for (; pushed + 960 <= frameAt(seconds); pushed += 960) output.push(...pcm.push(tone(pushed, 960)))
    // Once the page was held up between the two halves of a reading.
    pcm.updateClock({ frame: frameAt(seconds), tickUs: (seconds + (tick === 5 ? 0.15 : 0)) * 1_000_000 })
  }
  const silent = output.filter(({ packet }) => new Float32Array(packet.buffer).every((sample) => sample === 0))
  // Half a second is 25 packets, but those that also hold some sound do not count as silent.
  expect(silent.length).toBeGreaterThan(20)
  expect(silent.length).toBeLessThan(25)
  expect(output.indexOf(silent[0]!)).toBeGreaterThan(100)
  expect(Math.abs(output.length * 20 - 10_000)).toBeLessThan(25)
})
