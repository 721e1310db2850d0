import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { EncodedVideoMessage } from '#contracts/media/encoder-page-protocol.ts'
import { createMessageChannel } from '#platform/link/message-port.ts'
import type { MessagePort, PageNotices, Sender, StudioWindow } from '#platform/shell.ts'
import { createFinalVideoEncoderHost } from './final-video-encoder-host.ts'

const profile = { width: 1280, height: 720, fps: 30, videoBitrateKbps: 4000 }
const packet = { type: 'video', packet: new Uint8Array(9), timestampUs: 5, keyFrame: true } as const

/** A host and a page that says only what the test has it say. */
function setUp({ onPacket = (): unknown => true, beforeFrames = async () => {} } = {}) {
  const listeners = new Map<string, (sender: Sender, payload: unknown) => void>()
  const heard: unknown[] = []
  let port: MessagePort | undefined
  let gone: PageNotices['render-process-gone'] = () => {}
  let destroyed = false
  const page = {
    load: async () => {},
    isCrashed: () => false,
    on: (_name: string, listener: typeof gone) => (gone = listener),
    send(channel: string, _payload: unknown, [far]: readonly MessagePort[] = []) {
      heard.push(channel.split(':').at(-1))
      far?.on('message', (message) => heard.push(message))
      far?.start()
      port ??= far
    },
  }
  const window = { page, isDestroyed: () => destroyed, destroy: () => (destroyed = true) } as unknown as StudioWindow
  const createWindow = vi.fn(() => window)
  const detach = vi.fn()
  const attach = vi.fn(() => detach)
  const onError = vi.fn()
  const host = createFinalVideoEncoderHost({
    compositor: { attach },
    onPacket,
    onError,
    beforeFrames,
    createWindow,
    createMessageChannel,
    clock: () => ({ tickUs: 1, wallUs: 2 }),
    channels: {
      on(channel, listener) {
        listeners.set(channel.split(':').at(-1)!, listener)
        return () => {}
      },
    },
  })
  return {
    ...{ host, heard, attach, detach, onError, createWindow },
    isClosed: () => destroyed,
    gone: () => gone({ reason: 'crashed' }),
    async tell(name: string) {
      await vi.advanceTimersByTimeAsync(0)
      listeners.get(name)?.({ page: window.page, mainFrame: true }, undefined)
      await vi.advanceTimersByTimeAsync(0)
    },
    async post(message: EncodedVideoMessage) {
      port?.postMessage(message)
      await vi.advanceTimersByTimeAsync(0)
    },
  }
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a page encodes from its first word to its last', async () => {
  const { host, heard, attach, detach, tell, post, isClosed } = setUp()
  const start = host.start(profile)
  await tell('ready')
  expect(attach).not.toHaveBeenCalled()
  await tell('worker-ready')
  expect(await start).toEqual({ ready: true })
  await post(packet)
  host.requestKeyframe()
  const stop = host.stop()
  await tell('worker-stopped')
  await post({ type: 'video-stopped', frames: 1, lastTimestampUs: 5 })
  expect(await stop).toEqual({ frames: 1, lastTimestampUs: 5 })
  expect(heard).toEqual(['start', { type: 'video-ack', bytes: 9 }, { type: 'keyframe' }, 'stop'])
  expect([detach.mock.calls.length > 0, isClosed()]).toEqual([true, true])
})

test('a packet that is refused is not acknowledged, and ends it', async () => {
  const { host, heard, onError, tell, post } = setUp({ onPacket: () => false })
  void host.start(profile)
  await tell('ready')
  await tell('worker-ready')
  await post(packet)
  await post({ type: 'video-error', message: 'later' })
  expect(onError.mock.calls).toEqual([[expect.objectContaining({ code: 'VIDEO_ENCODER_SINK_REJECTED' })]])
  expect(heard).toEqual(['start'])
})

test('a stop before the worker is ready ends the start as well', async () => {
  const { host, tell, isClosed } = setUp()
  const start = expect(host.start(profile)).rejects.toThrow('VIDEO_ENCODER_STOPPED')
  await tell('ready')
  const stop = host.stop().catch(() => {})
  await tell('worker-ready')
  await tell('worker-stopped')
  await start
  await vi.advanceTimersByTimeAsync(15_000)
  await stop
  expect(isClosed()).toBe(true)
})

test.each([
  ['says nothing', 'VIDEO_ENCODER_TIMEOUT', () => vi.advanceTimersByTimeAsync(15_000)],
  ['dies', 'VIDEO_ENCODER_RENDERER_GONE', (gone: () => void) => gone()],
] as const)('a page that %s fails start and stop, and is closed', async (_what, code, happen) => {
  const silent = setUp()
  const start = expect(silent.host.start(profile)).rejects.toMatchObject({ code })
  await vi.advanceTimersByTimeAsync(0)
  await happen(silent.gone)
  await start

  const { host, tell, gone, isClosed } = setUp()
  void host.start(profile)
  await tell('ready')
  await tell('worker-ready')
  const stop = expect(host.stop()).rejects.toMatchObject({ code })
  await vi.advanceTimersByTimeAsync(0)
  await happen(gone)
  await stop
  expect(isClosed()).toBe(true)
})

test('a page that dies while the sound is still awaited has not started', async () => {
  let hearSound = () => {}
  const { host, attach, tell, gone } = setUp({ beforeFrames: () => new Promise((resolve) => (hearSound = resolve)) })
  const start = expect(host.start(profile)).rejects.toMatchObject({ code: 'VIDEO_ENCODER_RENDERER_GONE' })
  await tell('ready')
  await tell('worker-ready')
  gone()
  hearSound()
  await start
  expect(attach).not.toHaveBeenCalled()
})

test('HEVC is refused before a window opens', async () => {
  const { host, createWindow } = setUp()
  const refusal = { code: 'VIDEO_ENCODER_PROFILE_UNAVAILABLE' }
  await expect(host.start({ ...profile, videoCodec: 'hevc' })).rejects.toMatchObject(refusal)
  expect(createWindow).not.toHaveBeenCalled()
})
