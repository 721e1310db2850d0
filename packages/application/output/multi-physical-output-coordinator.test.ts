import { expect, test, vi } from 'vitest'
import type { DirectionId } from '#contracts/output/directions.ts'
import type { DisplayRecord } from '#ports/output/display-output.ts'
import { createMultiPhysicalOutputCoordinator } from './multi-physical-output-coordinator.ts'
import { playedDisplay, playWindow, programRecord } from './played-displays.ts'

const DESK = playedDisplay('1', { primary: true })

function setUp({
  displays = [DESK, playedDisplay('2'), playedDisplay('3')] as readonly DisplayRecord[],
  initial = [] as unknown[],
  initialVersion = 2,
} = {}) {
  const windows: (ReturnType<typeof playWindow> & { outputId: DirectionId })[] = []
  const persist = vi.fn(async (_outputs: unknown) => {})
  const errors: unknown[] = []
  const outputs = createMultiPhysicalOutputCoordinator({
    createAdapter(outputId) {
      const window = playWindow(() => displays)
      windows.push({ ...window, outputId })
      return window.adapter
    },
    getProgram: async () => ({ start: async () => undefined }),
    listDisplays: async () => displays,
    persist,
    initial,
    initialVersion,
    onError: (error) => errors.push(error),
    timeoutMs: 200,
  })
  return { outputs, windows, persist, errors }
}

test('no display belongs to two outputs, and the refusal names who has it', async () => {
  const { outputs } = setUp({ displays: [DESK, playedDisplay('2')] })
  expect(await outputs.followProgram('main')).toMatchObject({ outputId: 'main', displayId: '2', state: 'ready' })
  const refusal = { code: 'PHYSICAL_OUTPUT_DISPLAY_IN_USE', message: expect.stringContaining('«Основной выход»') }
  await expect(outputs.followProgram('physical-1')).rejects.toMatchObject({ ...refusal, conflictingOutputId: 'main' })
  await expect(outputs.followProgram('physical-1', '2')).rejects.toMatchObject(refusal)
  await expect(outputs.followProgram('physical-1', '7')).rejects.toThrow('Выбранный физический экран не подключён.')
  await outputs.stop('main')
  expect(await outputs.followProgram('physical-1')).toMatchObject({ displayId: '2' })
})

test('a projector that repeats the desk is not called unplugged', async () => {
  const { outputs } = setUp({ displays: [DESK, playedDisplay('2', { internal: true })] })
  await expect(outputs.followProgram('main')).rejects.toThrow('Экран повторяет рабочий стол.')
})

test('two outputs that want the same display at once: one gets it', async () => {
  const { outputs } = setUp({ displays: [DESK, playedDisplay('2')] })
  const outcomes = await Promise.allSettled([outputs.followProgram('main'), outputs.followProgram('physical-1')])
  expect(outcomes.map(({ status }) => status).sort()).toEqual(['fulfilled', 'rejected'])
})

test('a program reaches every output that follows it, and one that opens later', async () => {
  const { outputs, windows } = setUp({ initial: [{ id: 'physical-1', sourceMode: 'main' }] })
  expect(await outputs.publishProgram(programRecord(7))).toBe(false)
  await outputs.followProgram('main', '2')
  await outputs.followProgram('physical-1', '3')
  expect(windows.map(({ shown }) => shown.map(({ finalCompositionSceneRevision }) => finalCompositionSceneRevision))).toEqual([
    [7],
    [7],
  ])
  expect(await outputs.publishProgram(programRecord(8))).toBe(true)
  expect(await outputs.publishProgram(programRecord(9), 'physical-1')).toBe(false)
  expect(windows.map(({ shown }) => shown.at(-1)?.finalCompositionSceneRevision)).toEqual([8, 8])
})

test('a frozen display holds up nobody else', async () => {
  const { outputs, windows, errors } = setUp()
  await outputs.followProgram('main', '2')
  await outputs.configure('physical-1', { sourceMode: 'main' })
  await outputs.followProgram('physical-1', '3')
  windows[0]?.hold()
  expect(await outputs.publishProgram(programRecord(1))).toBe(true)
  expect(windows[1]?.shown).toHaveLength(1)
  expect(errors).toMatchObject([{ code: 'PHYSICAL_OUTPUT_TIMEOUT' }])
})

