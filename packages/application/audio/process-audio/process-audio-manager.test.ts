import { expect, onTestFinished, test, vi } from 'vitest'
import type { AudioProcessRow, ProcessAudioRequest } from '#contracts/audio/process-audio-protocol.ts'
import type { ProcessAudioState } from '#contracts/audio/process-audio-state.ts'
import type { PcmPort } from '#ports/audio/process-audio.ts'
import { createProcessAudioManager } from './process-audio-manager.ts'

type Request = ProcessAudioRequest & { readonly id: string }
type Refusal = { readonly code: string; readonly message: string }

const row = (pid: number, change: Partial<AudioProcessRow> = {}): AudioProcessRow => ({
  pid,
  startedAt: `start-${pid}`,
  name: `program ${pid}`,
  bundleId: `app.${pid}`,
  executable: '',
  parentPid: 1,
  ancestors: [1],
  ...change,
})

/** The manager between a sound process and a page that do at once what they are asked, and what both were asked, in order. */
function openManager() {
  /** Those that live and play nothing are not listed. */
  let silent: readonly AudioProcessRow[] = []
  let rows: readonly AudioProcessRow[] = [row(10), row(11, { parentPid: 10, ancestors: [10, 1], bundleId: '' }), row(20)]
  const log: string[] = []
  const states: ProcessAudioState[] = []
  const answers = new Map<string, () => unknown>()
  const workers: { end: (code: number) => void; notify: (message: object) => void }[] = []
  const onError = vi.fn()
  let refusal: string | undefined
  let held: (() => void)[] | undefined

  function describe(pid: number): AudioProcessRow {
    const found = [...rows, ...silent].find((one) => one.pid === pid)
    if (!found) throw Object.assign(new Error('Приложение завершилось.'), { code: 'AUDIO_PROCESS_EXITED' })
    return { ...found, prearmPowerPoint: true }
  }

  function spawnWorker() {
    const listeners = new Map<string, (value: never) => void>()
    const tell = (message: unknown) => queueMicrotask(() => listeners.get('message')?.(message as never))
    workers.push({ end: (code) => listeners.get('exit')?.(code as never), notify: tell })
    tell({ type: 'ready' })
    return {
      postMessage(message: unknown) {
        const { id, type, ...fields } = message as Request
        const look = { list: () => rows, 'describe-process': () => describe((fields as { pid: number }).pid) }[String(type)]
        if (!look) log.push(type === 'set-suppressed' ? `${type} ${(fields as { suppressed: boolean }).suppressed}` : type)
        try {
          tell({ id, value: look?.() ?? answers.get(type)?.() ?? { ok: true }, error: null })
        } catch (error) {
          tell({ id, value: null, error: error as Refusal })
        }
      },
      kill: () => undefined,
      on(name: string, listener: (value: never) => void) {
        listeners.set(name, listener)
        return () => undefined
      },
    }
  }
  const manager = createProcessAudioManager({
    spawnWorker,
    createMessageChannel: () => ({ port1: {} as PcmPort, port2: {} as PcmPort }),
    sendState(state, ports) {
      states.push(state)
      log.push(state.remove ? 'page removes' : `page ${state.enabled ? 'plays' : 'is silent'}${ports.length > 0 ? ' anew' : ''}`)
      const message = refusal
      const answer = () => void manager.acknowledge({ token: state.token, ok: message === undefined, message })
      if (held) held.push(answer)
      else queueMicrotask(answer)
    },
    onError,
  })
  onTestFinished(() => manager.dispose())
  return {
    manager,
    log,
    workers,
    onError,
    answers,
    setRows: (next: readonly AudioProcessRow[], silentOnes: readonly AudioProcessRow[] = []) => {
      rows = next
      silent = silentOnes
    },
    setRefusal: (text: string | undefined) => (refusal = text),
    /** While it stands still it answers nobody; then all at once. */
    standStill(): () => void {
      held = []
      return () => {
        const answers = held ?? []
        held = undefined
        for (const answer of answers) answer()
      }
    },
    state: () => states.at(-1) as ProcessAudioState,
  }
}

const film = { sourceId: 'film', pid: 10, materialId: 'm', settings: { volume: 50 } }
const manual = { pid: 10, startedAt: 'start-10', enabled: true, routes: { 'custom-3': true } }

