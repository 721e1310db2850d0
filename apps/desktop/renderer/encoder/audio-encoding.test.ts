import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AudioSinkMessage, AudioSourceMessage } from '#contracts/media/audio-source-protocol.ts'
import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'
import type { PcmPacket } from '#domain/media/pcm-packets.ts'
import { createAudioEncoding } from './audio-encoding.ts'
import type { SoundPackets } from './sound-packets.ts'

const ANCHOR = 7_000_000

/** Sound without end, or as many packets as given, and the port on which it goes out. */
function setUp(packets = Infinity, destination: EncodedDestination = 'stream') {
  let given = 0
  let [isOver, isCancelled] = [false, false]
  let silence = () => {}
  const next = async (): Promise<readonly PcmPacket[] | undefined> => {
    if (given === packets && !isOver) await new Promise<void>((resolve) => (silence = resolve))
    if (given === packets || isCancelled) return undefined
    return [{ packet: new Uint8Array(7680), frames: 960, positionFrames: 960 * given++ }]
  }
  const sound: SoundPackets = {
    next,
    async end() {
      isOver = true
      silence()
    },
    async cancel() {
      isOver = isCancelled = true
      silence()
    },
    finish: () => [{ packet: new Uint8Array(80), frames: 10, positionFrames: 960 * given }],
    anchorUs: () => ANCHOR,
    frames: () => given * 960 + 10,
  }
  const sent: AudioSourceMessage[] = []
  const port = { postMessage: (message: AudioSourceMessage) => sent.push(message), close: vi.fn() } as unknown as MessagePort
  const onStopped = vi.fn()
  const encoding = createAudioEncoding({ destination, port, preparationTimeoutMs: 15_000, sound, onStopped })
  return {
    encoding,
    onStopped,
    answer: (data: AudioSinkMessage) => port.onmessage?.({ data } as MessageEvent),
    count: (type: AudioSourceMessage['type']) => sent.filter((message) => message.type === type).length,
    last: () => sent.at(-1),
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

test('eight packets go ahead of their answers', async () => {
  const { answer, count, last } = setUp()
  await pass(14_000)
  expect(count('audio')).toBe(8)
  answer({ type: 'audio-ack', ok: true, sequence: 2 })
  // Older answers, and those to packets that were never sent, say nothing.
  for (const sequence of [1, 11, 0.5]) answer({ type: 'audio-ack', ok: true, sequence })
  await pass(0)
  expect(count('audio')).toBe(11)
  expect(last()).toMatchObject({ sequence: 10, positionFrames: 9600, timestampUs: ANCHOR + 200_000 })
})

test('the slower the answers, the more packets go ahead of them, up to a limit', async () => {
  const { answer, count } = setUp()
  const ahead: number[] = []
  for (let answered = 0; ahead.length < 9; answered = count('audio')) {
    if (answered > 0) answer({ type: 'audio-ack', ok: true, sequence: answered - 1 })
    await pass(500)
    ahead.push(count('audio') - answered)
  }
  expect(ahead).toEqual([8, 8, 16, 32, 64, 128, 256, 512, 512])
})

test('an output that never answers is given up, after it was asked once more', async () => {
  const cold = setUp()
  await pass(15_000)
  expect([cold.count('audio-credit-query'), cold.last()]).toEqual([
    0,
    expect.objectContaining({ type: 'stopped', ok: false, message: 'AUDIO_OUTPUT_PREPARATION_TIMEOUT' }),
  ])

  const { answer, count, last } = setUp()
  await pass(0)
  answer({ type: 'audio-ack', ok: true, sequence: 0 })
  await pass(3_000)
  expect(count('audio-credit-query')).toBe(1)
  answer({ type: 'audio-ack', ok: true, sequence: 1 })
  await pass(5_999)
  expect(count('stopped')).toBe(0)
  await pass(1)
  expect(last()).toMatchObject({ type: 'stopped', ok: false, message: 'AUDIO_OUTPUT_BACKPRESSURE_TIMEOUT' })
})

test('a recording waits for an output that stands still, and goes on with it', async () => {
  const { encoding, answer, count, last } = setUp(Infinity, 'record')
  await pass(0)
  answer({ type: 'audio-ack', ok: true, sequence: 0 })
  await pass(60_000)
  expect([count('audio'), count('audio-error'), count('stopped')]).toEqual([9, 0, 0])
  answer({ type: 'audio-ack', ok: true, sequence: 8 })
  await pass(0)
  expect(count('audio')).toBeGreaterThan(9)
  // Whoever wants it to end is not kept waiting.
  void encoding.stop()
  await pass(9_000)
  expect(last()).toMatchObject({ type: 'stopped', ok: false, message: 'AUDIO_OUTPUT_BACKPRESSURE_TIMEOUT' })
})

test('a stop sends the rest and waits until it has been taken', async () => {
  const { encoding, answer, last, count, onStopped } = setUp(2)
  await pass(0)
  void encoding.stop()
  await pass(0)
  expect(last()).toMatchObject({ frames: 10, sequence: 2 })
  answer({ type: 'audio-ack', ok: true, sequence: 2 })
  await pass(0)
  const record = { ok: true, cancelled: false, packets: 3, frames: 1930, lastTimestampUs: ANCHOR + 40_208 }
  expect(last()).toMatchObject({ type: 'stopped', ...record })
  expect([count('audio-error'), onStopped.mock.calls]).toEqual([0, [[expect.objectContaining(record)]]])
})

test('what a busy machine still has to send goes out after a stop, as long as it moves', async () => {
  const { encoding, answer, count } = setUp(40)
  await pass(0)
  void encoding.stop()
  for (let second = 1; second <= 5; second++) {
    await pass(1_000)
    answer({ type: 'audio-ack', ok: true, sequence: second * 8 - 1 })
  }
  await pass(0)
  expect(count('audio')).toBe(41)
})

test.each([
  [{ type: 'abort' }, 0, { cancelled: true, message: 'AUDIO_SOURCE_CANCELLED' }],
  [{ type: 'audio-ack', ok: false }, 1, { cancelled: false, message: 'AUDIO_OUTPUT_SINK_REJECTED' }],
] as const)('%o ends the sound at once', async (message, errors, end) => {
  const { answer, count, last } = setUp()
  await pass(0)
  answer(message)
  await pass(0)
  expect(last()).toMatchObject({ type: 'stopped', ok: false, packets: 8, ...end })
  expect(count('audio-error')).toBe(errors)
})
