/*
 * Plays the decoder worker through its messages, with a fake decoder that answers at once and
 * keeps its status in a plain object. A file or a part that repeats is loaded as one long timeline
 * of rounds, so the tests move the raw player clock and check how status, seek and end are
 * translated between that clock and the file's. Others cover films that play from the plain file,
 * and the order of start, park and shutdown.
 */
import { expect, test, vi } from 'vitest'
import type { DecoderMessage, DecoderRequest, DecoderStart, DecoderStatus } from '#contracts/video/decoder-protocol.ts'
import { secondsOfRound } from './continuous-timeline.ts'
import { createDecoderWorker } from './decoder-worker.ts'

/**
 * 125 pictures at 25 per second make 5 seconds, which agrees with the duration; later tests change
 * some of these values to see which one counts.
 */
const clip: DecoderStart = {
  location: '/shows/заставка.MP4',
  width: 640,
  height: 360,
  position: 0,
  trimStart: 0,
  trimEnd: 5,
  duration: 5,
  frameCount: 125,
  frameRate: '25/1',
  loopProperties: { 'loop-file': 'inf' },
  sourceId: 'native-video:1',
  receiver: 'main',
  silent: false,
}

const NO_LOOP = { 'loop-file': 'no', 'ab-loop-count': '0' }
const PART = { 'ab-loop-count': 'inf', 'ab-loop-a': 2, 'ab-loop-b': 4, 'loop-file': 'no' }

/** A decoder that does everything at once, and a way to ask the worker and read its answer. */
function openWorker() {
  // Each change replaces this object, and the decoder hands out the current one through a
  // function; what the worker sets as a property therefore shows in the next status.
  let status = { contextReady: true, generation: 0, 'estimated-vf-fps': 25, duration: 5, error: '' } as DecoderStatus
  const set = (change: Partial<DecoderStatus>) => void (status = { ...status, ...change })
  const messages: DecoderMessage[] = []
  const decoder = {
    create: vi.fn(),
    status: () => status,
    load: vi.fn((_: string, width: number, height: number) =>
      set({ ready: true, parked: false, width, height, generation: status.generation + 1 }),
    ),
    property: vi.fn((name: string, value: unknown) => set({ [name]: value })),
    resize: vi.fn((width: number, height: number) => set({ width, height, generation: status.generation + 1 })),
    unload: () => set({ parked: true }),
    getFrameProviderHandle: () => 'provider',
    dispose: vi.fn(),
  }
  const publisher = { startPublisher: vi.fn(), stopPublisher: vi.fn(), publisherState: () => ({}) }
  const exit = vi.fn()
  const worker = createDecoderWorker({
    decoder,
    publisher,
    hasPicture: () => true,
    send: (message) => messages.push(message),
    exit,
  })
  let lastId = 0
  async function ask(request: DecoderRequest) {
    const id = ++lastId
    worker.receive({ ...request, id })
    const answered = () =>
      messages.find((message) => 'id' in message && message.id === id) as { value?: DecoderStatus; error?: Error }
    await vi.waitFor(() => expect(answered()).toBeDefined(), { interval: 1 })
    return answered()
  }
  return { worker, ask, set, decoder, publisher, messages, exit }
}