test('a film is ready before it is heard, and takes its place in the mixes by its settings', async () => {
  const { manager, log, state, standStill } = openManager()
  await manager.setMediaSource({ ...film, name: 'Ролик.mp4', enabled: false })
  expect(log.toSorted()).toEqual(['connect', 'page is silent anew', 'start'])
  await manager.setMediaSource({ ...film, enabled: true })
  expect(log.slice(3)).toEqual(['page plays'])
  const entry = { group: 'air', level: 0.5 }
  expect(state()).toMatchObject({
    name: 'Ролик.mp4',
    bus: 'material',
    materialId: 'm',
    originSurface: 'program',
    externalApplication: false,
    sourceReferences: ['media:film'],
    routes: { air: true, monitor: true, record: true, stream: true },
    routeMix: { air: [entry], record: [entry] },
  })
  // The stream has a program of its own meanwhile.
  await manager.setLiveSceneMode('custom')
  expect(state().routes).toEqual({ air: true, monitor: true, conference: true, record: false, stream: false })
  await manager.setMediaSource({ ...film, enabled: true, surface: 'stream-program' })
  expect(state().routes).toEqual({ air: false, monitor: false, conference: false, record: true, stream: true })
  await manager.setMediaSource({ ...film, enabled: true, settings: { compositionGainDb: -90 } })
  expect(state().enabled).toBe(false)
  const goOn = standStill()
  const released = manager.releaseMediaSource('film')
  await vi.waitFor(() => expect(log.at(-1)).toBe('page removes'))
  // As long as it may still come out of the mixer it is not heard by itself.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(log.at(-1)).toBe('page removes')
  goOn()
  await released
  expect(log.slice(-2)).toEqual(['page removes', 'stop'])
  expect(manager.snapshot()).toEqual([])
})

test('all who want one application share it, and its material goes before what the operator routed by hand', async () => {
  const { manager, log, state } = openManager()
  const { sourceId } = await manager.configureManual(manual)
  expect(state()).toMatchObject({ bus: 'auxiliary', enabled: true, routes: { air: false, 'custom-3': true } })
  expect(await manager.setMediaSource({ ...film, enabled: true })).toEqual({ ok: true, sourceId })
  expect(log.filter((one) => one === 'start')).toHaveLength(1)
  expect(state().routes).not.toHaveProperty('custom-3')
  await manager.releaseMediaSource('film')
  expect(state().routes).toMatchObject({ 'custom-3': true })
  await manager.configureManual({ ...manual, routes: { air: false } })
  expect(log).toContain('page removes')
})

test('who only listens leaves the application its own sound; who plays it takes it first and gives it back last', async () => {
  const { manager, log } = openManager()
  const observation = { materialId: 'm', pid: 20, originSurface: 'solo' } as const
  const { resourceLease } = await manager.acquireObservation(observation)
  const before = log.length
  await manager.configureManual({ ...manual, pid: 20, startedAt: 'start-20' })
  await manager.configureManual({ ...manual, pid: 20, startedAt: 'start-20', enabled: false })
  expect(log.slice(before)).toEqual(['set-suppressed true', 'page plays', 'page is silent', 'set-suppressed false'])
  resourceLease.release()
  resourceLease.release()
  await vi.waitFor(() => expect(log.filter((one) => one === 'page removes')).toHaveLength(1))
})

test('a window that a take sends back to Preview is silent by itself until it leaves that, too', async () => {
  const { manager, log } = openManager()
  const wish = { materialId: 'm', settings: {}, isCurrent: () => true }
  const owner = { pid: 20, name: 'Browser' }
  const chosen = await manager.acquireObservation({ ...wish, pid: 20, originSurface: 'preview' })
  const onAir = await manager.prepareCapture({ ...wish, surface: 'program', findOwner: async () => owner })
  manager.showCaptures({ program: { kind: 'capture', processAudioToken: onAir.processAudioToken } } as never)
  chosen.resourceLease.release()
  await vi.waitFor(() => expect(log).toContain('page plays'))
  const sentBack = await manager.acquireObservation({ ...wish, pid: 20, originSurface: 'preview' })
  manager.showCaptures({ program: null })
  await onAir.resourceLease?.release()
  await vi.waitFor(() => expect(manager.snapshot()[0]?.sourceReferences).toHaveLength(1))
  expect(log.filter((one) => one.startsWith('set-suppressed'))).toEqual(['set-suppressed true'])
  sentBack.resourceLease.release()
  await vi.waitFor(() => expect(log.at(-1)).toBe('stop'))
})

