import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { StreamLineStatus, StreamOutputEvent } from '#contracts/stream/stream-output-snapshot.ts'
import { normalizeStreamProfile } from '#contracts/stream/stream-profile.ts'
import type { NetworkReading, StreamFailure, StreamOutputPort, StreamStatus } from '#ports/stream/stream-output.ts'
import { createOutputCommandRouter } from '../media/output-command-router.ts'
import { createStreamOutputCoordinator, isStreamRunning } from './stream-output-coordinator.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const destinations = ['a', 'b'].map((id) => ({ id, name: id, enabled: true, endpoint: 'rtmp://host/app', secretRef: 's' }))
const profile = normalizeStreamProfile({ fps: 60 })
const scene = {
  programRevision: 0,
  programPresentation: null,
  frameReference: { sourceId: 'stream-program', revision: 3, materialId: null } as const,
}

/** An output that the test leads by hand, behind the router that pages use. */
function openStream({ settings = { profile, destinations }, beforeStart = () => {} } = {}) {
  let failed: (failure: StreamFailure) => void = () => {}
  let told: (status: StreamStatus) => void = () => {}
  let generation = 0
  const line = (id: string, state: StreamLineStatus['state'] = 'live', error = ''): StreamLineStatus => ({
    id,
    state,
    error,
    attempt: 0,
    retryAt: 0,
  })
  const output = {
    sinks: [line('a'), line('b')],
    configure: vi.fn(),
    prepare: vi.fn<StreamOutputPort['prepare']>(async () => ({
      sessionId: `s${(generation += 1)}`,
      generation,
      programRevision: 3,
    })),
    commit: vi.fn<StreamOutputPort['commit']>(async () => {}),
    stop: vi.fn<StreamOutputPort['stop']>(async () => {}),
    cancelPending: vi.fn<StreamOutputPort['cancelPending']>(async () => {}),
    updateDestinations: vi.fn<StreamOutputPort['updateDestinations']>(async () => {}),
    setVideoBitrateKbps: vi.fn<StreamOutputPort['setVideoBitrateKbps']>(async () => true),
    subscribeFailures: (listener: typeof failed) => ((failed = listener), () => {}),
    subscribeStatus: (listener: typeof told) => ((told = listener), () => {}),
    diagnostics: () => ({ active: true, preparing: false, sinks: output.sinks }),
  }
  const coordinator = createStreamOutputCoordinator({ adapter: output, getScene: () => scene })
  const events: StreamOutputEvent[] = []
  coordinator.subscribe((event) => events.push(event))
  const handle = createOutputCommandRouter({
    output: 'stream',
    coordinator,
    isRunning: isStreamRunning,
    interrupt() {
      coordinator.cancelRecovery()
      return output.cancelPending()
    },
    readSettings: async () => settings,
    getScene: () => scene,
    beforeStart,
  })
  const sessionId = () => `s${generation}`
  return {
    coordinator,
    output,
    handle,
    line,
    /** The names of what happened since the last look. */
    news: () =>
      events.splice(0).map(({ type, ...more }) => [type.slice(7, -3), 'reason' in more && more.reason].filter(Boolean).join(' ')),
    fail: (failure: object) => failed({ sessionId: sessionId(), ...failure } as StreamFailure),
    tell: (status: object) => told({ sessionId: sessionId(), ...status } as StreamStatus),
    async read(network: NetworkReading, seconds = 1) {
      for (let second = 0; second < seconds; second += 1) {
        told({ sessionId: sessionId(), type: 'network', network })
        await vi.advanceTimersByTimeAsync(1000)
      }
    },
    quality() {
      const { activeProfile, qualityReason } = coordinator.snapshot()
      return `${activeProfile?.height}p${activeProfile?.fps} ${activeProfile?.videoBitrateKbps} ${qualityReason}`
    },
  }
}

const START = { type: 'stream.start.v1' }
const STOP = { type: 'stream.stop.v1' }

