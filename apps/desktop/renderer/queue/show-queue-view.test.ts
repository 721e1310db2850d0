// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import type { Material } from '#contracts/project/project-document.ts'
import { normalizeShowQueueCollection } from '#contracts/queue/show-queue.ts'
import type { ShowQueueRunnerSnapshot } from './show-queue-runner.ts'
import { createShowQueueView, type ShowQueueActions } from './show-queue-view.ts'

function openView(materials: readonly Pick<Material, 'id' | 'name'>[] = []) {
  const step = {
    id: '1',
    title: '',
    materialId: materials[0]?.id ?? null,
    overlaySlots: [1],
    advance: 'manual',
    durationMs: 3000,
  }
  const collection = normalizeShowQueueCollection({ version: 1, steps: [step] })
  const [queue] = collection.queues
  const view = createShowQueueView(document, {} as ShowQueueActions)
  document.body.replaceChildren(view.pane)
  const run = { state: 'idle', queueId: null, entered: [], activeId: null, message: '', busy: false, canGoOn: true } as const
  const rest = {
    collection,
    queue,
    step: queue?.steps[0],
    materials: new Map(materials.map((material) => [material.id, material as Material])),
    overlays: [],
    renaming: undefined,
    status: '',
  }
  return {
    showQueue: (id: string) => view.draw({ ...rest, queue: queue && { ...queue, id }, run, canSelect: true, canEdit: true }),
    draw: (canEdit: boolean, ofRun: Partial<ShowQueueRunnerSnapshot> = {}) =>
      view.draw({ ...rest, run: { ...run, ...ofRun }, canSelect: canEdit, canEdit }),
  }
}

test.each(['[aria-label="Добавить шаг"]', 'select[aria-label="Следующий шаг"]'])(
  '%s has the focus again once its change is stored, but not when the operator has left it since',
  (field) => {
    const { draw } = openView()
    const store = () => [false, true].forEach((canEdit) => draw(canEdit))
    draw(true)
    document.querySelector<HTMLElement>(field)?.focus()
    store()
    expect(document.activeElement).toBe(document.querySelector(field))
    ;(document.activeElement as HTMLElement).blur()
    store()
    expect(document.activeElement).toBe(document.body)
  },
)

test('what was interrupted in a following queue goes on from the one that led there, and from no other', () => {
  const { draw } = openView()
  const canGoOn = (...entered: readonly string[]) => {
    draw(true, { queueId: 'following', entered })
    return !document.querySelector<HTMLButtonElement>('[data-field=next]')?.disabled
  }
  expect([canGoOn('queue-1', 'following'), canGoOn('following')]).toEqual([true, false])
})

test('steps stay where they were scrolled to, and another queue begins with its first one', () => {
  const { showQueue } = openView()
  const steps = () => document.querySelector<HTMLElement>('[aria-label="Шаги очереди"]') ?? expect.fail()
  showQueue('act one')
  steps().scrollTop = 500
  showQueue('act one')
  expect(steps().scrollTop).toBe(500)
  showQueue('act two')
  expect(steps().scrollTop).toBe(0)
})

test.each([
  ['Фото · 3 фото', true],
  ['Браузер 1', true],
  ['Папа.mp4', false],
])('a step with the material «%s» has its name translated: %s', (name, isTranslated) => {
  const { draw } = openView([{ id: 'one', name }])
  draw(true)
  expect(document.querySelector('[data-step-id] [translate=no]') === null).toBe(isTranslated)
})