test('a change that the page refuses is taken back', async () => {
  const { manager, setRefusal, state } = openManager()
  await manager.setMediaSource({ ...film, enabled: false })
  setRefusal('Нет места.')
  const failure = expect.objectContaining({ code: 'PROCESS_AUDIO_ROLLBACK_FAILED' })
  await expect(manager.setMediaSource({ ...film, enabled: true })).rejects.toEqual(failure)
  setRefusal(undefined)
  await manager.configureManual(manual)
  expect(state().enabled).toBe(false)
  await expect(manager.configureManual({ ...manual, startedAt: 'earlier' })).rejects.toMatchObject({
    code: 'AUDIO_PROCESS_REPLACED',
  })
})

test('the sound on air comes back by itself when the sound process ends', async () => {
  const { manager, workers, onError, state } = openManager()
  await manager.setMediaSource({ ...film, enabled: true })
  const text = 'Системный адаптер звука завершился (9).'
  workers[0]?.end(9)
  expect(manager.snapshot()[0]).toMatchObject({ enabled: false, error: text })
  expect(onError).toHaveBeenCalledWith(expect.objectContaining({ code: 'PROCESS_AUDIO_EXIT', message: text }))
  await vi.waitFor(() => expect(state()).toMatchObject({ enabled: true, error: null }))
  expect(workers).toHaveLength(2)
})

test('the sound on air comes back however often the sound process ends in an evening', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { manager, workers, state } = openManager()
  await manager.setMediaSource({ ...film, enabled: true })
  for (let loss = 1; loss <= 10; ++loss) {
    workers.at(-1)?.end(9)
    await vi.advanceTimersByTimeAsync(1000)
    expect(state()).toMatchObject({ enabled: true, error: null })
    await vi.advanceTimersByTimeAsync(10_000)
  }
  // Four losses at once are too many for a while, but not for good.
  for (let loss = 1; loss <= 4; ++loss) {
    workers.at(-1)?.end(9)
    await vi.advanceTimersByTimeAsync(100)
  }
  expect(state().enabled).toBe(false)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(state()).toMatchObject({ enabled: true, error: null })
})

test('a source that lost its receiver says so and comes back, but not for a connection that is history', async () => {
  const { manager, workers, onError, log, state } = openManager()
  await manager.setMediaSource({ ...film, enabled: true })
  const { sourceId } = state()
  const lost = { type: 'source-error', sourceId, message: 'Потерян.', retainedSuppression: false, reconnectable: false }
  const before = log.length
  workers[0]?.notify({ ...lost, connectionId: 'earlier' })
  await Promise.resolve()
  expect(state().error).toBe(null)
  workers[0]?.notify({ ...lost, connectionId: '' })
  await vi.waitFor(() => expect(log.slice(before)).toContain('page plays anew'))
  expect(log[before]).toBe('page is silent')
  expect(state()).toMatchObject({ enabled: true, error: null })
  expect(onError).toHaveBeenCalledWith(new Error('Потерян.'))
})

test.each([
  ['film', false],
  ['slide show', true],
])('the sound of a %s is back as soon as a page goes on that stood still for minutes', async (_, retainedSuppression) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { manager, workers, standStill, state } = openManager()
  if (retainedSuppression) await manager.setAutomatic(10, true)
  else await manager.setMediaSource({ ...film, enabled: true })
  const goOn = standStill()
  const lost = { sourceId: state().sourceId, message: 'Потерян.', retainedSuppression, reconnectable: retainedSuppression }
  workers[0]?.notify({ type: 'source-error', ...lost })
  await vi.advanceTimersByTimeAsync(200_000)
  expect(state().enabled).toBe(false)
  goOn()
  await vi.advanceTimersByTimeAsync(1000)
  expect(state()).toMatchObject({ enabled: true, error: null })
})

test('films that begin while the page stands still are heard as soon as it goes on', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { manager, standStill } = openManager()
  await manager.setMediaSource({ ...film, enabled: false })
  const goOn = standStill()
  const begin = (one: typeof film) =>
    [false, true].map((enabled) => manager.setMediaSource({ ...one, enabled }).catch(() => undefined))
  const begun = Promise.all([film, { ...film, sourceId: 'other', pid: 20 }].flatMap(begin))
  await vi.advanceTimersByTimeAsync(60_000)
  await begun
  goOn()
  await vi.advanceTimersByTimeAsync(1000)
  expect(manager.snapshot()).toMatchObject([{ enabled: true }, { enabled: true }])
})