test('one press of the button puts the stored settings and the program on air, another takes them off', async () => {
  const { handle, output, news } = openStream()
  const [first, second] = [handle(START), handle(START)]
  expect(second).toBe(first)
  const live = await first
  expect(live).toMatchObject({ state: 'live', activeProfile: profile, lastError: '', startedAt: Date.now() })
  expect(live.destinations[0]).toEqual({ id: 'a', name: 'a', enabled: true, endpointConfigured: true, secretConfigured: true })
  expect(output.prepare.mock.calls).toMatchObject([[{ profile, destinations, programRevision: 3 }]])
  expect(news()).toEqual(['configured', 'connecting', 'live'])
  expect(await handle(START)).toMatchObject({ state: 'live' })
  expect(await handle(STOP)).toMatchObject({ state: 'stopped', activeProfile: null, startedAt: 0 })
  expect(await handle(STOP)).toMatchObject({ state: 'stopped' })
  expect(news()).toEqual(['stopping', 'stopped', 'stopped'])
})

test('a stop overtakes a start that hangs, and a start right behind it begins anew', async () => {
  const { handle, output, news } = openStream()
  let giveUp = (_error: Error) => {}
  output.prepare.mockImplementationOnce(() => new Promise((_, reject) => (giveUp = reject)))
  output.cancelPending.mockImplementationOnce(async () => giveUp(codedError('STREAM_PREPARATION_CANCELLED', 'x')))
  const starting = handle(START)
  await vi.advanceTimersByTimeAsync(5000)
  const [stopped, again] = [handle(STOP), handle(START)]
  expect(await starting).toMatchObject({ lastError: '' })
  expect(await stopped).toMatchObject({ state: 'stopped' })
  expect(await again).toMatchObject({ state: 'live' })
  expect(news()).toEqual(['configured', 'connecting', 'stopping', 'stopped', 'configured', 'connecting', 'live'])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(output.prepare).toHaveBeenCalledTimes(2)
})

test('a stream that can not begin is tried until a stop', async () => {
  const { handle, output } = openStream()
  output.prepare.mockRejectedValue(codedError('FINAL_COMPOSITION_UNAVAILABLE', 'no picture'))
  expect(await handle(START)).toMatchObject({ state: 'reconnecting', lastError: 'no picture' })
  for (const [attempt, pause] of [1000, 2000, 4000, 8000, 16_000, 16_000].entries()) {
    await vi.advanceTimersByTimeAsync(pause - 1)
    expect(output.prepare).toHaveBeenCalledTimes(attempt + 1)
    await vi.advanceTimersByTimeAsync(1)
  }
  await handle(STOP)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(output.prepare).toHaveBeenCalledTimes(7)
})

test('servers that fail and come back are told of, and only the last one takes the stream off air', async () => {
  const { handle, output, line, news, fail, tell, coordinator } = openStream()
  const { startedAt } = await handle(START)
  news()
  const lost = { type: 'destinationFailed', error: { message: 'gone' } }
  output.sinks = [line('a', 'reconnecting', 'gone'), line('b')]
  fail({ ...lost, destinationId: 'a', allDisconnected: false })
  expect(coordinator.snapshot()).toMatchObject({ state: 'live', lastError: 'a: gone' })
  fail({ ...lost, destinationId: 'b', allDisconnected: true })
  fail({ ...lost, sessionId: 'older', destinationId: 'b', allDisconnected: true })
  expect(coordinator.snapshot().state).toBe('reconnecting')
  expect(news()).toEqual(['destination.failed a: gone', 'reconnecting b: gone', 'destination.failed b: gone'])
  await vi.advanceTimersByTimeAsync(5000)
  tell({ type: 'destinationReady', destinationId: 'b', recovered: true, liveCount: 1 })
  expect(coordinator.snapshot()).toMatchObject({ state: 'live', lastError: 'a: gone', startedAt })
  output.sinks = [line('a'), line('b')]
  tell({ type: 'destinationReady', destinationId: 'a', recovered: true, liveCount: 2 })
  expect(coordinator.snapshot().lastError).toBe('')
  expect(news()).toEqual(['destination.recovered', 'destination.recovered'])
  expect(output.prepare).toHaveBeenCalledOnce()
})

test('servers of which none is reached are waited for', async () => {
  const { handle, output, line, tell } = openStream()
  output.sinks = [line('a', 'connecting'), line('b', 'reconnecting', 'refused')]
  expect(await handle(START)).toMatchObject({ state: 'reconnecting', lastError: 'b: refused', startedAt: 0 })
  output.sinks = [line('a'), line('b')]
  tell({ type: 'destinationReady', destinationId: 'a', recovered: false, liveCount: 1 })
  expect(await handle({ type: 'stream.reconnect.v1' })).toMatchObject({ state: 'live' })
  expect(output.stop).toHaveBeenCalledOnce()
})

