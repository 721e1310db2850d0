import {
  MAX_SHOW_QUEUE_STEPS,
  MAX_SHOW_QUEUE_TITLE_LENGTH,
  MAX_SHOW_QUEUES,
  type ShowQueue,
  type ShowQueueStep,
} from '#contracts/queue/show-queue.ts'
import { hasShowQueueAction } from '#domain/queue/show-queue-step.ts'
import { element, type ElementAttributes } from '../toolkit/element.ts'
import { bindListReorder } from './bind-list-reorder.ts'
import { createKeptFocus } from './kept-focus.ts'
import { createKeptScrolling } from './kept-scrolling.ts'
import { isOwnTitle, OWN, queueName, stepName, UNAVAILABLE } from './show-queue-names.ts'
import type { ShowQueueRunnerSnapshot } from './show-queue-runner.ts'
import { createStepEditor, type StepEditorActions, type StepSurroundings } from './step-editor.ts'

export interface ShownQueues extends StepSurroundings {
  readonly queue: ShowQueue | undefined
  readonly step: ShowQueueStep | undefined
  readonly run: ShowQueueRunnerSnapshot
  readonly canSelect: boolean
  readonly renaming: ShowQueue | undefined
  readonly status: string
}

export interface ShowQueueActions extends StepEditorActions {
  readonly start: () => void
  readonly next: () => void
  readonly stop: () => void
  readonly selectQueue: (queueId: string) => void
  readonly addQueue: () => void
  readonly moveQueue: (from: number, to: number) => void
  readonly openMenu: (event: MouseEvent, queue: ShowQueue) => void
  readonly rename: (name: string) => void
  readonly endRename: () => void
  readonly selectStep: (stepId: string) => void
  readonly runStep: () => void
  readonly moveStep: (from: number, to: number) => void
  /** Whether queues and steps can be dragged to another place. */
  readonly canMove: () => boolean
  readonly removeStep: () => void
  readonly addStep: () => void
}

const isRunning = ({ busy, state }: ShowQueueRunnerSnapshot) => busy || state === 'running'