test('every sound is back after a page that stood still again while the first ones were brought back', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { manager, workers, standStill } = openManager()
  await manager.setMediaSource({ ...film, enabled: true })
  await manager.setMediaSource({ ...film, sourceId: 'other', pid: 20, enabled: true })
  const goOn = standStill()
  const lost = { type: 'source-error', message: 'Потерян.', retainedSuppression: false, reconnectable: false }
  for (const { sourceId } of manager.snapshot()) workers[0]?.notify({ ...lost, sourceId })
  await vi.advanceTimersByTimeAsync(3000)
  goOn()
  const goOnAgain = standStill()
  await vi.advanceTimersByTimeAsync(9000)
  goOnAgain()
  await vi.advanceTimersByTimeAsync(60_000)
  expect(manager.snapshot()).toMatchObject([{ error: null }, { error: null }])
})

test('without a sound server a slide show is prepared and switched, and is heard as soon as there is one', async () => {
  const { manager, workers, answers, state } = openManager()
  const endServer = () =>
    answers.set('start', () => {
      throw Object.assign(new Error('Приложение ещё не создало звуковой выход.'), { code: 'AUDIO_PROCESS_NOT_READY' })
    })
  endServer()
  await manager.setAutomatic(10, false)
  await manager.setAutomatic(10, true)
  answers.delete('start')
  await manager.list()
  expect(state()).toMatchObject({ enabled: true, error: null })

  endServer()
  const message = 'Звуковой сервер перезапущен.'
  const lost = { sourceId: state().sourceId, message, retainedSuppression: false, reconnectable: false }
  workers[0]?.notify({ type: 'source-error', ...lost })
  await vi.waitFor(() => expect(state().error).toBe(message))
  await manager.setAutomatic(10, false)
  await manager.setAutomatic(10, true)
  answers.delete('start')
  await manager.list()
  expect(state()).toMatchObject({ enabled: true, error: null })
})

test('an application that quits is told, and one that grows is followed without a break', async () => {
  const { manager, log, setRows, state } = openManager()
  await manager.configureManual(manual)
  setRows([row(10), row(12, { parentPid: 10 })])
  await manager.list()
  expect(log.at(-1)).toBe('update')
  setRows([row(20)])
  await manager.list()
  expect(state()).toMatchObject({ remove: true, error: 'Приложение завершилось или перезапущено.' })
  expect(manager.snapshot()).toEqual([])
})

test("the operator's routes of a program outlast its pauses, and pass to its next process when the first one ends", async () => {
  const { manager, log, setRows, state } = openManager()
  const windows = [10, 30, 31].map((pid) => row(pid, { bundleId: 'player' })) as [
    AudioProcessRow,
    AudioProcessRow,
    AudioProcessRow,
  ]
  const [first, second, third] = windows
  setRows([first, second])
  await manager.configureManual(manual)
  const before = log.length
  const captured = () =>
    manager.snapshot().map(({ processes, manualRoutes }) => [processes.map(({ pid }) => pid), Object.keys(manualRoutes)])

  setRows([], [first, second])
  expect((await manager.list()).map(({ pid }) => pid)).toEqual([10, 30])
  setRows([second])
  await manager.list()
  expect(captured()).toEqual([[[30], ['manual:30:start-30']]])
  setRows([third])
  await manager.list()
  expect(captured()).toEqual([[[31], ['manual:31:start-31']]])
  expect(state()).toMatchObject({ enabled: true, error: null })
  expect(log.slice(before)).not.toContain('stop')

  await manager.configureManual({ ...manual, pid: 31, startedAt: 'start-31', routes: {} })
  expect(manager.snapshot()).toEqual([])
})

test("a program's window is heard on a further display, whether it was routed by hand before or is so later", async () => {
  const { manager, state } = openManager()
  const onDisplay = { materialId: 'm', ownerId: 'physical-1:1', pid: 10, ownerRootPid: 10 }
  await manager.configureManual(manual)
  await manager.setIndependentCapture({ ...onDisplay, enabled: true })
  expect(state().routes).toMatchObject({ 'custom-1': true, air: false })
  await manager.configureManual({ ...manual, enabled: false })
  await manager.configureManual(manual)
  expect(state().routes).toMatchObject({ 'custom-1': true, air: false })
})