test('a slow network lowers the bit rate while the stream runs, and gives it back', async () => {
  const { handle, output, news, read, quality } = openStream()
  await handle(START)
  news()
  await read('mixed', 30)
  expect(quality()).toBe('1080p60 6000 null')
  await read('congested')
  expect(quality()).toBe('1080p60 4700 network')
  await read('congested', 6)
  expect(quality()).toBe('1080p60 4700 network')
  await read('congested')
  expect(quality()).toBe('1080p60 3650 network')
  expect(news()).toEqual(['quality.changed network', 'quality.changed network'])
  await read('stable', 30)
  await read('mixed')
  await read('stable', 30)
  expect(quality()).toBe('1080p60 3650 network')
  await read('stable', 64)
  expect(quality()).toBe('1080p60 6000 null')
  expect(output.prepare).toHaveBeenCalledOnce()
})

test('the format changes with a new session; one that fails gives way to the one before', async () => {
  const { handle, output, news, read, quality } = openStream()
  output.setVideoBitrateKbps.mockResolvedValue(false)
  await handle(START)
  news()
  await read('congested', 36)
  expect(quality()).toBe('1080p30 2000 network')
  expect(news().slice(-3)).toEqual(['reconnecting network', 'live', 'quality.changed network'])
  output.prepare.mockRejectedValueOnce(new Error('too much'))
  await read('stable', 122)
  expect(quality()).toBe('1080p30 2000 network')
  await read('stable', 235)
  expect(quality()).toBe('1080p30 2000 network')
  await read('stable', 10)
  expect(quality()).toBe('1080p60 6000 null')
})

test('a lower quality is told of also when its first session could not begin', async () => {
  const { handle, output, read, quality } = openStream()
  output.setVideoBitrateKbps.mockResolvedValue(false)
  await handle(START)
  output.prepare.mockRejectedValueOnce(new Error('busy'))
  await read('congested')
  expect(quality()).toBe('1080p60 4700 network')
})

test('an encoder that can not keep up gets less to do', async () => {
  const { handle, fail, quality, output, coordinator } = openStream()
  await handle(START)
  fail({ type: 'sessionFailed', error: { code: 'VIDEO_ENCODER_PROFILE_OVERLOAD', message: 'too slow' } })
  await vi.advanceTimersByTimeAsync(0)
  expect(coordinator.snapshot()).toMatchObject({ state: 'reconnecting', lastError: 'too slow' })
  await vi.advanceTimersByTimeAsync(1000)
  expect([quality(), coordinator.snapshot().state]).toEqual(['1080p30 3300 encoder', 'live'])
  expect(output.prepare.mock.lastCall?.[0].profile).toMatchObject({ fps: 30, videoBitrateKbps: 3300 })
})

test('a format that the machine can not keep up with interrupts the stream ever more seldom', async () => {
  const { handle, fail, quality, read } = openStream()
  await handle(START)
  for (const [pause, lasts] of [
    [120, 10],
    [240, 500],
    [120, 10],
  ] as const) {
    fail({ type: 'sessionFailed', error: { code: 'VIDEO_ENCODER_PROFILE_OVERLOAD', message: 'too slow' } })
    await vi.advanceTimersByTimeAsync(1000)
    await read('stable', pause)
    expect(quality()).toBe('1080p30 3300 encoder')
    await read('stable', 1 + lasts)
    expect(quality()).toBe('1080p60 6000 null')
  }
})

test('a stop that fails says so, and the next one ends it', async () => {
  const { handle, output, coordinator } = openStream()
  await handle(START)
  output.stop.mockRejectedValueOnce(new Error('Не все площадки завершились штатно.'))
  await expect(handle(STOP)).rejects.toThrow('Не все площадки')
  expect(coordinator.snapshot()).toMatchObject({ state: 'degraded', lastError: 'Не все площадки завершились штатно.' })
  expect(await handle(STOP)).toMatchObject({ state: 'stopped', lastError: '' })
})

test.each([
  ['no server', { settings: { profile, destinations: [] } }, 'STREAM_DESTINATION_REQUIRED'],
  ['no free decoder', { beforeStart: () => Promise.reject(new Error('wait')) }, 'wait'],
])('with %s nothing begins', async (_name, options, refusal) => {
  const { handle, output } = openStream(options as never)
  await expect(handle(START)).rejects.toThrow(refusal)
  expect(output.prepare).not.toHaveBeenCalled()
})
