import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { EncodedAudioPacket, EncodedVideoPacket } from '#contracts/media/encoded-packets.ts'
import type { MediaSourceRequest } from '#ports/media/media-source.ts'
import type { StreamFailure, StreamStatus } from '#ports/stream/stream-output.ts'
import { readReceived, startRtmpServer } from '../../../tests/rtmp-server.ts'
import { recordPackets } from '../media/recorded-packets.ts'
import { playPackets } from './test-packet-player.ts'
import { createTimestampedStreamOutputAdapter, type StreamOutputAdapterOptions } from './timestamped-stream-output-adapter.ts'
import type { StreamSinkOptions } from './timestamped-stream-sink.ts'

const destinationOf = (id: string, endpoint = `rtmp://${id}/app`) => ({
  id,
  name: id,
  enabled: true,
  endpoint,
  secretRef: `secure:${id}`,
  target: `${endpoint}/key-of-${id}`,
})
type Destination = ReturnType<typeof destinationOf>

const storeOf = (stored: readonly Destination[]) => ({
  publicState: vi.fn(),
  save: vi.fn(),
  resolve: async () => ({ destinations: stored }),
})

const logger = { warn: vi.fn() }

/** Keyed packets: a frame every 40 ms, each tenth a key frame; a sound packet every 20 ms. */
const DESCRIPTION = Uint8Array.of(1, 2, 3, 4, 5, 6, 7)
const frame = (timestampUs: number, keyFrame = false): EncodedVideoPacket => ({
  packet: new Uint8Array(100),
  timestampUs,
  keyFrame,
  ...(keyFrame && { decoderDescription: DESCRIPTION }),
})
const sound = (timestampUs: number, sequence = 0): EncodedAudioPacket => ({
  packet: new Uint8Array(960 * 8),
  timestampUs,
  frames: 960,
  positionFrames: sequence * 960,
  sequence,
  sampleRate: 48_000,
  channels: 2,
})

/** A server's connection that the test leads by hand. */
function createFakeSinks() {
  const opened: ReturnType<typeof create>[] = []
  function create(options: StreamSinkOptions) {
    const video: number[] = []
    const audio: { timestampUs: number; frames: number }[] = []
    let announce = () => {}
    const ready = new Promise<{ ready: true }>((resolve) => (announce = () => resolve({ ready: true })))
    const state = { pendingBytes: 0, outputTimeUs: 0, lastProgressAt: 0, refuses: false }
    return {
      id: options.id,
      options,
      state,
      video,
      audio,
      announce: () => announce(),
      fail: (code: string, message = code) => options.onError?.(codedError(code, message)),
      ready: () => ready,
      pushVideo: ({ timestampUs }: { timestampUs: number }) => !state.refuses && video.push(timestampUs) > 0,
      pushAudio: ({ timestampUs, frames = 0 }: { timestampUs: number; frames?: number }) =>
        audio.push({ timestampUs, frames }) > 0,
      stop: vi.fn(async () => ({ closed: true as const, expectedFrames: 0, finalFrameCount: 0 })),
      diagnostics: () => ({ ...state, mux: { lastVideoTimestampUs: (video.at(-1) ?? 0) - options.epochUs } }) as never,
    }
  }
  const createSink = (options: StreamSinkOptions) => {
    const sink = create(options)
    opened.push(sink)
    return sink
  }
  return { opened, createSink, of: (id: string) => opened.filter((sink) => sink.id === id).at(-1)! }
}

function openAdapter(stored: readonly Destination[], options: Partial<StreamOutputAdapterOptions> = {}) {
  const sinks = createFakeSinks()
  const source = {
    start: vi.fn(async () => ({ ready: true as const })),
    stop: vi.fn(async (): Promise<unknown> => undefined),
    abort: vi.fn(async () => {}),
    requestKeyframe: vi.fn(),
    setVideoBitrateKbps: vi.fn(() => true),
    diagnostics: () => ({}),
  }
  let media!: MediaSourceRequest
  const adapter = createTimestampedStreamOutputAdapter({
    ffmpegPath: () => 'ffmpeg',
    secretStore: storeOf(stored),
    mediaSourceFactory(request) {
      media = request
      return source
    },
    createSink: sinks.createSink,
    logger,
    ...options,
  })
  const failures: StreamFailure[] = []
  const statuses: StreamStatus[] = []
  adapter.subscribeFailures((failure) => failures.push(failure))
  adapter.subscribeStatus((status) => statuses.push(status))
  const send = async (...packets: readonly (EncodedVideoPacket | EncodedAudioPacket)[]) => {
    for (const packet of packets) {
      if ('keyFrame' in packet) media.onVideo(packet)
      else media.onAudio(packet)
    }
    await vi.advanceTimersByTimeAsync(0)
  }
  /** On air with every server reached. */
  async function goLive(epochUs = 0) {
    const preparing = adapter.prepare({ destinations: stored, programRevision: 1 })
    await vi.advanceTimersByTimeAsync(0)
    await send(frame(epochUs, true), sound(epochUs))
    const candidate = await preparing
    const committing = adapter.commit(candidate)
    await vi.advanceTimersByTimeAsync(0)
    for (const sink of sinks.opened) sink.announce()
    await committing
    return candidate
  }
  const readings = () => statuses.flatMap((status) => (status.type === 'network' ? [status.network] : []))
  return { adapter, sinks, source, failures, statuses, readings, send, goLive, getMedia: () => media }
}