test('quick takes leave only the newest to show, and nobody goes off air behind a page that hangs', async () => {
  const { outputs, windows, errors } = setUp()
  await outputs.followProgram('main', '2')
  const release = windows[0]?.hold()
  const takes = [1, 2, 3].map((revision) => outputs.publishProgram(programRecord(revision)))
  release?.()
  expect(await Promise.all(takes)).toEqual([false, false, true])

  windows[0]?.hold()
  const late = [4, 5].map((revision) => outputs.publishProgram(programRecord(revision)))
  await outputs.stop('main')
  expect(await Promise.all(late)).toEqual([false, false])
  expect(windows[0]?.shown.map(({ finalCompositionSceneRevision }) => finalCompositionSceneRevision)).toEqual([3])
  expect(errors).toEqual([])
})

test('a new source opens its window before the old one closes; a failed one leaves everything as it was', async () => {
  const { outputs, windows, persist } = setUp()
  await outputs.followProgram('physical-1', '2')
  await outputs.configure('physical-1', { sourceMode: 'main' })
  expect(windows.map(({ log }) => log.at(-1))).toEqual(['close window', 'show 2'])

  persist.mockRejectedValueOnce(new Error('disk full'))
  await expect(outputs.configure('physical-1', { sourceMode: 'independent' })).rejects.toThrow('disk full')
  expect(outputs.facade('physical-1').snapshot()).toMatchObject({ state: 'ready', displayId: '2', sourceMode: 'main' })
  // Its display is still its own.
  await expect(outputs.followProgram('main', '2')).rejects.toMatchObject({ code: 'PHYSICAL_OUTPUT_DISPLAY_IN_USE' })
})

test('an output whose display is away can be given another program, and shows that once the display is back', async () => {
  const displays = [DESK, playedDisplay('2')]
  const { outputs, windows } = setUp({ displays, initial: [{ id: 'physical-1', sourceMode: 'main' }] })
  await outputs.publishProgram(programRecord(5), 'physical-1')
  await outputs.followProgram('physical-1', '2')
  const away = displays.splice(1)
  await outputs.reconcile()
  await outputs.configure('physical-1', { sourceMode: 'independent' })
  expect(outputs.facade('physical-1').snapshot()).toMatchObject({ state: 'lost', sourceMode: 'independent' })
  displays.push(...away)
  await outputs.reconcile()
  expect(windows.map(({ shown }) => shown.length)).toEqual([0, 1])
})

test.each([
  [
    1,
    [
      { id: 'physical-1', name: 'Сцена', displayId: 4 },
      { id: 'physical-2', displayId: '5' },
    ],
    [
      ['Основной выход', '4'],
      ['Физический выход 1', '5'],
      ['Физический выход 2', ''],
    ],
  ],
  [
    2,
    [
      { id: 'main', name: ' Сцена ' },
      { id: 'physical-2', name: 'Большой ЗАЛ' },
    ],
    [
      ['Сцена', ''],
      ['Физический выход 1', ''],
      ['Физический выход 2', ''],
    ],
  ],
  [
    3,
    [{ id: 'main', name: 'Большой зал' }],
    [
      ['Большой зал', ''],
      ['Физический выход 1', ''],
      ['Физический выход 2', ''],
    ],
  ],
  [
    2,
    'damaged',
    [
      ['Основной выход', ''],
      ['Физический выход 1', ''],
      ['Физический выход 2', ''],
    ],
  ],
])('settings of version %i: %j', (initialVersion, initial, expected) => {
  const { outputs } = setUp({ initial: initial as unknown[], initialVersion })
  expect(outputs.snapshot().map(({ name, displayId }) => [name, displayId])).toEqual(expected)
})

test('covers belong to the main output, names must say something, and nothing runs after the end', async () => {
  const { outputs } = setUp()
  const covers: unknown[] = []
  outputs.primaryFacade.subscribe((event) => covers.push(event['cover']))
  expect(await outputs.primaryFacade.setCover('blackout')).toMatchObject({ cover: 'blackout', state: 'detached' })
  expect(covers).toEqual(['blackout'])
  await expect(outputs.facade('physical-1').setCover('blackout')).rejects.toThrow('только основному выходу')
  await expect(outputs.configure('main', { name: '  ' })).rejects.toThrow('Введите название выхода.')
  const [main] = await outputs.configure('main', {
    name: 'я'.repeat(200),
    transform: { scale: 900, rotate: -5, videoRenderFps: '30', sceneAspect: '5:4' },
  })
  expect(main).toMatchObject({
    name: 'я'.repeat(128),
    transform: { scale: 500, rotate: 0, videoRenderFps: 30, sceneAspect: 'auto' },
  })
  await outputs.dispose()
  await expect(outputs.stop('main')).rejects.toThrow('Физические выходы закрыты.')
})