test('a page of a browser that is silent for a while is heard as soon as it plays', async () => {
  const { manager, log, setRows, state } = openManager()
  const sound = (pid: number) => row(pid, { parentPid: 10, ancestors: [10, 1] })
  const isFollowed = async (pid: number) => {
    setRows([], [row(10)])
    await manager.list()
    expect(state().error).toBeNull()
    setRows([sound(pid)], [row(10)])
    await manager.list()
    expect(log.at(-1)).toBe('update')
    expect(manager.snapshot()[0]?.processes.map((one) => one.pid)).toEqual([10, pid])
  }
  const browser = { materialId: 'm', pid: 10, ownerRootPid: 10 }
  setRows([], [row(10)])
  const onFurtherOutput = { ...browser, ownerId: 'physical-1:1' }
  await manager.setIndependentCapture({ ...onFurtherOutput, enabled: true })
  await isFollowed(11)
  await manager.setIndependentCapture({ ...onFurtherOutput, enabled: false })

  const { resourceLease } = await manager.acquireObservation({ ...browser, originSurface: 'preview' })
  await isFollowed(12)
  resourceLease.release()
})

test('a program that is heard with the screen is heard by itself while the screen is muted, and a page of the studio always', async () => {
  const { manager, log, setRows } = openManager()
  setRows([row(10), row(20, { ownProcess: true })])
  for (const pid of [10, 20]) await manager.setIndependentCapture({ materialId: `${pid}`, pid, ownerRootPid: pid, enabled: true })
  const setScreen = (muted: boolean) =>
    manager.setIndependentCapture({ materialId: 'screen', screenCapture: true, enabled: true, settings: { muted } })
  const heard = () => manager.snapshot().flatMap(({ enabled, name }) => (enabled ? [name] : []))
  await setScreen(false)
  expect(heard()).toEqual(['program 20', 'Звук всего экрана'])
  const before = log.length
  await setScreen(true)
  expect(log.slice(before)).toContain('page plays')
  expect(heard()).toEqual(['program 10', 'program 20'])
})

test('a window on Program is not heard twice while the sound of the screen is on, and by itself before and after', async () => {
  const { manager } = openManager()
  const setScreen = (enabled: boolean) => manager.setIndependentCapture({ materialId: 'screen', screenCapture: true, enabled })
  const heard = () => manager.snapshot().flatMap(({ enabled, name }) => (enabled ? [name] : []))
  const findOwner = async () => ({ pid: 20, name: 'Browser' })
  const wish = { materialId: 'm', surface: 'program', settings: {}, findOwner, isCurrent: () => true } as const
  const { processAudioToken } = await manager.prepareCapture(wish)
  manager.showCaptures({ program: { kind: 'capture', processAudioToken } } as never)
  await vi.waitFor(() => expect(heard()).toEqual(['Browser']))
  await setScreen(true)
  expect(heard()).toEqual(['Звук всего экрана'])
  await setScreen(false)
  expect(heard()).toEqual(['Browser'])
})

test('a program in a composition reaches a video call, but never the one that it is itself', async () => {
  const { manager, setRows, state } = openManager()
  const compositionLayer = { ownerMaterialId: 'both', playing: true, gainDb: 0 } as never
  const findOwner = async () => ({ pid: 10, name: '' })
  const wish = { materialId: 'm', surface: 'program', settings: {}, compositionLayer, findOwner, isCurrent: () => true } as const
  const { processAudioToken } = await manager.prepareCapture(wish)
  manager.showCaptures({ program: { kind: 'capture', processAudioToken } } as never)
  await vi.waitFor(() => expect(state().enabled).toBe(true))
  for (const onCall of [true, false]) {
    setRows([row(10, { onCall }), row(20, { onCall: !onCall })])
    await manager.list()
    expect(state().routes).toMatchObject({ air: true, conference: !onCall })
  }
})

test('the fader of a captured window acts at once, and only its newest place counts', async () => {
  const { manager, log, state } = openManager()
  await manager.setIndependentCapture({ materialId: 'm', pid: 10, enabled: true, settings: { volume: 100 } })
  const before = log.length
  for (const volume of [90, 70, 50]) manager.setCaptureLevel('m', { volume })
  await vi.waitFor(() => expect(state().routeMix?.air).toEqual([{ group: 'shared', level: 0.5 }]))
  expect(log.slice(before)).toEqual(['page plays'])
})

test('nothing begins once it ends', async () => {
  const { manager, log } = openManager()
  await manager.setMediaSource({ ...film, enabled: true })
  const ended = manager.dispose()
  expect(manager.dispose()).toBe(ended)
  await expect(manager.configureManual(manual)).rejects.toThrow('Звуковой адаптер завершён.')
  await ended
  expect(log.slice(-2)).toEqual(['page removes', 'shutdown'])
})