describe('with servers led by hand', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  test('a server that fails is tried again after growing pauses, with the sound of its first picture; the others go on', async () => {
    const { adapter, sinks, source, failures, statuses, send, goLive } = openAdapter([destinationOf('a'), destinationOf('b')])
    await goLive()
    sinks.of('b').state.outputTimeUs = Number.POSITIVE_INFINITY
    for (const [failuresBefore, pause] of [1000, 2000, 4000, 8000, 16_000, 16_000].entries()) {
      sinks.of('a').fail('STREAM_DESTINATION_CLOSED', 'rtmp://a/app/key-of-a is gone')
      expect(adapter.diagnostics().sinks[0]).toMatchObject({ state: 'reconnecting', attempt: failuresBefore + 1 })
      await vi.advanceTimersByTimeAsync(pause - 1)
      expect(source.requestKeyframe).toHaveBeenCalledTimes(failuresBefore)
      await vi.advanceTimersByTimeAsync(1)
      expect(source.requestKeyframe).toHaveBeenCalledTimes(failuresBefore + 1)
      const at = (failuresBefore + 1) * 1_000_000
      await send(sound(at - 30_000), sound(at - 10_000), frame(at - 20_000), frame(at, true))
    }
    const again = sinks.of('a')
    expect(again.video).toEqual([6_000_000])
    expect(again.audio).toEqual([{ timestampUs: 6_000_000, frames: 480 }])
    again.announce()
    await vi.advanceTimersByTimeAsync(0)
    expect(statuses.at(-1)).toMatchObject({ type: 'destinationReady', destinationId: 'a', recovered: true, liveCount: 2 })
    expect(failures[0]).toMatchObject({ destinationId: 'a', allDisconnected: false, error: { message: '[АДРЕС СКРЫТ] is gone' } })
    expect(sinks.opened.filter(({ id }) => id === 'b')).toHaveLength(1)
    expect(sinks.of('b').video).toHaveLength(13)

    // Half a minute on air wipes out what was before.
    await vi.advanceTimersByTimeAsync(30_000)
    again.fail('STREAM_DESTINATION_CLOSED')
    expect(adapter.diagnostics().sinks[0]).toMatchObject({ attempt: 1 })
    await adapter.dispose()
  })

  test('the network is congested when no live server keeps up, three seconds long', async () => {
    const { adapter, sinks, failures, readings, goLive, send } = openAdapter([destinationOf('a'), destinationOf('b')])
    await goLive()
    const [a, b] = [sinks.of('a').state, sinks.of('b').state]
    const progress = () => void (a.lastProgressAt = b.lastProgressAt = Date.now())
    const readNext = async (seconds: number) => {
      const before = readings().length
      for (let second = 0; second < seconds; second += 1) {
        progress()
        await vi.advanceTimersByTimeAsync(1000)
      }
      return readings().slice(before)
    }
    expect(await readNext(2)).toEqual(['stable', 'stable'])
    a.pendingBytes = 262_144
    expect(await readNext(4)).toEqual(['mixed', 'mixed', 'mixed', 'mixed'])
    await send(frame(2_500_000))
    expect(await readNext(4)).toEqual(['mixed', 'mixed', 'congested', 'congested'])
    b.outputTimeUs = 1
    expect(await readNext(1)).toEqual(['mixed'])

    await vi.advanceTimersByTimeAsync(11_000)
    expect(failures).toMatchObject([{ destinationId: 'a', error: { code: 'STREAM_DESTINATION_STALLED' } }])
    // The other one goes on, and only its way counts.
    expect(readings().at(-1)).toBe('stable')
    // A full queue says the same at once; one of a server that was never reached says nothing.
    const before = readings().length
    sinks.of('b').fail('OUTPUT_QUEUE_LIMIT')
    expect(readings().slice(before)).toEqual(['congested'])
    await vi.advanceTimersByTimeAsync(1000)
    await send(frame(3_000_000, true))
    sinks.of('b').fail('OUTPUT_QUEUE_LIMIT')
    expect(readings().slice(before)).toEqual(['congested', 'mixed'])
    await adapter.dispose()
  })

  test('a network that is fast again is not called congested while it catches up', async () => {
    const { adapter, sinks, readings, goLive, send } = openAdapter([destinationOf('a')])
    await goLive()
    await send(frame(20_000_000))
    for (const sentSeconds of [0, 0, 0, 2, 4, 6]) {
      Object.assign(sinks.of('a').state, { lastProgressAt: Date.now(), outputTimeUs: sentSeconds * 1_000_000 })
      await vi.advanceTimersByTimeAsync(1000)
    }
    expect(readings()).toEqual(['mixed', 'mixed', 'congested', 'mixed', 'mixed', 'mixed'])
    await adapter.dispose()
  })

  test('a server that is reached again over a slow network is not thought to catch up with what the lost connection owed', async () => {
    const { adapter, sinks, readings, goLive, send } = openAdapter([destinationOf('a')])
    await goLive()
    await send(frame(20_000_000))
    await vi.advanceTimersByTimeAsync(1000)
    sinks.of('a').fail('STREAM_DESTINATION_CLOSED')
    await vi.advanceTimersByTimeAsync(1000)
    await send(frame(30_000_000, true), frame(33_000_000))
    sinks.of('a').announce()
    await vi.advanceTimersByTimeAsync(3000)
    expect(readings()).toEqual(['mixed', 'mixed', 'mixed', 'mixed', 'congested'])
    await adapter.dispose()
  })

  test('servers come and go while the stream runs', async () => {
    const stored = [destinationOf('a'), destinationOf('b')]
    const { adapter, sinks, source, goLive, send } = openAdapter(stored)
    await goLive()
    const [a, b] = [sinks.of('a'), sinks.of('b')]
    stored.splice(0, 2, { ...stored[0]!, name: 'New name' }, { ...stored[1]!, target: 'rtmp://b/app/new' }, destinationOf('c'))
    await adapter.updateDestinations(stored)
    expect([a.stop, b.stop, source.requestKeyframe].map((call) => call.mock.calls.length)).toEqual([0, 1, 1])
    await send(frame(40_000), frame(80_000, true))
    expect(sinks.opened.map(({ id, options }) => `${id} ${options.target}`).slice(2)).toEqual([
      'b rtmp://b/app/new',
      'c rtmp://c/app/key-of-c',
    ])
    await adapter.updateDestinations([stored[0]!])
    expect(adapter.diagnostics().sinks.map(({ id }) => id)).toEqual(['a'])
    await expect(adapter.updateDestinations([])).rejects.toThrow('STREAM_DESTINATION_REQUIRED')
    await adapter.dispose()
  })

  test('a new server that still lacks its key does not keep a running stream from beginning anew', async () => {
    const secretStore = storeOf([destinationOf('a')])
    const resolve = vi.spyOn(secretStore, 'resolve')
    const { adapter, sinks, goLive } = openAdapter([destinationOf('a')], { secretStore })
    await goLive()
    await adapter.stop()
    resolve.mockRejectedValue(new Error('STREAM_DESTINATION_CREDENTIALS_REQUIRED'))
    await goLive()
    expect(sinks.opened).toHaveLength(2)
    await adapter.dispose()
  })

  test.each([
    [true, undefined],
    [false, 'Не все площадки завершились штатно.'],
  ])('whether a server that ends badly was only being tried (%s) decides if the stop has failed', async (isTried, failure) => {
    const { adapter, sinks, goLive, send } = openAdapter([destinationOf('a'), destinationOf('b')])
    await goLive()
    if (isTried) {
      sinks.of('b').fail('STREAM_DESTINATION_CLOSED')
      await vi.advanceTimersByTimeAsync(1000)
      await send(frame(1_000_000, true))
    }
    sinks.of('b').stop.mockRejectedValueOnce(codedError('STREAM_FORCED_CLOSE', 'closed'))
    const message = await adapter.stop().catch((error: Error) => error.message)
    expect(message).toBe(failure)
    expect(adapter.diagnostics().lastStop?.sinks).toMatchObject([{ id: 'a' }, { id: 'b', errorCode: 'STREAM_FORCED_CLOSE' }])
  })

  test('a stop during the preparation leaves nothing behind, and the next stream begins', async () => {
    const { adapter, source, goLive } = openAdapter([destinationOf('a')])
    const preparing = adapter.prepare({ destinations: [destinationOf('a')], programRevision: 1 })
    await expect(adapter.prepare({})).rejects.toThrow('STREAM_OUTPUT_ALREADY_ACTIVE')
    const cancelled = expect(preparing).rejects.toThrow('Подготовка трансляции отменена.')
    await vi.advanceTimersByTimeAsync(0)
    await adapter.stop()
    await cancelled
    expect(source.abort).toHaveBeenCalledOnce()
    expect(adapter.diagnostics()).toMatchObject({ active: false, preparing: false, sinks: [] })

    const candidate = await goLive()
    await expect(adapter.commit(candidate)).rejects.toThrow('STREAM_CANDIDATE_STALE')
    const stopping = adapter.stop()
    expect(adapter.stop(candidate)).toBe(stopping)
    await stopping
    await adapter.stop()
  })

  test('a source that fails ends the preparation, or is told of when on air', async () => {
    const { adapter, failures, source, goLive, getMedia } = openAdapter([destinationOf('a')])
    const preparing = adapter.prepare({ destinations: [destinationOf('a')], programRevision: 1 })
    const failed = expect(preparing).rejects.toMatchObject({ code: 'VIDEO_ENCODER_PROFILE_UNAVAILABLE' })
    await vi.advanceTimersByTimeAsync(0)
    getMedia().onError(codedError('VIDEO_ENCODER_PROFILE_UNAVAILABLE', 'no'))
    await failed
    await goLive()
    getMedia().onError(codedError('AUDIO_SOURCE_ENDED', 'gone'))
    expect(failures).toMatchObject([{ type: 'sessionFailed', error: { code: 'AUDIO_SOURCE_ENDED', message: 'gone' } }])
    source.stop.mockRejectedValueOnce(new Error('late'))
    await expect(adapter.stop()).rejects.toThrow('Не все площадки завершились штатно.')
    expect(source.abort).toHaveBeenCalledTimes(2)
  })

  test.each([
    [[destinationOf('a'), destinationOf('b')], [destinationOf('a')], 'STREAM_DESTINATION_CREDENTIALS_REQUIRED'],
    [[{ ...destinationOf('a'), enabled: false }], [], 'STREAM_DESTINATION_REQUIRED'],
    [
      Array.from({ length: 17 }, (_, index) => destinationOf(`d${index}`)),
      Array.from({ length: 17 }, (_, index) => destinationOf(`d${index}`)),
      'STREAM_DESTINATION_LIMIT',
    ],
  ])('servers %# can not be streamed to', async (destinations, stored, refusal) => {
    const { adapter, source } = openAdapter(stored)
    await expect(adapter.prepare({ destinations, programRevision: 1 })).rejects.toThrow(refusal)
    expect(source.start).not.toHaveBeenCalled()
  })
})

