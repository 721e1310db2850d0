/*
 * Exercises the worker for application sound through its messages, with fake programs, ports and
 * time. `openWorker` begins a worker and returns `ask`, which sends a request under a new id and
 * looks for its answer, and `connect`, which hands over a port and says `ready` from the far end.
 * The tests start source `s` before they connect it. Its sound then goes in packets or, when the
 * programs can `carry` it and the page names a place, without them. `losses` gathers the reports
 * of sources that ended.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProcessAudioMessage, ProcessAudioRequest } from '#contracts/audio/process-audio-protocol.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { PcmPort } from '#ports/audio/process-audio.ts'
import { createProcessAudioWorker } from './process-audio-worker.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A port whose far end is the test. */
function createPort() {
  // Holds one listener for each event name, and a later one replaces an earlier. `close` calls the
  // `close` listener at once.
  const listeners = new Map<string, (message?: unknown) => void>()
  const port = {
    postMessage: vi.fn<(message: unknown) => void>(),
    start: vi.fn(),
    close: vi.fn(() => listeners.get('close')?.()),
    on: (name: string, listener: (message?: unknown) => void) => {
      listeners.set(name, listener)
      return () => undefined
    },
  }
  const packets = () => port.postMessage.mock.calls.map(([message]) => message as { readonly sequence: number })
  return { port: port as PcmPort & typeof port, packets, say: (message: object) => listeners.get('message')?.(message) }
}

/**
 * `change` replaces or removes single methods of the programs. `now` can be given so that the
 * clock leaps without the timers in between being fired.
 */
function openWorker(change: object = {}, now = () => performance.now()) {
  // Two frames in two channels of 4-byte floats make 2 × 2 × 4 = 16 bytes, which the packet test
  // expects as four samples.
  const piece = { frames: 2, pcmFloat32: new Uint8Array(16), position: 0, sampleRate: 48_000, droppedFrames: 0 }
  const programs = {
    list: () => [],
    describeProcess: vi.fn(),
    start: vi.fn(() => ({ ok: true })),
    setSuppressed: vi.fn(),
    update: vi.fn(),
    read: vi.fn(() => piece),
    stop: vi.fn(),
    ...change,
  }
  const messages: ProcessAudioMessage[] = []
  const exit = vi.fn()
  const worker = createProcessAudioWorker({
    programs,
    openScreen: () => {
      throw new Error('no screen')
    },
    openOwnership: () => ({ owner: async () => null, annotate: async (rows) => rows }),
    send: (message) => messages.push(message),
    exit,
    now,
  })
  worker.begin()
  let lastId = 0
  async function ask(request: ProcessAudioRequest, port?: PcmPort) {
    const id = `${++lastId}`
    void worker.receive({ ...request, id }, port && [port])
    // Advancing by 0 ms lets pending promises settle without moving the time. A request that gets
    // no answer then yields undefined instead of hanging the test.
    await vi.advanceTimersByTimeAsync(0)
    return messages.find((message) => 'id' in message && message.id === id)
  }
  const losses = () => messages.filter((message) => 'type' in message && message.type === 'source-error')
  async function connect(connectionId: string, ready: object = {}) {
    const far = createPort()
    const answer = ask({ type: 'connect', sourceId: 's', connectionId }, far.port)
    // A connection that succeeds is not answered.
    expect(await answer).toBeUndefined()
    far.say({ type: 'ready', ...ready })
    await vi.advanceTimersByTimeAsync(0)
    return far
  }
  return { programs, ask, connect, losses, exit, messages }
}

/**
 * `connect` names the same source id, so the two have to be kept alike.
 */
const START = { type: 'start', sourceId: 's', processes: [] } as const
const after = (milliseconds: number) => vi.advanceTimersByTimeAsync(milliseconds)

test('eight packets go out before the receiver has used one up, and a receiver that uses none is lost', async () => {
  const { ask, connect, losses, programs } = openWorker()
  await ask(START)
  const { packets, say } = await connect('first')
  // At one packet every 5 ms there would be time for about twenty, so eight shows the window at
  // work and not a lack of time.
  await after(100)
  expect(packets().map(({ sequence }) => sequence)).toEqual([1, 2, 3, 4, 5, 6, 7, 8])
  expect(packets()[0]).toEqual({
    type: 'pcm',
    sequence: 1,
    samples: new Float32Array(4),
    frames: 2,
    position: 0,
    sampleRate: 48_000,
    droppedFrames: 0,
  })
  say({ type: 'credit', sequence: 3 })
  // The same credit again must make no further room: nine packets in all, not ten.
  say({ type: 'credit', sequence: 3 })
  // 2490 ms after the credit the receiver still counts as present, and 30 ms later it does not, so
  // the limit lies between 2490 and 2520 ms.
  await after(2490)
  expect([packets().length, losses().length]).toEqual([9, 0])
  await after(30)
  const message = 'Получатель звука приложения перестал принимать данные.'
  expect(losses()).toEqual([
    { type: 'source-error', sourceId: 's', connectionId: 'first', message, retainedSuppression: false, reconnectable: false },
  ])
  expect(programs.stop).toHaveBeenCalledWith('s')
})

