import { expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { CompletedRecording, RecordingResult } from '#contracts/record/record-output-snapshot.ts'
import { normalizeRecordProfile } from '#contracts/record/record-profile.ts'
import type { RecordCandidate, RecordFailure, RecordOutputPort } from '#ports/record/record-output.ts'
import { createOutputCommandRouter } from '../media/output-command-router.ts'
import { createRecordOutputCoordinator } from './record-output-coordinator.ts'

const settings = { directory: '/recordings', profile: normalizeRecordProfile() }
const part = (generation: number): RecordingResult => ({
  path: `/recordings/${generation}.mkv`,
  container: 'mkv',
  generation,
  epochUs: 0,
})

/** An output that the test leads by hand, behind the router that pages use. */
function openRecorder() {
  let failed: (failure: RecordFailure) => void = () => {}
  let generation = 0
  const candidate = (): RecordCandidate => ({
    ...settings,
    sessionId: 's1',
    generation: (generation += 1),
    epochUs: 0,
    programRevision: 3,
  })
  const output = {
    configure: vi.fn(),
    prepare: vi.fn<RecordOutputPort['prepare']>(async () => candidate()),
    commit: vi.fn<RecordOutputPort['commit']>(async () => true),
    stop: vi.fn<RecordOutputPort['stop']>(async (): Promise<CompletedRecording> => part(generation)),
    segment: vi.fn<RecordOutputPort['segment']>(),
    cancelPending: vi.fn<RecordOutputPort['cancelPending']>(async () => {}),
    subscribeFailures: (listener: typeof failed) => ((failed = listener), () => {}),
    diagnostics: vi.fn<RecordOutputPort['diagnostics']>(() => ({})),
  }
  const coordinator = createRecordOutputCoordinator({ adapter: output })
  const events: string[] = []
  coordinator.subscribe(({ type }) => events.push(type.slice(7, -3)))
  const handle = createOutputCommandRouter({
    output: 'record',
    coordinator,
    isRunning: ({ state }) => state === 'recording',
    interrupt: output.cancelPending,
    readSettings: async () => settings,
    getScene: () => ({ programRevision: 3, programPresentation: { kind: 'image' }, frameReference: null }),
  })
  return {
    coordinator,
    output,
    candidate,
    run: (verb: string) => handle({ type: `record.${verb}.v1` }),
    news: () => events.splice(0),
    fail: (sessionId: string) =>
      failed({ type: 'recordingFailed', sessionId, error: { code: 'AUDIO_SOURCE_ENDED', message: 'Нет звука.' } }),
  }
}

test('two starts make one recording, and its result stays until the next', async () => {
  const { output, run, news } = openRecorder()
  const [first, second] = await Promise.all([run('start'), run('start')])
  expect([first.state, second.state, output.prepare.mock.calls.length]).toEqual(['recording', 'recording', 1])
  expect(await run('stop')).toMatchObject({ state: 'completed', lastResult: part(1), lastError: '' })
  expect(news()).toEqual(['configured', 'preparing', 'started', 'finalizing', 'completed'])
})

test('a recording that lacks frames says so while it runs, and no longer when they come again', async () => {
  vi.useFakeTimers()
  try {
    const { coordinator, output, run } = openRecorder()
    let videoPackets = 0
    output.diagnostics.mockImplementation(() => ({ videoPackets }))
    await run('start')
    const errors: string[] = []
    for (const frames of [300, 240, 300, 0]) {
      videoPackets += frames
      vi.advanceTimersByTime(10_000)
      errors.push(coordinator.snapshot().lastError)
    }
    expect(errors).toEqual(['', 'RECORD_FRAMES_LOST', '', 'RECORD_FRAMES_LOST'])
    expect(await run('stop')).toMatchObject({ state: 'completed', lastError: '' })
  } finally {
    vi.useRealTimers()
  }
})

test('a recording goes on in another file before its disk takes no more of the first', async () => {
  vi.useFakeTimers()
  try {
    const { coordinator, output, run, candidate, news } = openRecorder()
    await run('start')
    news()
    output.diagnostics.mockReturnValueOnce({ isFileNearlyFull: true })
    output.segment.mockImplementation(async () => ({ candidate: candidate(), completion: Promise.resolve(part(1)) }))
    await vi.advanceTimersByTimeAsync(20_000)
    expect(news()).toEqual(['segmented', 'segment.completed'])
    expect(coordinator.snapshot()).toMatchObject({ state: 'recording', lastResult: part(1) })
  } finally {
    vi.useRealTimers()
  }
})

test('a stop ends what is still being prepared, without a word of failure', async () => {
  const { output, run, news } = openRecorder()
  output.prepare.mockImplementation(
    () =>
      new Promise((_, reject) => {
        output.cancelPending.mockImplementation(async () => reject(codedError('RECORD_PREPARATION_CANCELLED', 'Отменено.')))
      }),
  )
  const start = run('start')
  await vi.waitFor(() => expect(output.prepare).toHaveBeenCalled())
  const stop = run('stop')
  expect(await start).toMatchObject({ state: 'configured', lastError: '' })
  expect(await stop).toMatchObject({ state: 'completed', lastResult: null })
  expect(news()).toEqual(['configured', 'preparing', 'cancelled', 'completed'])
})

test('a recording that breaks is finished by itself and says why; the next one begins as if nothing had been', async () => {
  const { coordinator, output, run, fail } = openRecorder()
  await run('start')
  output.stop.mockRejectedValueOnce(Object.assign(new Error('Нет звука.'), { completed: [part(1), part(2)] }))
  fail('an earlier one')
  fail('s1')
  await vi.waitFor(() => expect(coordinator.snapshot().state).toBe('failed'))
  expect(output.stop).toHaveBeenCalledTimes(1)
  expect(await run('stop')).toMatchObject({ state: 'failed', lastError: 'Нет звука.', lastResult: part(2) })
  expect(await run('start')).toMatchObject({ state: 'recording', lastError: '', lastResult: null })
})

test('what broke off does not hold up the next recording, and how each ended is told while that runs', async () => {
  const { coordinator, output, run, fail } = openRecorder()
  await run('start')
  let finish = (_error: object) => {}
  output.stop.mockReturnValueOnce(new Promise((_, reject) => (finish = reject)))
  fail('s1')
  expect(coordinator.snapshot()).toMatchObject({ state: 'failed', lastError: 'Нет звука.', brokenOff: [] })
  expect(await run('start')).toMatchObject({ state: 'recording', lastError: '' })
  fail('s1')
  await run('start')
  finish(Object.assign(new Error('Нет звука.'), { completed: [part(1)] }))
  const endings = [part(2), part(1)].map(({ path }) => ({ files: [path], unfinished: '' }))
  await vi.waitFor(() => expect(coordinator.snapshot().brokenOff).toEqual(endings))
  expect(coordinator.snapshot()).toMatchObject({ state: 'recording', lastError: '', lastResult: null })
  expect(await run('stop')).toMatchObject({ state: 'completed', lastResult: part(3), brokenOff: [] })
})

test('a stop that fails still names the files that are finished', async () => {
  const { output, run } = openRecorder()
  await run('start')
  output.stop.mockRejectedValueOnce(Object.assign(new Error('Нет звука.'), { completed: [part(1), part(2)] }))
  const brokenOff = [{ files: [part(1).path, part(2).path], unfinished: '' }]
  expect(await run('stop')).toMatchObject({ state: 'failed', lastError: 'Нет звука.', brokenOff })
})

test('parts may be finished in any order: the newest one counts, and none of an earlier recording', async () => {
  const { coordinator, output, candidate, run, news } = openRecorder()
  await run('start')
  const finish: ((result: RecordingResult) => void)[] = []
  output.segment.mockImplementation(async () => {
    const completion = new Promise<RecordingResult>((resolve) => finish.push(resolve))
    return { candidate: candidate(), completion }
  })
  for (let cut = 0; cut < 3; ++cut) await run('segment')
  finish[1]?.(part(2))
  finish[0]?.(part(1))
  await vi.waitFor(() => expect(news().filter((name) => name === 'segment.completed')).toHaveLength(2))
  expect(coordinator.snapshot().lastResult).toEqual(part(2))
  await run('stop')
  await run('start')
  finish[2]?.(part(3))
  await Promise.resolve()
  expect(coordinator.snapshot()).toMatchObject({ state: 'recording', lastResult: null })
})

test.each([
  ['segment', 'RECORD_NOT_ACTIVE'],
  ['configure', 'RECORD_DIRECTORY_REQUIRED'],
])('"%s" without a recording and without a folder is refused', async (verb, code) => {
  const { coordinator, run } = openRecorder()
  await expect(run(verb)).rejects.toThrow(code)
  expect(coordinator.snapshot().state).toBe('idle')
})
