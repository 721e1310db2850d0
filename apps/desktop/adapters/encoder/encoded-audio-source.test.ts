import { afterEach, expect, test, vi } from 'vitest'
import type { AudioSinkMessage, AudioSourceMessage } from '#contracts/media/audio-source-protocol.ts'
import { createMessageChannel } from '#platform/link/message-port.ts'
import type { Channels, MessagePort, Page, Sender } from '#platform/shell.ts'
import { createEncodedAudioSource } from './encoded-audio-source.ts'

const packet = (sequence: number): AudioSourceMessage => ({
  type: 'audio',
  destination: 'record',
  packet: new Uint8Array(7680),
  frames: 960,
  positionFrames: sequence * 960,
  timestampUs: 1000 + sequence * 20_000,
  sequence,
  sampleRate: 48_000,
  channels: 2,
})
const end = { type: 'stopped', destination: 'record', ok: true, cancelled: false, packets: 1, frames: 960 } as const

/** A source and the page that speaks to it. */
function setUp(onPacket: () => unknown = () => true) {
  let report: Parameters<Channels['on']>[1] = () => {}
  const answers: AudioSinkMessage[] = []
  let port: MessagePort | undefined
  const page = {
    isDestroyed: () => false,
    send(channel: string, request: { readonly sourceId: string }, [far]: readonly MessagePort[] = []) {
      sent.push([channel, request.sourceId])
      if (!far) return
      port = far
      far.on('message', (message) => answers.push(message as AudioSinkMessage))
      far.start()
    },
  } as unknown as Page
  const sent: (readonly [channel: string, sourceId: string])[] = []
  const onError = vi.fn()
  const source = createEncodedAudioSource({
    destination: 'record',
    onPacket,
    onError,
    createMessageChannel,
    getRenderer: () => page,
    channels: {
      on(_channel, listener) {
        report = listener
        return () => {}
      },
    },
  })
  const settle = () => new Promise((resolve) => setImmediate(resolve))
  return {
    source,
    sent,
    answers,
    onError,
    async say(...messages: readonly AudioSourceMessage[]) {
      await settle()
      for (const message of messages) port?.postMessage(message)
      await settle()
    },
    close: () => port?.close(),
    report: (sourceId: string, sender: Sender = { page, mainFrame: true }) => report(sender, { sourceId, message: 'lost' }),
  }
}

afterEach(() => void vi.useRealTimers())

test('packets are acknowledged in a row, whatever is taken first', async () => {
  const takes: (() => void)[] = []
  const { source, answers, say } = setUp(() => new Promise<void>((resolve) => takes.push(resolve)))
  const start = source.start()
  await say({ type: 'audio-credit-query' }, packet(0), packet(1))
  expect(await start).toEqual({ timestampUs: 1000 })
  takes[1]!()
  await say()
  expect(answers).toEqual([{ type: 'audio-ack', ok: true, sequence: -1 }])
  takes[0]!()
  await say()
  expect(answers.slice(1)).toEqual([{ type: 'audio-ack', ok: true, sequence: 1 }])
  const stop = source.stop()
  await say(end)
  expect(answers.at(-1)).toEqual({ type: 'stop' })
  expect(await stop).toMatchObject({ ok: true, frames: 960 })
  expect(source.stop()).toBe(stop)
})

test('a packet out of turn, or one that is refused, ends the sound', async () => {
  const gap = setUp()
  gap.source.start().catch(() => {})
  await gap.say(packet(0), packet(2), packet(3))
  expect(gap.answers).toEqual(Array(2).fill({ type: 'audio-ack', ok: false, message: 'AUDIO_PACKET_SEQUENCE_INVALID' }))
  expect(gap.onError).toHaveBeenCalledTimes(1)

  const refused = setUp(() => false)
  refused.source.start().catch(() => {})
  await refused.say(packet(0))
  await refused.say(end)
  expect(refused.onError.mock.calls).toEqual([[new Error('AUDIO_PACKET_NOT_ADMITTED')]])
  await expect(refused.source.stop()).rejects.toThrow('AUDIO_PACKET_NOT_ADMITTED')
})

test('only the page itself can report this source lost', async () => {
  const { source, sent, onError, report, say } = setUp()
  void source.start()
  await say(packet(0))
  const [[, sourceId]] = sent as [readonly [string, string]]
  report('another')
  report(sourceId, { page: {} as Page, mainFrame: true })
  expect(onError).not.toHaveBeenCalled()
  report(sourceId)
  expect(onError.mock.calls).toEqual([[expect.objectContaining({ message: 'lost' })]])
})

test('a page that goes away is missed at once', async () => {
  const { source, onError, close, say } = setUp()
  void source.start()
  await say(packet(0))
  close()
  await say()
  expect(onError.mock.calls).toEqual([[new Error('AUDIO_SOURCE_ENDED')]])
})

test('an abort ends a start that waits, without a word from the page', async () => {
  const { source, sent, onError, say } = setUp()
  const start = source.start()
  const outcome = expect(start).rejects.toThrow('AUDIO_SOURCE_CANCELLED')
  await say()
  expect(await source.abort()).toMatchObject({ ok: false, cancelled: true })
  await outcome
  expect(sent.map(([channel]) => channel)).toEqual(['lyr2:stream:audio-port', 'lyr2:stream:audio-abort'])
  expect(onError).not.toHaveBeenCalled()
})

test('a page that sends nothing fails the start', async () => {
  vi.useFakeTimers()
  const { source, onError } = setUp()
  const outcome = expect(source.start()).rejects.toThrow('AUDIO_SOURCE_READY_TIMEOUT')
  await vi.advanceTimersByTimeAsync(15_000)
  await outcome
  expect(onError).toHaveBeenCalledTimes(1)
})