test('a program kept silent stays so without a receiver, and a new one goes on with the next packet', async () => {
  const { ask, connect, losses, programs } = openWorker()
  // With `keepSuppression` a receiver that goes away does not end the program: `stop` is not
  // called, and the loss is marked as reconnectable.
  await ask({ ...START, keepSuppression: true })
  const first = await connect('first')
  await after(10)
  first.say({ type: 'closed' })
  // The message and the closing port tell of the same end, and exactly one loss may come of them.
  first.port.close()
  expect(losses()).toMatchObject([{ connectionId: 'first', retainedSuppression: true, reconnectable: true }])
  expect(programs.stop).not.toHaveBeenCalled()
  expect(await ask({ type: 'reconnect', sourceId: 's' })).toMatchObject({ value: { ok: true, suppressionHeld: true } })
  const second = await connect('second')
  // A late word from the old port must not disturb the connection that has taken its place.
  first.say({ type: 'error', message: 'late' })
  await after(5)
  // The numbering runs on across receivers: had the first got two packets, the second would begin
  // with 3.
  expect(second.packets()[0]?.sequence).toBe(first.packets().length + 1)

  // A read that fails is not the same as a receiver that left: this loss is not reconnectable, and
  // the `reconnect` below is refused with a code of its own.
  programs.read.mockImplementation(() => {
    throw new Error('format')
  })
  await after(5)
  expect(losses()[1]).toMatchObject({ connectionId: 'second', message: 'format', reconnectable: false })
  const refusal = { code: 'PPTX_SUPPRESSION_REPREPARE_REQUIRED' }
  expect(await ask({ type: 'reconnect', sourceId: 's' })).toMatchObject({ value: null, error: refusal })
})

test('with the sound server a program kept silent is let go, so that it can be taken anew', async () => {
  const { ask, connect, losses, programs } = openWorker()
  await ask({ ...START, keepSuppression: true })
  await connect('first')
  // The source was started with `keepSuppression`, yet a failure with this code retains nothing
  // and stops the program.
  programs.read.mockImplementation(() => {
    throw codedError('SOUND_SERVER_LOST', 'Звуковой сервер перезапущен.')
  })
  await after(5)
  expect(losses()).toMatchObject([{ retainedSuppression: false }])
  expect(programs.stop).toHaveBeenCalledWith('s')
})

test('sound that goes its own way needs no packets, only a page that plays', async () => {
  let beats = 0
  const carry = vi.fn()
  const { ask, connect, losses, programs } = openWorker({ carry, letGo: vi.fn(), listening: () => ({ beats }) })
  await ask(START)
  const place = { path: '/dev/shm/sound', mark: 'm', lane: 1, claim: 2 }
  const { packets } = await connect('first', { place })
  expect(carry).toHaveBeenCalledWith('s', place)
  // A new beat each second keeps the source alive through these ten seconds.
  for (let second = 0; second < 10; ++second) {
    await after(1000)
    beats++
  }
  // One that the machine holds up for a while goes on afterwards.
  await after(20_000)
  expect([packets(), losses()]).toEqual([[], []])
  // With the 20 s before it, 31 s have gone by without a new beat, and now the source is given up.
  await after(11_000)
  expect(losses()).toHaveLength(1)
  expect(programs.read).not.toHaveBeenCalled()
})

test('nobody loses his sound because the machine slept', async () => {
  let time = 0
  const listening = () => ({ beats: 0 })
  const { ask, connect, losses } = openWorker({ carry: vi.fn(), letGo: vi.fn(), listening }, () => time + performance.now())
  await ask(START)
  await connect('first', { place: { path: '/dev/shm/sound', mark: 'm', lane: 1, claim: 2 } })
  await after(1000)
  // The clock leaps to eight hours between two looks. Counted as waiting, that would end the
  // source, since 31 s without a beat are enough in the test above.
  time = 8 * 3_600_000
  await after(1000)
  expect(losses()).toEqual([])
})

