// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { normalizeShowQueueCollection } from '#contracts/queue/show-queue.ts'
import { createShowQueueView, type ShowQueueActions } from './show-queue-view.ts'

test.each(['[aria-label="Добавить шаг"]', 'select[aria-label="Следующий шаг"]'])(
  '%s has the focus again once its change is stored, but not when the operator has left it since',
  (field) => {
    const step = { id: '1', title: '', materialId: null, overlaySlots: [1], advance: 'manual', durationMs: 3000 }
    const collection = normalizeShowQueueCollection({ version: 1, steps: [step] })
    const [queue] = collection.queues
    const view = createShowQueueView(document, {} as ShowQueueActions)
    document.body.replaceChildren(view.pane)
    const run = { state: 'idle', queueId: null, activeId: null, message: '', busy: false, canGoOn: true } as const
    const rest = {
      collection,
      queue,
      step: queue?.steps[0],
      materials: new Map(),
      overlays: [],
      run,
      renaming: undefined,
      status: '',
    }
    const draw = (canEdit: boolean) => view.draw({ ...rest, canSelect: canEdit, canEdit })
    const store = () => [false, true].forEach(draw)
    draw(true)
    document.querySelector<HTMLElement>(field)?.focus()
    store()
    expect(document.activeElement).toBe(document.querySelector(field))
    ;(document.activeElement as HTMLElement).blur()
    store()
    expect(document.activeElement).toBe(document.body)
  },
)
