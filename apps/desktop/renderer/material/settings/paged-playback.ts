/*
 * Builds a block of form controls for timed page turning and translates between them and a
 * settings record in both directions. A `change` event bubbling up to the root becomes a patch of
 * one field and goes to the `change` callback, while `fill` writes a material's settings back into
 * the same controls. The record holds milliseconds and the inputs show seconds, so the factor 1000
 * is applied on the way out and undone on the way in.
 */
import type { PageTransitionSetting } from '#contracts/presentation/page-transition.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { textOf } from '#contracts/core/shape.ts'
import { element } from '../../toolkit/element.ts'
import type { MaterialPatch } from './patch-queue.ts'
import { choiceList, followHand, isSettingControl, labelledLine, tickLine, writeField } from './setting-fields.ts'

const TRANSITIONS = [
  ['cut', 'Без перехода'],
  ['dissolve', 'Растворение'],
  ['fade', 'С затемнения'],
  ['slide', 'Сдвиг'],
  ['zoom', 'Масштабирование'],
  ['wipe', 'Шторка'],
] as const satisfies readonly (readonly [PageTransitionSetting, string])[]

const AUTOPLAY = 'Автовоспроизведение при переходе в Основной экран'
/**
 * Both values are milliseconds. `fill` falls back to them when a stored time is missing, zero or
 * not a number, and `PAGED_DEFAULTS` spreads them in, so a reset and an empty record show the same
 * times.
 */
const PLAIN = { intervalMs: 5000, transitionDurationMs: 500 }

export const PAGED_DEFAULTS = Object.freeze({ autoplay: false, loop: false, transitionType: 'cut', ...PLAIN })

export interface PagedPlaybackOptions {
  readonly className: string
  /** By this attribute the controls are found. */
  readonly mark: string
  readonly canShuffle: boolean
  readonly change: (patch: MaterialPatch) => void
}

/** How the pages of a document or the pictures of a folder turn by themselves. */
export function createPagedPlayback(document: Document, { className, mark, canShuffle, change }: PagedPlaybackOptions) {
  const tick = (key: string, words: string) => ({ key, ...tickLine(document, words, { [mark]: key }) })
  const autoplay = tick('autoplay', AUTOPLAY)
  const loop = tick('loop', 'Зациклить показ')
  // Built in either case, but without `canShuffle` it enters neither `ticks` nor the root, so it
  // is neither read nor filled.
  const shuffle = tick('shuffle', 'Случайный порядок')
  const ticks = canShuffle ? [autoplay, loop, shuffle] : [autoplay, loop]

  const seconds = (key: string, field: keyof typeof PLAIN, [min, max, step]: readonly [number, number, number]) => ({
    field,
    input: element(document, 'input', { type: 'number', [mark]: key, min, max, step }),
  })
  const interval = seconds('intervalSeconds', 'intervalMs', [0.25, 3600, 0.25])
  const duration = seconds('transitionDurationSeconds', 'transitionDurationMs', [0.05, 10, 0.05])
  const transition = choiceList(document, { [mark]: 'transitionType' }, TRANSITIONS)
  const durationLine = labelledLine(document, 'Длительность перехода, сек.', element(document, 'span'), duration.input)
  const root = element(
    document,
    'div',
    { class: className },
    autoplay.line,
    labelledLine(document, 'Интервал показа, сек.', element(document, 'span'), interval.input),
    loop.line,
    canShuffle ? shuffle.line : null,
    labelledLine(document, 'Переход', transition),
    durationLine,
  )
  const hand = followHand(root)

  // Finds the control by identity, not by its attribute. Seconds are rounded to whole
  // milliseconds: an input of 2.5 gives `intervalMs: 2500`. Other targets give undefined, and then
  // nothing is reported.
  function patchOf(control: EventTarget | null): MaterialPatch | undefined {
    const ticked = ticks.find(({ box }) => box === control)
    if (ticked) return { [ticked.key]: ticked.box.checked }
    const timed = [interval, duration].find(({ input }) => input === control)
    if (timed) return { [timed.field]: Math.round(Number(timed.input.value) * 1000) }
    return control === transition ? { transitionType: transition.value } : undefined
  }

  root.addEventListener('change', ({ target }) => {
    const patch = isSettingControl(target) ? patchOf(target) : undefined
    if (patch) change(patch)
  })

  return {
    root,
    fill({ settings }: Material): void {
      for (const { key, box } of ticks) box.checked = settings[key] === true
      // An input that `hand` reports as held is skipped, so a repaint does not replace its text.
      // Otherwise 7500 is written as "7.5", and a missing interval as "5".
      for (const { field, input } of [interval, duration])
        if (!hand.holds(input)) writeField(input, String((Number(settings[field]) || PLAIN[field]) / 1000))
      const type = textOf(settings['transitionType']) || 'cut'
      transition.value = type
      // A cut has no length to set, so its duration is locked here. Only `fill` does this, so the
      // lock follows the record and not the list itself.
      duration.input.disabled = type === 'cut'
      durationLine.classList.toggle('is-disabled', type === 'cut')
    },
  }
}
