import { expect, test } from 'vitest'
import type { PcmReceiverMessage } from '#contracts/audio/input-pcm.ts'
import { createPacketPlayback } from './packet-playback.ts'

const QUANTUM = 128

/** A receiver, what it answers, and the samples that come out of it. */
function open(channels = 1) {
  const playback = createPacketPlayback({ channels, initialBufferMs: 25, targetBufferMs: 35, contextRate: 48_000 })
  const answers: PcmReceiverMessage[] = []
  playback.connect((message) => answers.push(message))
  let position = 0
  let sequence = 0

  /** Every frame holds its own position. */
  function send(frames: number, change: object = {}): boolean {
    const samples = Float32Array.from({ length: frames * channels }, (_, index) => position + Math.floor(index / channels))
    const packet = { type: 'pcm', sequence: ++sequence, samples, frames, position, sampleRate: 48_000, ...change }
    position += frames
    return playback.accept(packet)
  }
  function render(quanta = 1): number[] {
    return Array.from({ length: quanta }).flatMap(() => {
      const output = Array.from({ length: channels }, () => new Float32Array(QUANTUM))
      playback.render(output)
      return [...(output[0] ?? [])]
    })
  }
  const credits = () => answers.flatMap((answer) => (answer.type === 'credit' ? [answer.sequence] : []))
  return { playback, send, render, answers, credits, skip: (frames: number) => void (position += frames) }
}

test('sound that keeps its store comes out as it went in, and each packet is credited when it is used up', () => {
  const { send, render, credits } = open()
  send(1199)
  expect(render()).toEqual(Array(QUANTUM).fill(0))
  send(481)
  const out = render()
  expect(out).toEqual(Array.from({ length: QUANTUM }, (_, index) => index))
  for (let sent = 0; sent < 20; ++sent) {
    send(QUANTUM)
    out.push(...render())
  }
  expect(out).toEqual(out.map((_, index) => index))
  expect(credits()).toEqual([1, 2, 3, 4, 5, 6, 7, 8, 9])
})

test('a jump by one frame drops what was in store and begins a new one', () => {
  const { send, skip, render, credits } = open()
  send(1680)
  render()
  skip(1)
  send(1000)
  expect(credits()).toEqual([1])
  expect(render()).toEqual(Array(QUANTUM).fill(0))
  send(680)
  expect(render()[0]).toBe(1681)
})

test('when there is nothing left it is silent until there is enough again', () => {
  const { send, render } = open()
  send(1200)
  render(9)
  const last = render()
  expect(last.at(-1)).toBe(0)
  send(1100)
  expect(render()).toEqual(Array(QUANTUM).fill(0))
  send(100)
  expect(render()[10]).toBeGreaterThan(1200)
})

test.each([
  ['too long', { frames: 8193, samples: new Float32Array(8193) }],
  ['one sample short', { samples: new Float32Array(99) }],
  ['without a place', { position: Number.NaN }],
  ['too slow', { sampleRate: 7999 }],
])('a packet that is %s is refused and never credited', (_, change) => {
  const { send, render, answers } = open()
  expect(send(100, change)).toBe(false)
  render()
  expect(answers).toEqual([{ type: 'error', message: 'Некорректный пакет звука приложения.' }])
})

test('16384 frames may wait; one more packet takes their place', () => {
  const { send, credits, playback } = open()
  send(8192)
  send(8192)
  expect(credits()).toEqual([])
  send(1)
  expect(credits()).toEqual([1, 2])
  const next: PcmReceiverMessage[] = []
  playback.connect((message) => next.push(message))
  expect([credits(), next]).toEqual([[1, 2, 3], []])
})

test('44.1 kHz sounds at its own pitch', () => {
  const { send, render } = open()
  for (let sent = 0; sent < 16; ++sent) send(100, { sampleRate: 44_100 })
  const out = render()
  expect((out[100] ?? 0) / 100).toBeCloseTo(0.918, 2)
})
