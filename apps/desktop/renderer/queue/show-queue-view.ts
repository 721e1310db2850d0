import type { Material } from '#contracts/project/project-document.ts'
import {
  canLinkShowQueues,
  MAX_SHOW_QUEUE_STEPS,
  MAX_SHOW_QUEUE_TITLE_LENGTH,
  MAX_SHOW_QUEUES,
  type ShowQueue,
  type ShowQueueCollection,
  type ShowQueueStep,
} from '#contracts/queue/show-queue.ts'
import { SCENE_TAKE_TRANSITION_DURATIONS, SCENE_TAKE_TRANSITION_TYPES } from '#contracts/scene/take-transition.ts'
import { ownField } from '#contracts/core/shape.ts'
import { canAdvanceOnEnd, canLoopShowQueueMaterial, hasShowQueueAction } from '#domain/queue/show-queue-step.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { formatTakeTransitionDuration, TAKE_TRANSITION_LABELS } from '../take/take-transition-text.ts'
import { element, type ElementAttributes } from '../toolkit/element.ts'
import type { Choice } from '../toolkit/setting-row.ts'
import { queueName, stepName } from './show-queue-names.ts'
import type { ShowQueueRunnerSnapshot } from './show-queue-runner.ts'

export interface ShownQueues {
  readonly collection: ShowQueueCollection
  readonly queue: ShowQueue | undefined
  readonly step: ShowQueueStep | undefined
  readonly materials: ReadonlyMap<string, Material>
  readonly overlays: readonly (object | null)[]
  readonly run: ShowQueueRunnerSnapshot
  readonly canSelect: boolean
  readonly canEdit: boolean
  readonly renaming: ShowQueue | undefined
  readonly status: string
}

type StepPatch = Partial<ShowQueueStep>

export interface ShowQueueActions {
  readonly start: () => void
  readonly next: () => void
  readonly stop: () => void
  readonly selectQueue: (queueId: string) => void
  readonly addQueue: () => void
  readonly openMenu: (event: MouseEvent, queue: ShowQueue) => void
  readonly rename: (name: string) => void
  readonly endRename: () => void
  readonly selectStep: (stepId: string) => void
  readonly runStep: () => void
  readonly moveStep: (from: number, to: number) => void
  readonly removeStep: () => void
  readonly addStep: () => void
  readonly changeStep: (patch: StepPatch) => void
  readonly follow: (queueId: string | null) => void
}

const ADVANCE = { manual: 'Вручную', timed: 'Через заданное время', ended: 'По окончании материала' } as const
const UNAVAILABLE = 'Материал недоступен'
const isRunning = ({ busy, state }: ShowQueueRunnerSnapshot) => busy || state === 'running'
const middleOf = (part: Element) => part.getBoundingClientRect().top + part.clientHeight / 2
const isInSight = (row: Element, list: Element) => Math.abs(middleOf(row) - middleOf(list)) < list.clientHeight / 2
/** Names that the operator gave are not translated. */
const OWN = { translate: 'no' } as const
const isOwnTitle = (title: string) => title !== '' && !isStudioMadeName(title)