test('a whole file repeats as one long video whose clock still reads like the file', async () => {
  const { ask, set, decoder, worker } = openWorker()
  await ask({ type: 'start', ...clip })
  // The number before the path counts bytes, not letters: this path has 19 characters but 27
  // bytes, as each Cyrillic letter takes two in UTF-8.
  const input = `edl://!lyr_repeat;%${Buffer.byteLength(clip.location)}%${clip.location},0,5`
  expect(decoder.load.mock.calls).toEqual([[input, 640, 360, { end: 'none', silent: false }]])

  // Three whole rounds are over: 16.5 - 3 * 5 = 1.5. The long duration of the timeline is hidden
  // behind the 5 seconds of the file.
  set({ 'time-pos': 16.5, duration: 20_000 })
  const { value } = await ask({ type: 'status' })
  expect(value).toMatchObject({ 'time-pos': 1.5, duration: 5, continuousTimeline: true })

  // The round that began at 15 is played out, so the end becomes 20.
  await ask({ type: 'properties', values: { 'loop-file': 'no' } })
  expect(decoder.property).toHaveBeenLastCalledWith('options/end', '20')
  // A seek stays in the round that plays: 15 + 2 = 17.
  await ask({ type: 'seek', position: 2 })
  expect(decoder.property).toHaveBeenLastCalledWith('time-pos', 17)
  // A player that was opened at the last picture names the end, and says nothing more.
  for (const eofReached of [true, false]) {
    // 20 is a whole number of rounds and would read as 0; at the end it has to read as 5.
    set({ 'time-pos': 20, eofReached })
    expect((await ask({ type: 'status' })).value?.['time-pos']).toBe(5)
  }

  // From here on a part of the file repeats. It begins between two pictures, so that none of them is at its very edge.
  set({ 'time-pos': 18, eofReached: false })
  await ask({ type: 'properties', values: PART })
  const part = input.replace(',0,5', ',1.99,2')
  // 18 is second 3 of the file, which lies 3 - 1.99 = 1.01 into the part; the running film goes on
  // one picture later, at 1.01 + 0.04 = 1.05.
  expect(decoder.load).toHaveBeenLastCalledWith(part, 640, 360, { start: 1.05, end: 'none', silent: false })
  // The timeline itself repeats the part, so the player's own loop marks must stay unset.
  expect(decoder.property).not.toHaveBeenCalledWith('ab-loop-a', 2)
  // Three rounds of 2 seconds leave 1.01, and 1.99 + 1.01 = 3.
  set({ 'time-pos': 7.01 })
  expect((await ask({ type: 'status' })).value).toMatchObject({ 'time-pos': 3, duration: 5 })
  await ask({ type: 'seek', position: 2.5 })
  expect(decoder.property).toHaveBeenLastCalledWith('time-pos', 6.51)

  // It ends where the part ends, also when that begins with the file.
  await ask({ type: 'properties', values: { ...PART, 'ab-loop-a': 0 } })
  await ask({ type: 'properties', values: { 'loop-file': 'no', 'ab-loop-count': '0' } })
  set({ eofReached: true })
  expect((await ask({ type: 'status' })).value?.['time-pos']).toBe(4)
  worker.receive({ type: 'shutdown' })
})

test('a film that shall repeat no more just before it turns back ends with the round that it has begun to read', async () => {
  const { ask, set, decoder, worker } = openWorker()
  await ask({ type: 'start', ...clip })
  // Just 0.1 seconds before the turn at 15 the next round is already being read, so the end is 20
  // rather than 15.
  set({ 'time-pos': 14.9 })
  await ask({ type: 'properties', values: { 'loop-file': 'no' } })
  expect(decoder.property).toHaveBeenLastCalledWith('options/end', '20')
  worker.receive({ type: 'shutdown' })
})

test('of a video that plays forth and back the plain file plays', async () => {
  const { ask, decoder, worker } = openWorker()
  const request = { ...clip, settings: { pingPong: true } }
  await ask({ type: 'start', ...request })
  expect(decoder.load.mock.calls[0]?.[0]).toBe(request.location)
  expect(decoder.property).toHaveBeenLastCalledWith('loop-file', 'inf')

  // 10 lies beyond the file, so the seek is cut to the last picture: 5 - 1/25 = 4.96.
  await ask({ type: 'seek', position: 10 })
  expect(decoder.property).toHaveBeenLastCalledWith('time-pos', 4.96)
  worker.receive({ type: 'shutdown' })
})

// The round follows the pictures where their number is known: durations of 5.02 and 5.04 still
// give rounds of 5. In the third case the first picture stands at 0.04, and the timeline begins
// 0.01 before it, at 0.03.
test.each([
  ['has more sound than pictures', { duration: 5.02, trimEnd: 5.02 }, 0],
  ['does not tell how many pictures it has', { location: '/shows/a.mkv', frameCount: null }, 0],
  ['begins with its sound', { location: '/shows/a.mkv', duration: 5.04, trimEnd: 5.04, firstPicture: 0.04 }, 0.03],
])('a file that %s repeats without a stop too, also when it is told later', async (_, change, start) => {
  const { ask, set, decoder, worker } = openWorker()
  const request = { ...clip, ...change }
  const input = `edl://!lyr_repeat;%${Buffer.byteLength(request.location)}%${request.location},${start},5`
  // Whoever plays its sound apart has to begin anew with it.
  expect(secondsOfRound(request)).toBe(5)
  await ask({ type: 'start', ...request })
  expect(decoder.load.mock.calls.map(([file]) => file)).toEqual([input])
  await ask({ type: 'park' })

  await ask({ type: 'start', ...request, loopProperties: { 'loop-file': 'no' } })
  expect(decoder.load.mock.lastCall?.[0]).toBe(request.location)
  set({ paused: true, 'time-pos': 2 })
  await ask({ type: 'properties', values: { 'loop-file': 'inf' } })
  expect(decoder.load).toHaveBeenLastCalledWith(input, 640, 360, { start: 2 - start, end: 'none', silent: false })
  // Two rounds of 5 are over and the start is added back, as in 11.97 - 10 + 0.03 = 2.
  set({ 'time-pos': 12 - start })
  expect((await ask({ type: 'status' })).value).toMatchObject({ 'time-pos': 2, duration: request.duration })
  worker.receive({ type: 'shutdown' })
})

