import { ownField } from '#contracts/core/shape.ts'
import type { Material } from '#contracts/project/project-document.ts'
import {
  canLinkShowQueues,
  MAX_SHOW_QUEUE_TITLE_LENGTH,
  type ShowQueue,
  type ShowQueueCollection,
  type ShowQueueStep,
} from '#contracts/queue/show-queue.ts'
import { SCENE_TAKE_TRANSITION_DURATIONS, SCENE_TAKE_TRANSITION_TYPES } from '#contracts/scene/take-transition.ts'
import { canAdvanceOnEnd, canLoopShowQueueMaterial, hasShowQueueAction } from '#domain/queue/show-queue-step.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { formatTakeTransitionDuration, TAKE_TRANSITION_LABELS } from '../take/take-transition-text.ts'
import { element, type ElementAttributes } from '../toolkit/element.ts'
import type { Choice } from '../toolkit/setting-row.ts'
import { isOwnTitle, OWN, queueName, UNAVAILABLE } from './show-queue-names.ts'

/** What a step can be made of. */
export interface StepSurroundings {
  readonly collection: ShowQueueCollection
  readonly materials: ReadonlyMap<string, Material>
  readonly overlays: readonly (object | null)[]
  readonly canEdit: boolean
}

export interface StepEditorActions {
  readonly changeStep: (patch: Partial<ShowQueueStep>) => void
  /** Lets another queue begin after the last step, or none. */
  readonly follow: (queueId: string | null) => void
}

const ADVANCE = { manual: 'Вручную', timed: 'Через заданное время', ended: 'По окончании материала' } as const

/** Builds the settings of a step: what it shows, how, and what comes after it. */
export function createStepEditor(document: Document, actions: StepEditorActions) {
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

  function overlaySwitches({ overlays, canEdit }: StepSurroundings, step: ShowQueueStep): HTMLElement {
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

  function followUp({ collection, canEdit }: StepSurroundings, queue: ShowQueue): HTMLElement {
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

  return function build(shown: StepSurroundings, queue: ShowQueue, step: ShowQueueStep): HTMLElement {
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
}