test('one real server dies and returns: the other misses nothing, and the first is live again', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'lyr-stream-'))
  afterAll(() => rmSync(folder, { recursive: true, force: true }))
  await using steady = await startRtmpServer(folder)
  await using shaky = await startRtmpServer(folder)
  const stored = [destinationOf('steady', steady.endpoint), destinationOf('shaky', shaky.endpoint)]
  const adapter = createTimestampedStreamOutputAdapter({
    ffmpegPath: () => 'ffmpeg',
    secretStore: storeOf(stored),
    mediaSourceFactory: playPackets(await recordPackets(60)),
    logger,
  })
  const stateOf = (index: number) => () => adapter.diagnostics().sinks[index]?.state
  await adapter.commit(await adapter.prepare({ destinations: stored, programRevision: 1 }))
  await vi.waitFor(() => expect([stateOf(0)(), stateOf(1)()]).toEqual(['live', 'live']))
  await shaky.kill()
  await vi.waitFor(() => expect(stateOf(1)()).toBe('reconnecting'))
  await shaky.start()
  await vi.waitFor(() => expect(stateOf(1)()).toBe('live'))
  const received = [steady.streamEnd(), shaky.streamEnd()]
  await adapter.stop()
  await Promise.all(received)

  const { frames } = await readReceived(steady.files()[0]!)
  expect(adapter.diagnostics().lastStop?.sinks[0]).toMatchObject({ finalFrameCount: frames.length, exitCode: 0 })
  const gaps = frames.slice(1).map((time, index) => time - frames[index]!)
  expect(Math.max(...gaps)).toBeLessThan(0.05)
  expect((await readReceived(shaky.files().at(-2)!)).frames.length).toBeGreaterThan(0)
})
