import { expect, test, vi } from 'vitest'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import { createPreviewController, type PreviewControllerOptions } from './preview-controller.ts'

type Actions = Parameters<PreviewControllerOptions['view']['bindPreviewActions']>[0]

test('the operator hears of a failed command once, and not of one that a newer one has ended', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const report = vi.fn()
  const told: string[] = []
  const failures: ((error: Error) => void)[] = []
  const answers: (() => void)[] = []
  let actions: Actions | undefined
  let publish: (event: SceneEvent) => void = () => {}
  createPreviewController({
    view: {
      bindPreviewActions: (bound) => (actions = bound),
      renderPreview() {},
      renderTake() {},
      renderSurface() {},
      renderFailure: (surface, message) => told.push(`${surface}: ${message}`),
      materialError: (materialId) => (materialId === 'gone' ? 'Файл не найден.' : ''),
    },
    commandPort: {
      handle: () =>
        new Promise<void>((resolve, reject) => {
          answers.push(resolve)
          failures.push(reject)
        }),
    },
    events: { subscribe: (listener) => ((publish = listener), () => {}) },
    report,
    idFactory: () => String(failures.length),
    now: () => '2026-01-01T00:00:00.000Z',
  })
  const fail = (index: number) => failures[index]?.(new Error('Материал не найден.'))

  const overtaken = actions?.assign('a')
  const newest = actions?.assign('b')
  fail(0)
  expect(await overtaken).toBe(null)
  expect(report).not.toHaveBeenCalled()
  fail(1)
  expect(await newest).toBe(null)
  expect(report).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ message: 'Материал не найден.' }))

  const take = actions?.take({ type: 'cut', durationMs: 0 })
  publish({ type: 'scene.take.failed.v1', error: { code: 'X', message: 'Уже сказано.' } })
  fail(2)
  expect(await take).toBe(null)
  expect(report).toHaveBeenCalledOnce()
  expect(told).toEqual(['preview: Материал не найден.', 'program: Уже сказано.'])

  // A card that ends a take is heard of by itself.
  const chosen = actions?.assign('c')
  publish({ type: 'scene.take.failed.v1', error: { code: 'SCENE_TAKE_INTERRUPTED', message: 'TAKE прерван.' } })
  fail(3)
  expect(await chosen).toBe(null)
  expect(told.slice(2)).toEqual(['program: TAKE прерван.', 'preview: Материал не найден.'])

  // It will not be ready by waiting.
  const missing = actions?.assign('gone')
  failures[4]?.(Object.assign(new Error('Источник материала ещё не готов.'), { code: 'SCENE_SOURCE_NOT_READY' }))
  expect(await missing).toBe(null)
  expect(told.at(-1)).toBe('preview: Файл не найден.')

  // What Preview showed may be taken while a slow card is still awaited.
  const slow = actions?.assign('d')
  const taken = actions?.take({ type: 'cut', durationMs: 0 })
  answers[6]?.()
  await taken
  fail(5)
  expect(await slow).toBe(null)
  expect(told.at(-1)).toBe('preview: Материал не найден.')

  // Beside Program it would read as if the picture there were at fault.
  const refused = actions?.take({ type: 'cut', durationMs: 0 })
  failures[7]?.(new Error('Камера недоступна.'))
  expect(await refused).toBe(null)
  expect(told.at(-1)).toBe('preview: Камера недоступна.')
})
