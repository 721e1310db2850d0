import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { EncodedVideoPacket, EncoderProfile } from '#contracts/media/encoded-packets.ts'
import type { VideoEncoder } from '#native/video-encoder/index.ts'
import type { ConsumeFrame } from '../frame/frame-distribution.ts'
import { createNativeVideoEncoderHost } from './native-video-encoder-host.ts'

const profile: EncoderProfile = { width: 1920, height: 1080, fps: 30, videoBitrateKbps: 6000 }
const packetAt = (timestampUs: number): EncodedVideoPacket => ({ packet: new Uint8Array(1), timestampUs, keyFrame: false })

function setUp(onPacket: (packet: EncodedVideoPacket) => unknown = () => true) {
  let waiting: EncodedVideoPacket[] = []
  const encoder = {
    prepare: vi.fn(async () => {}),
    submit: vi.fn(async () => {}),
    poll: vi.fn((max: number) => waiting.splice(0, max)),
    requestKeyframe: vi.fn(),
    setVideoBitrateKbps: vi.fn(() => true),
    stop: vi.fn(async () => {}),
    diagnostics: () => ({ encoded: 7 }),
  }
  const detach = vi.fn()
  const onError = vi.fn()
  let consume: ConsumeFrame<never> = () => {}
  const host = createNativeVideoEncoderHost({
    createVideoEncoder: () => encoder as unknown as VideoEncoder,
    compositor: {
      attach: () => detach,
      attachNative(_id, wanted) {
        consume = wanted as ConsumeFrame<never>
        return detach
      },
    },
    onPacket,
    onError,
  })
  return {
    host,
    encoder,
    detach,
    onError,
    encode: (...timestamps: readonly number[]) => (waiting = timestamps.map(packetAt)),
    show: (frameSequence: number, topDown?: boolean) =>
      consume({ textureInfo: {}, metadata: { frameSequence, topDown } } as never),
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('packets come out in order, all that are there at once', async () => {
  const taken: number[] = []
  const { host, encoder, encode } = setUp(async ({ timestampUs }) => taken.push(timestampUs))
  await host.start(profile)
  encode(...Array(23).keys())
  await vi.advanceTimersByTimeAsync(5)
  expect(taken).toEqual([...Array(23).keys()])
  expect(encoder.poll).toHaveBeenCalledTimes(2)
  encode(30, 31)
  expect(await host.stop()).toEqual({ frames: 25, lastTimestampUs: 31, encoded: 7 })
})

test('a busy output holds packets back, and an abort does not wait for it', async () => {
  const { host, encoder, encode } = setUp(() => new Promise(() => {}))
  await host.start(profile)
  encode(1, 2)
  await vi.advanceTimersByTimeAsync(50)
  expect(encoder.poll).toHaveBeenCalledTimes(1)
  const stop = host.stop()
  expect(await host.abort()).toMatchObject({ frames: 0 })
  expect(await stop).toMatchObject({ frames: 0 })
})

test('frames reach the encoder until it is asked to stop', async () => {
  const { host, encoder, detach, show } = setUp()
  await host.start(profile)
  await show(1)
  await show(2, false)
  await host.stop()
  await show(3)
  expect(encoder.submit.mock.calls).toEqual([
    [{}, 1, true],
    [{}, 2, false],
  ])
  expect(detach).toHaveBeenCalled()
  expect([host.setVideoBitrateKbps?.(1), await host.start(profile)]).toEqual([false, { ready: true }])
})

test('only the first failure is told, and ends it', async () => {
  const { host, detach, onError, encode, show, encoder } = setUp()
  await host.start(profile)
  encode(5, 5)
  await vi.advanceTimersByTimeAsync(5)
  encoder.submit.mockRejectedValue(new Error('VIDEO_ENCODER_FAILED'))
  await show(1)
  expect(onError.mock.calls).toEqual([[expect.objectContaining({ code: 'VIDEO_ENCODER_TIMESTAMP_INVALID' })]])
  expect(detach).toHaveBeenCalled()
  await expect(host.stop()).rejects.toThrow('VIDEO_ENCODER_TIMESTAMP_INVALID')
  expect(await host.abort()).toMatchObject({ frames: 1 })
})

test.each([
  ['VIDEO_ENCODER_PROFILE_OVERLOAD', 'Кодировщик не выдержал выбранную частоту кадров.'],
  ['VIDEO_ENCODER_PROFILE_UNAVAILABLE', 'Компьютер не смог запустить кодировщик с выбранным профилем.'],
  ['VIDEO_ENCODER_PACKET_QUEUE_FULL', 'Видео закодировано, но получатель не успевает принимать пакеты.'],
])('%s is said in words', async (code, message) => {
  const { host, encoder } = setUp()
  encoder.prepare.mockRejectedValue(new Error(code))
  await expect(host.start(profile)).rejects.toMatchObject({ code, message })
})
