import { expect, onTestFinished, test, vi } from 'vitest'
import { createPhysicalFileAudioLoop, type PhysicalFileAudioLoopOptions } from './physical-file-audio-loop.ts'

const RATE = 48_000

test.each([
  { what: 'a sound that repeats goes on at its end', isLast: false, heard: RATE },
  { what: 'a sound in its last round falls silent at its end', isLast: true, heard: RATE / 4 },
])('$what', async ({ isLast, heard }) => {
  const gain = { setValueAtTime() {}, linearRampToValueAtTime() {}, cancelScheduledValues() {} }
  const node = { gain, connect() {}, start() {}, stop() {} }
  const players = vi.fn(function (
    _context: unknown,
    _options: { readonly buffer: { getChannelData(side: number): Float32Array } },
  ) {
    return { ...node }
  })
  vi.stubGlobal('GainNode', function () {
    return node
  })
  vi.stubGlobal('AudioBufferSourceNode', players)
  onTestFinished(() => void vi.unstubAllGlobals())
  const loop = createPhysicalFileAudioLoop({
    context: {
      currentTime: 0,
      sampleRate: RATE,
      createGain: () => node,
      createBuffer(_: number, length: number) {
        const sides = [new Float32Array(length), new Float32Array(length)]
        return { duration: length / RATE, getChannelData: (side: number) => sides[side] }
      },
    },
    window: { setInterval() {}, clearInterval() {} },
    descriptor: { id: 'song', frames: RATE / 2, sampleRate: RATE },
    read: async (_id: string, _start: number, frames: number) => new Uint8Array(new Float32Array(frames * 2).fill(1).buffer),
    onError() {},
  } as unknown as PhysicalFileAudioLoopOptions)
  await loop.play({ start: 0, end: 0.5, position: 0.25, isLast })
  const [first] = players.mock.calls.map(([, { buffer }]) => buffer.getChannelData(0))
  expect(first?.filter((sample) => sample > 0)).toHaveLength(heard)
})
