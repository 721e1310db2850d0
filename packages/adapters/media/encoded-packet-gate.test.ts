/*
 * Drives the packet gate with tiny packets and records what reaches its output. Pushes are often
 * left unawaited, because a held packet is answered only after opening, refusal or shutdown;
 * awaiting one too early would hang the test. Rejections are turned into plain values so that
 * answers can be compared side by side.
 */
import { expect, test, vi } from 'vitest'
import type { EncodedAudioPacket, EncodedVideoPacket } from '#contracts/media/encoded-packets.ts'
import { createEncodedPacketGate, type EncodedPacketGateOptions } from './encoded-packet-gate.ts'

const decoderDescription = new Uint8Array(7)
const frame = (timestampUs: number, keyFrame = false, bytes = 4): EncodedVideoPacket => ({
  packet: new Uint8Array(bytes),
  timestampUs,
  keyFrame,
  ...(keyFrame && { decoderDescription }),
})
const block = (timestampUs: number): EncodedAudioPacket => ({
  packet: new Uint8Array(8),
  timestampUs,
  frames: 1,
  positionFrames: 0,
  sequence: 0,
  sampleRate: 48_000,
  channels: 2,
})

/**
 * The recording callbacks return undefined, which counts as admitted, since just an exact false is
 * a refusal.
 */
function openGate(options: Partial<EncodedPacketGateOptions> = {}) {
  const taken: string[] = []
  const gate = createEncodedPacketGate({
    onVideo: ({ timestampUs }) => void taken.push(`video ${timestampUs}`),
    onAudio: ({ timestampUs }) => void taken.push(`audio ${timestampUs}`),
    ...options,
  })
  return { gate, taken }
}

const outcome = (promise: Promise<unknown>) =>
  promise.then(
    (value) => value ?? 'done',
    (error) => error.code ?? error.message,
  )

test('packets are held until both media have begun, then pass in their order', async () => {
  const { gate, taken } = openGate()
  // None of these three refusals may set the start of the picture, or the epoch below would be 1
  // instead of 10.
  expect(await outcome(gate.pushVideo(frame(1)))).toBe('MEDIA_FIRST_KEYFRAME_REQUIRED')
  expect(await outcome(gate.pushVideo({ ...frame(1), keyFrame: true }))).toBe('MEDIA_FIRST_KEYFRAME_REQUIRED')
  expect(await outcome(gate.pushVideo(frame(1, true, 0)))).toBe('MEDIA_PACKET_INVALID')
  const held = [gate.pushAudio(block(5)), gate.pushVideo(frame(10, true)), gate.pushVideo(frame(20))]
  expect(await gate.ready).toEqual({ videoTimestampUs: 10, audioTimestampUs: 5, epochUs: 10 })
  expect(taken).toEqual([])
  // Both calls wait for the same start; the second then finds the gate opened and returns, so the
  // held packets are delivered once.
  await Promise.all([gate.open(), gate.open()])
  expect(await Promise.all(held)).toEqual([true, true, true])
  await gate.pushAudio(block(25))
  expect(taken).toEqual(['audio 5', 'video 10', 'video 20', 'audio 25'])
  await gate.close()
  // Aborting after a close does nothing, so later pushes hear of a closed gate, not of a cancelled
  // preparation.
  gate.abort()
  expect(await outcome(gate.pushVideo(frame(30)))).toBe('MEDIA_PACKET_GATE_CLOSED')
  expect(gate.diagnostics()).toMatchObject({ bytes: 0, failed: false, inFlight: 0 })
})

test('a packet the output refuses ends the gate for all', async () => {
  const { gate } = openGate({ onAudio: () => false })
  // The picture is delivered first and stays accepted; the refusal of the sound then fails
  // everything that follows.
  const answers = [gate.pushVideo(frame(1, true)), gate.pushAudio(block(1))].map(outcome)
  expect(await outcome(gate.open())).toBe('MEDIA_PACKET_NOT_ADMITTED')
  expect(await Promise.all(answers)).toEqual([true, 'MEDIA_PACKET_NOT_ADMITTED'])
  expect(await outcome(gate.pushVideo(frame(2)))).toBe('MEDIA_PACKET_NOT_ADMITTED')
  expect(await outcome(gate.close())).toBe('MEDIA_PACKET_NOT_ADMITTED')
})

test('the byte limit also counts what the output has not taken yet', async () => {
  const { gate } = openGate({ maxBytes: 20, onVideo: () => new Promise((resolve) => setTimeout(resolve, 20)) })
  const first = [gate.pushVideo(frame(1, true)), gate.pushAudio(block(1))].map(outcome)
  const opened = outcome(gate.open())
  // Once the sound is answered its 8 bytes are released, while the slow picture still holds 4.
  // Another 17 make 21, one over the limit.
  await first[1]
  expect(gate.diagnostics()).toMatchObject({ opened: true, pending: 0, bytes: 4 })
  expect(await outcome(gate.pushVideo(frame(2, false, 17)))).toBe('MEDIA_WARMUP_QUEUE_LIMIT')
  expect(await opened).toBe('MEDIA_WARMUP_QUEUE_LIMIT')
  // The overflow does not take back a delivery already under way.
  expect(await first[0]).toBe(true)
})

test('a pusher who sends the next packet as soon as he is answered never meets his last one', async () => {
  const { gate } = openGate({ maxBytes: 20 })
  const first = [gate.pushVideo(frame(1, true)), gate.pushAudio(block(1))]
  await gate.open()
  await Promise.all(first)
  // Two packets of 15 bytes exceed 20, so this passes only if the bytes are released before the
  // pusher is answered.
  for (let time = 2; time < 10; time += 1) expect(await outcome(gate.pushVideo(frame(time, false, 15)))).toBe(true)
})

test('whoever waits is answered when the media never start or the output is given up', async () => {
  // The gate starts its timer when it is created, so the fake clock has to be in place first.
  vi.useFakeTimers()
  const late = openGate().gate
  const waiting = [late.ready, late.pushAudio(block(1)), late.open()].map(outcome)
  vi.advanceTimersByTime(15_000)
  vi.useRealTimers()
  expect(new Set(await Promise.all(waiting))).toEqual(new Set(['MEDIA_SOURCE_READY_TIMEOUT']))

  const unused = openGate().gate
  const held = outcome(unused.pushAudio(block(1)))
  // With packets held and the gate unopened, closing is a cancellation; with nothing held, as
  // below, it is an ordinary close.
  await unused.close()
  expect(await held).toBe('MEDIA_OUTPUT_PREPARATION_CANCELLED')

  const empty = openGate().gate
  const opening = outcome(empty.open())
  await empty.close()
  expect(await opening).toBe('MEDIA_PACKET_GATE_CLOSED')
})