/** Draws the pane of the queues from scratch. Whoever has the focus keeps it, by the name of his field. */
export function createShowQueueView(document: Document, actions: ShowQueueActions) {
  const pane = element(document, 'section', {
    id: 'showQueueWorkspacePane',
    class: 'module pane',
    'aria-label': 'Очередь',
    hidden: true,
  })
  const focus = createKeptFocus(pane)
  const scrolling = createKeptScrolling(pane)
  const editor = createStepEditor(document, actions)
  /** Ends with the next drawing, and a drag with it. */
  let drawn = new AbortController()

  function button(label: string, act: () => void, attributes: ElementAttributes = {}): HTMLButtonElement {
    const name = attributes['aria-label'] ?? label
    const created = element(document, 'button', { type: 'button', 'data-field': name, ...attributes }, label)
    created.addEventListener('click', act)
    return created
  }

  const goOn = (act: () => void) => () => {
    scrolling.expectNext()
    act()
  }

  function toolbar({ collection, queue, run, canEdit, status }: ShownQueues): HTMLElement {
    const running = collection.queues.find(({ id }) => id === run.queueId)
    const canStart = canEdit && queue?.steps.some(hasShowQueueAction) === true
    // What was interrupted goes on only where the operator sees it, or the queue that led there: elsewhere nobody would expect it on air.
    const canGoOn = run.canGoOn && (run.state !== 'idle' || run.entered.includes(queue?.id ?? ''))
    return element(
      document,
      'header',
      { class: 'module-head' },
      button('Запустить очередь', goOn(actions.start), { id: 'showQueueStart', disabled: !canStart }),
      button('Следующий шаг', goOn(actions.next), {
        id: 'showQueueNext',
        class: 'main-button',
        'data-field': 'next',
        disabled: !canGoOn,
      }),
      button('Остановить очередь', actions.stop, { id: 'showQueueStop', disabled: !isRunning(run) }),
      element(document, 'p', { class: 'queue-status', role: 'status', title: status || null }, status),
      isRunning(run) && running
        ? element(
            document,
            'span',
            { class: 'to-end is-live' },
            'Выполняется очередь: ',
            element(document, 'span', isOwnTitle(running.title) ? OWN : {}, queueName(collection, running)),
          )
        : null,
    )
  }

  function tab(shown: ShownQueues, queue: ShowQueue): HTMLElement {
    const { collection, run, canSelect } = shown
    const isSelected = queue.id === collection.selectedQueueId
    const name = queueName(collection, queue)
    const created = element(
      document,
      'button',
      {
        type: 'button',
        class: `row color-row${isSelected ? ' active' : ''}`,
        'aria-pressed': String(isSelected),
        'data-queue-id': queue.id,
        'data-field': queue.id,
        title: name,
        'data-own-title': isOwnTitle(queue.title),
        disabled: !canSelect,
      },
      element(document, 'span', { class: 'one-line', ...(isOwnTitle(queue.title) && OWN) }, name),
      isRunning(run) && run.queueId === queue.id ? element(document, 'span', { class: 'running-sign' }) : null,
    )
    if (queue.color) created.style.setProperty('--queue-color', queue.color)
    created.addEventListener('click', () => actions.selectQueue(queue.id))
    created.addEventListener('contextmenu', (event) => {
      event.preventDefault()
      actions.openMenu(event, queue)
    })
    return created
  }

  function renameForm({ collection, renaming }: ShownQueues): HTMLElement | null {
    if (!renaming) return null
    const input = element(document, 'input', {
      type: 'text',
      maxlength: MAX_SHOW_QUEUE_TITLE_LENGTH,
      'aria-label': 'Название очереди',
      'data-field': 'rename',
      value: queueName(collection, renaming),
    })
    const form = element(
      document,
      'form',
      { class: 'stack' },
      input,
      element(document, 'button', { type: 'submit' }, 'Сохранить'),
      button('Отмена', actions.endRename),
    )
    form.addEventListener('submit', (event) => {
      event.preventDefault()
      const name = input.value.trim()
      if (name) {
        actions.rename(name)
        return
      }
      input.value = ''
      input.ariaInvalid = 'true'
      input.focus()
    })
    form.addEventListener('keydown', (event) => {
      if (event.key !== 'Escape') return
      event.stopPropagation()
      actions.endRename()
    })
    return form
  }

  function rail(shown: ShownQueues): HTMLElement {
    const { collection, canEdit } = shown
    const add = button('＋', actions.addQueue, {
      class: 'icon-button',
      'aria-label': 'Новая очередь',
      title: 'Новая очередь',
      disabled: !canEdit || collection.queues.length >= MAX_SHOW_QUEUES,
    })
    const tabs = collection.queues.map((queue) => tab(shown, queue))
    return element(
      document,
      'div',
      { class: 'module-list', role: 'group', 'aria-label': 'Очередь' },
      ...tabs,
      renameForm(shown),
      add,
    )
  }

  function stepRow({ materials, run, queue, step: selected }: ShownQueues, step: ShowQueueStep, index: number): HTMLElement {
    const material = step.materialId === null ? undefined : materials.get(step.materialId)
    const isMissing = step.materialId !== null && !material
    const name = stepName(step, materials)
    const isActive = step.id === selected?.id
    const isOnAir = run.queueId === queue?.id && run.activeId === step.id
    const named = (text: string) => element(document, 'span', isOwnTitle(text) ? OWN : {}, text)
    const details = [
      ...(material && material.name !== name ? [named(material.name)] : isMissing ? [UNAVAILABLE] : []),
      ...(step.overlaySlots.length > 0 ? [`Оверлеи ${step.overlaySlots.join(', ')}`] : []),
    ]
    const created = element(
      document,
      'button',
      {
        type: 'button',
        class: ['row', 'two-line-row', isActive && 'active', isOnAir && 'is-running'].filter(Boolean).join(' '),
        'aria-pressed': String(isActive),
        'data-step-id': step.id,
        'data-field': step.id,
      },
      element(document, 'span', {}, ...(name ? [`${index + 1}. `, named(name)] : [`${index + 1}. Шаг`])),
      details.length > 0
        ? element(
            document,
            'small',
            { class: isMissing ? 'is-error' : null },
            ...details.flatMap((detail, place) => (place > 0 ? [' · ', detail] : [detail])),
          )
        : null,
      isOnAir ? element(document, 'span', { class: 'running-sign' }) : null,
    )
    created.addEventListener('click', () => actions.selectStep(step.id))
    return created
  }

  function steps(shown: ShownQueues): HTMLElement {
    const { queue, step, canEdit } = shown
    const all = queue?.steps ?? []
    const index = all.findIndex(({ id }) => id === step?.id)
    const named = (name: string) => ({ class: 'icon-button', 'aria-label': name, title: name })
    const ofStep = step
      ? [
          button('Запустить шаг', actions.runStep, { disabled: !canEdit || !hasShowQueueAction(step) }),
          button('↑', () => actions.moveStep(index, index - 1), {
            ...named('Переместить шаг раньше'),
            disabled: !canEdit || index === 0,
          }),
          button('↓', () => actions.moveStep(index, index + 1), {
            ...named('Переместить шаг позже'),
            disabled: !canEdit || index === all.length - 1,
          }),
          button('Удалить', actions.removeStep, { disabled: !canEdit }),
        ]
      : []
    return element(
      document,
      'div',
      { class: 'module-content', role: 'group', 'aria-label': 'Шаги очереди' },
      element(document, 'header', { class: 'section-title' }, element(document, 'span', {}, 'Шаги очереди'), ...ofStep),
      ...all.map((one, place) => stepRow(shown, one, place)),
      all.length === 0 ? element(document, 'p', {}, 'Добавьте шаг, чтобы выбрать материал или оверлеи.') : null,
      button('＋', actions.addStep, {
        ...named('Добавить шаг'),
        disabled: !canEdit || !queue || all.length >= MAX_SHOW_QUEUE_STEPS,
      }),
    )
  }

  function letReorder(list: HTMLElement, rows: string, onMove: (from: number, to: number) => void): void {
    bindListReorder({
      list,
      rows: () => [...list.querySelectorAll<HTMLElement>(rows)],
      canMove: () => actions.canMove() && list.isConnected,
      onMove,
      signal: drawn.signal,
    })
  }

  return Object.freeze({
    pane,
    /** The rest stays as it is until somebody looks at it. */
    drawToolbar(shown: ShownQueues): void {
      pane.firstElementChild?.remove()
      pane.prepend(toolbar(shown))
    },
    draw(shown: ShownQueues): void {
      drawn.abort()
      drawn = new AbortController()
      const giveFocusBack = focus.keep()
      const scrollBack = scrolling.keep()
      const { queue, step } = shown
      const [queues, list] = [rail(shown), steps(shown)]
      const details = queue && step ? editor(shown, queue, step) : null
      pane.replaceChildren(toolbar(shown), element(document, 'div', { class: 'module-body' }, queues, list, details))
      scrollBack(list, queue, step)
      giveFocusBack(shown.canSelect && !shown.run.busy)
      letReorder(queues, '[data-queue-id]', actions.moveQueue)
      letReorder(list, '[data-step-id]', actions.moveStep)
    },
    focus: focus.give,
    endDrag: () => drawn.abort(),
  })
}

export type ShowQueueView = ReturnType<typeof createShowQueueView>