/** Draws the pane of the queues from scratch. Whoever has the focus keeps it, by the name of his field. */
export function createShowQueueView(document: Document, actions: ShowQueueActions) {
  const pane = element(document, 'section', {
    id: 'showQueueWorkspacePane',
    class: 'module pane',
    'aria-label': 'Очередь',
    hidden: true,
  })

  function button(label: string, act: () => void, attributes: ElementAttributes = {}): HTMLButtonElement {
    const name = attributes['aria-label'] ?? label
    const created = element(document, 'button', { type: 'button', 'data-field': name, ...attributes }, label)
    created.addEventListener('click', act)
    return created
  }

  function choice(
    label: string,
    options: readonly Choice[],
    value: string,
    disabled: boolean,
    change: (value: string) => void,
  ): HTMLElement {
    const select = element(
      document,
      'select',
      { 'data-field': label, 'aria-label': label, disabled },
      ...options.map(({ value: own, text, disabled: off = false, isOwnName = false }) =>
        element(document, 'option', { value: own, disabled: off, ...(isOwnName && OWN) }, text),
      ),
    )
    select.value = value
    select.addEventListener('change', () => change(select.value))
    return element(document, 'label', { class: 'setting-line' }, element(document, 'span', {}, label), select)
  }

  function field(label: string, attributes: ElementAttributes, change: (input: HTMLInputElement) => void): HTMLElement {
    const input = element(document, 'input', { 'data-field': label, 'aria-label': label, ...attributes })
    input.addEventListener('change', () => change(input))
    return element(document, 'label', { class: 'setting-line' }, element(document, 'span', {}, label), input)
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
      button('Запустить очередь', pressOn(actions.start), { disabled: !canStart }),
      button('Следующий шаг', pressOn(actions.next), { class: 'main-button', 'data-field': 'next', disabled: !canGoOn }),
      button('Остановить очередь', actions.stop, { disabled: !isRunning(run) }),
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
    const details = [
      ...(material && material.name !== name ? [element(document, 'span', OWN, material.name)] : isMissing ? [UNAVAILABLE] : []),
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
      element(document, 'span', name ? OWN : {}, name ? `${index + 1}. ${name}` : `${index + 1}. Шаг`),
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

  function overlaySwitches({ overlays, canEdit }: ShownQueues, step: ShowQueueStep): HTMLElement {
    const offered = overlays.flatMap((definition, index) => {
      const slot = index + 1
      const isIncluded = step.overlaySlots.includes(slot)
      if (!definition && !isIncluded) return []
      const isMissing = !definition || ownField(definition, 'sourceAvailable') === false
      const text = [ownField(definition, 'title'), ownField(definition, 'text')].find(
        (one) => typeof one === 'string' && one !== '',
      )
      const toggle = element(document, 'button', {
        type: 'button',
        class: isIncluded ? 'active' : null,
        role: 'switch',
        'aria-checked': String(isIncluded),
        'aria-label': `Оверлей ${slot}`,
        'data-field': `overlay-${slot}`,
        title: isMissing ? 'Недоступен' : typeof text === 'string' ? text.slice(0, 72) : null,
        'data-own-title': !isMissing,
        disabled: !canEdit || (isMissing && !isIncluded),
      })
      toggle.textContent = String(slot)
      toggle.addEventListener('click', () => {
        const others = step.overlaySlots.filter((one) => one !== slot)
        actions.changeStep({ overlaySlots: isIncluded ? others : [...others, slot].toSorted((a, b) => a - b) })
      })
      return [toggle]
    })
    const content = offered.length > 0 ? offered : ['Создайте оверлей в разделе «Оверлеи».']
    return element(
      document,
      'div',
      { class: 'setting-line' },
      element(document, 'span', {}, 'Показать оверлеи'),
      element(document, 'div', { class: 'preset-line fills-line' }, ...content),
    )
  }

  function followUp({ collection, canEdit }: ShownQueues, queue: ShowQueue): HTMLElement {
    const candidates = collection.queues.filter(
      (one) => one.steps.some(hasShowQueueAction) && canLinkShowQueues(collection, queue.id, one.id),
    )
    const current = collection.queues.find(({ id }) => id === queue.nextQueueId)
    const isEmpty = current && !candidates.includes(current)
    const options = [
      { value: '', text: 'Завершить показ' },
      ...candidates.map((one) => ({ value: one.id, text: queueName(collection, one), isOwnName: isOwnTitle(one.title) })),
      ...(isEmpty ? [{ value: current.id, text: `${queueName(collection, current)} · пустая очередь`, disabled: true }] : []),
    ]
    return choice(
      'После завершения запустить очередь',
      options,
      queue.nextQueueId ?? '',
      !canEdit || (candidates.length === 0 && !current),
      (value) => actions.follow(value || null),
    )
  }

  function editor(shown: ShownQueues, queue: ShowQueue, step: ShowQueueStep): HTMLElement {
    const { materials, canEdit } = shown
    const { transition, advance } = step
    const material = step.materialId === null ? undefined : materials.get(step.materialId)
    const missing = step.materialId !== null && !material ? [{ value: step.materialId, text: UNAVAILABLE }] : []
    const materialOptions = [
      { value: '', text: 'Оставить текущий материал' },
      ...[...materials.values()].map(({ id, name }) => ({ value: id, text: name, isOwnName: !isStudioMadeName(name) })),
      ...missing,
    ]
    const durations = SCENE_TAKE_TRANSITION_DURATIONS.map((value) => ({
      value: String(value),
      text: formatTakeTransitionDuration(value),
    }))
    const isCut = transition.type === 'cut'
    const lines = [
      field(
        'Название',
        { type: 'text', value: step.title, maxlength: MAX_SHOW_QUEUE_TITLE_LENGTH, disabled: !canEdit },
        ({ value }) => actions.changeStep({ title: value }),
      ),
      choice('Материал', materialOptions, step.materialId ?? '', !canEdit, (value) => {
        const canEnd = canAdvanceOnEnd(materials.get(value))
        actions.changeStep({ materialId: value || null, ...(advance === 'ended' && !canEnd && { advance: 'manual' }) })
      }),
      choice(
        'Переход',
        SCENE_TAKE_TRANSITION_TYPES.map((value) => ({ value, text: TAKE_TRANSITION_LABELS[value] })),
        transition.type,
        !canEdit || !material,
        (value) => {
          const type = SCENE_TAKE_TRANSITION_TYPES.find((one) => one === value) ?? 'cut'
          actions.changeStep({ transition: { type, durationMs: type === 'cut' ? 0 : transition.durationMs || 500 } })
        },
      ),
      choice(
        'Длительность перехода',
        durations,
        String(isCut ? 500 : transition.durationMs),
        !canEdit || !material || isCut,
        (value) => actions.changeStep({ transition: { ...transition, durationMs: Number(value) } }),
      ),
      overlaySwitches(shown, step),
      choice(
        'Следующий шаг',
        Object.entries(ADVANCE).map(([value, text]) => ({
          value,
          text,
          disabled: value === 'ended' && !canAdvanceOnEnd(material),
        })),
        advance,
        !canEdit,
        (value) => actions.changeStep({ advance: value as ShowQueueStep['advance'] }),
      ),
    ]
    if (advance === 'timed') {
      const delay = { type: 'number', min: 0.1, max: 3600, step: 0.1, value: step.durationMs / 1000, disabled: !canEdit }
      lines.push(
        field('Задержка, с', delay, ({ valueAsNumber }) =>
          actions.changeStep({ durationMs: Math.min(3_600_000, Math.max(100, Math.round(valueAsNumber * 1000) || 100)) }),
        ),
      )
    }
    if (canLoopShowQueueMaterial(step, material)) {
      const loop = { type: 'checkbox', checked: step.loopMaterial !== false, disabled: !canEdit }
      lines.push(field('Зациклить видео на время шага', loop, ({ checked }) => actions.changeStep({ loopMaterial: checked })))
    }
    if (queue.steps.at(-1)?.id === step.id) lines.push(followUp(shown, queue))
    return element(
      document,
      'div',
      { class: 'module-details' },
      element(document, 'header', { class: 'section-title' }, element(document, 'span', {}, 'Настройки шага')),
      ...lines,
    )
  }

  /** Who gets the focus back. While a change is being stored or a step prepared, his field is switched off and can't take it. */
  let focused: string | undefined

  /** The step that ran and the one that was chosen when the steps were drawn last. */
  let running: string | undefined
  let chosen: string | undefined

  /** Whoever goes on by hand wants to see where he is, however far he has scrolled. */
  function pressOn(act: () => void): () => void {
    return () => {
      running = undefined
      act()
    }
  }

  /** While a queue goes on by itself, the operator may have scrolled away to read what comes later. */
  function isFollowed(): boolean {
    const row = pane.querySelector('.is-running')
    return running === undefined || !row?.parentElement || isInSight(row, row.parentElement)
  }

  /** Nobody can scroll in the middle of a show, nor for each step that he adds. */
  function bringIntoSight(list: Element, { queue, step }: ShownQueues, follows: boolean): void {
    const row = list.querySelector<HTMLElement>('.is-running')
    const id = row?.dataset['stepId']
    if (row && follows && id !== running) list.scrollTop += middleOf(row) - middleOf(list)
    else if (step && step.id !== chosen && step === queue?.steps.at(-1)) list.scrollTop = list.scrollHeight
    running = id
    chosen = step?.id
  }

  /** What is being typed and not stored yet. */
  function typedText(): Pick<HTMLInputElement, 'value' | 'selectionStart' | 'selectionEnd'> | undefined {
    const { activeElement: field } = document
    if (!(field instanceof HTMLInputElement) || !pane.contains(field) || field.value === field.defaultValue) return undefined
    return field.type === 'text' ? field : { value: field.value, selectionStart: null, selectionEnd: null }
  }

  return {
    pane,
    draw(shown: ShownQueues): void {
      const { activeElement: active } = document
      if (active instanceof HTMLElement && pane.contains(active)) focused = active.dataset['field']
      else if (active !== document.body) focused = undefined
      const typed = typedText()
      const follows = isFollowed()
      const scrolled = [...pane.querySelectorAll('.module-body > *')].map(({ scrollTop }) => scrollTop)
      const { queue, step } = shown
      const list = steps(shown)
      const body = element(
        document,
        'div',
        { class: 'module-body' },
        rail(shown),
        list,
        queue && step ? editor(shown, queue, step) : null,
      )
      pane.replaceChildren(toolbar(shown), body)
      for (const [index, part] of [...body.children].entries()) part.scrollTop = scrolled[index] ?? 0
      bringIntoSight(list, shown, follows)
      const again =
        focused && [...pane.querySelectorAll<HTMLElement>('[data-field]')].find(({ dataset }) => dataset['field'] === focused)
      // Later the operator has turned to something else: his keys must not press this one.
      if (shown.canSelect && !shown.run.busy) focused = undefined
      if (!again) return
      again.focus({ preventScroll: true })
      if (!typed || !(again instanceof HTMLInputElement)) return
      again.value = typed.value
      if (typed.selectionStart !== null) again.setSelectionRange(typed.selectionStart, typed.selectionEnd)
    },
    focus(name: string): void {
      const wanted = [...pane.querySelectorAll<HTMLElement>('[data-field]')].find(({ dataset }) => dataset['field'] === name)
      wanted?.focus({ preventScroll: true })
      if (wanted instanceof HTMLInputElement) wanted.select()
    },
  }
}

export type ShowQueueView = ReturnType<typeof createShowQueueView>