test('a film that plays once goes on to another end, from the file itself where its timeline ends before that', async () => {
  const { ask, set, decoder, worker } = openWorker()
  const end = (trimStart: number, trimEnd: number, values = NO_LOOP) =>
    ask({ type: 'properties', values, range: { trimStart, trimEnd } })
  await ask({ type: 'start', ...clip, loopProperties: NO_LOOP })
  await end(0, 3)
  expect(decoder.property).toHaveBeenCalledWith('options/end', '3')
  set({ 'time-pos': 3, eofReached: true })
  expect((await ask({ type: 'status' })).value?.['time-pos']).toBe(3)
  // Repeating 2 to 4 and then stopping leaves the timeline of the part loaded, which ends at 4. An
  // end of 4.5 is out of its reach, so the file is loaded at 1.99 + 1 = 2.99.
  await end(2, 4, PART)
  await end(2, 4)
  set({ 'time-pos': 1, eofReached: false, paused: true })
  await end(0, 4.5)
  expect(decoder.load).toHaveBeenLastCalledWith(clip.location, 640, 360, { start: 2.99, end: 4.5, silent: false })
  await end(0, 5)
  expect(decoder.property).toHaveBeenCalledWith('options/end', '5')
  worker.receive({ type: 'shutdown' })
})

test('a part without sound repeats without looking for it, at the place that the clock of its file gives it', async () => {
  const { ask, decoder, worker } = openWorker()
  // The clock of the file begins at 0.5, so second 2 stands at 2.5 and the part begins 0.01
  // earlier, at 2.49. The sound ends at 2, just where the part begins, hence silent.
  await ask({ type: 'start', ...clip, trimStart: 2, trimEnd: 4, clockStart: 0.5, soundEnd: 2, loopProperties: PART })
  const [input, , , options] = decoder.load.mock.lastCall as unknown[]
  expect(input).toMatch(/,2.49,2$/)
  expect(options).toMatchObject({ silent: true })
  worker.receive({ type: 'shutdown' })
})

test('a film that does not tell its length plays to its end, once it is told to play', async () => {
  const { ask, decoder, worker } = openWorker()
  // Without a duration and a picture count there is no round to lay out, so the plain file is
  // loaded although a loop is asked for.
  await ask({ type: 'start', ...clip, location: '/shows/a.mkv', duration: 0, trimEnd: 0, frameCount: null })
  expect(decoder.load).toHaveBeenLastCalledWith('/shows/a.mkv', 640, 360, { end: 'none', silent: false })
  expect(decoder.property.mock.calls.filter(([name]) => name === 'pause')).toEqual([['pause', true]])
  worker.receive({ type: 'shutdown' })
})

test.each([
  { measured: 5, read: 1 },
  { measured: 0, read: 5 },
])('a seek finds its place in a film that does not tell its length: $measured s measured, $read s read', async (film) => {
  const { ask, set, decoder, worker } = openWorker()
  await ask({ type: 'start', ...clip, loopProperties: NO_LOOP, location: '/shows/a.webm', duration: film.measured })
  set({ duration: film.read })
  // 4 must survive in both cases: a player that has read 1 second so far must not cut it, and
  // where nothing was measured the 5 seconds read leave room for it.
  await ask({ type: 'seek', position: 4 })
  expect(decoder.property).toHaveBeenLastCalledWith('time-pos', 4)
  worker.receive({ type: 'shutdown' })
})

test('a second start is refused until the first one is parked', async () => {
  const { ask, publisher, worker } = openWorker()
  await ask({ type: 'start', ...clip })
  const refusal = { code: 'NATIVE_VIDEO_WORKER_FAILED', message: 'Источник видео уже настроен.' }
  expect((await ask({ type: 'start', ...clip })).error).toEqual(refusal)
  expect(publisher.stopPublisher).not.toHaveBeenCalled()
  expect((await ask({ type: 'park' })).value).toEqual({ parked: true })
  expect(await ask({ type: 'start', ...clip })).toMatchObject({ type: 'started' })
  worker.receive({ type: 'shutdown' })
})

test('shutting down waits for nothing', async () => {
  const { worker, decoder, messages, exit } = openWorker()
  // A load that changes nothing leaves the start pending, as the status does not turn ready.
  decoder.load.mockImplementation(() => undefined)
  worker.receive({ type: 'start', id: 1, ...clip })
  await vi.waitFor(() => expect(decoder.load).toHaveBeenCalled())
  worker.receive({ type: 'shutdown' })
  expect(messages).toEqual([{ type: 'stopped' }])
  expect(exit).toHaveBeenCalledOnce()
  expect(decoder.dispose).toHaveBeenCalledOnce()
})