test('what can not be carried goes in packets', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  // Carrying is offered but throws, and within 5 ms a packet goes out all the same.
  const carry = () => {
    throw new Error('SOUND_LANE_INVALID')
  }
  const { ask, connect } = openWorker({ carry })
  await ask(START)
  const { packets } = await connect('first', { place: { path: '', mark: '', lane: 0, claim: 1 } })
  await after(5)
  expect(packets()).toHaveLength(1)
})

test('shutting down tells what would not end, and starts nothing more', async () => {
  const { ask, exit, programs } = openWorker()
  await ask(START)
  programs.stop.mockImplementation(() => {
    throw new Error('stuck')
  })
  // The request itself succeeds: what would not end is listed in its value, `error` stays null,
  // and the exit code is 1.
  expect(await ask({ type: 'shutdown' })).toMatchObject({ value: { ok: false, errors: ['stuck'] }, error: null })
  expect(exit).toHaveBeenCalledWith(1)
  expect(await ask(START)).toMatchObject({
    error: { code: 'PROCESS_AUDIO_FAILED', message: 'Звуковой процесс завершает работу.' },
  })
})

test('failures keep their codes, and what nobody knows is not answered', async () => {
  const { ask, programs } = openWorker({ setSuppressed: undefined })
  programs.start.mockImplementation(() => {
    throw codedError('AUDIO_PROCESS_NOT_READY', 'Приложение ещё не создало звуковой выход.')
  })
  expect(await ask(START)).toMatchObject({ error: { code: 'AUDIO_PROCESS_NOT_READY' } })
  // `start` would throw here as well, so the different code shows that a passive start is refused
  // before it is tried.
  expect(await ask({ ...START, passive: true })).toMatchObject({ error: { code: 'PROCESS_AUDIO_OBSERVATION_UNSUPPORTED' } })
  expect(await ask({ type: 'reconnect', sourceId: 's' })).toMatchObject({ error: { message: 'Источник уже отключён.' } })
  // Stopping a source that was never started counts as done.
  expect(await ask({ type: 'stop', sourceId: 'never' })).toMatchObject({ value: { ok: true } })
  // Plain objects inherit `toString`, so a lookup by type that did not keep to own keys would find
  // a function here.
  expect(await ask({ type: 'toString' } as never)).toBeUndefined()
})

test('a film plays on the outputs that its page names, comes back to one that was gone, and ends with its page', async () => {
  let isThere = false
  const roads = {
    carry: vi.fn(),
    letGo: vi.fn(),
    openRoad: vi.fn(async () => {
      // `isThere` decides both whether an output can be opened and whether an open one still
      // plays.
      if (!isThere) throw new Error('SOUND_OUTPUT_MISSING')
    }),
    roadPlays: () => isThere,
    setRoadGain: vi.fn(),
    closeRoad: vi.fn(),
    setPictureDelay: vi.fn(),
  }
  const { ask, connect } = openWorker(roads)
  await ask(START)
  const { port, say } = await connect('first', { place: { path: '/page', mark: 'm', lane: 1, claim: 5 } })
  const told = () => port.postMessage.mock.calls.flatMap(([message]) => ('plays' in (message as object) ? [message] : []))
  say({ type: 'road-open', road: 'hall', output: { title: 'Hall', twin: 1 } })
  // Half a second sees one attempt, and its failure is not told to the page. A further attempt has
  // to fall within the next 1000 ms, without a new request.
  await after(500)
  expect([roads.openRoad.mock.calls, told()]).toEqual([[['hall', 's', 'Hall', 1]], []])
  isThere = true
  await after(1000)
  say({ type: 'road-gain', road: 'hall', gain: 0.5, milliseconds: 15, after: 0 })
  // The output vanishes under an open road: the page hears false within 200 ms, and true again
  // once a later attempt succeeds.
  isThere = false
  await after(200)
  isThere = true
  await after(1200)
  expect(told().map((news) => (news as { plays: boolean }).plays)).toEqual([true, false, true])
  // The gain was passed on once, while the road played; coming back does not send it through
  // `setRoadGain` again.
  expect(roads.setRoadGain.mock.calls).toEqual([['hall', 0.5, 15, 0]])
  // The closing port alone has to end the road, with no message asking for it.
  port.close()
  expect(roads.closeRoad).toHaveBeenCalledWith('hall')
})
