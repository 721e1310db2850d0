import type { Material } from '#contracts/project/project-document.ts'
import { wheelValueDelta } from '../../toolkit/editable-value-wheel.ts'
import { element } from '../../toolkit/element.ts'
import { followHand, labelledLine, writeField } from './setting-fields.ts'

export interface VideoTrimOptions {
  readonly opened: () => Material | undefined
  /** The frame under a handle that moves, in seconds. */
  readonly look: (position: number) => void
  readonly commit: (range: { readonly trimStart: number; readonly trimEnd: number }) => void
}

type Bound = 'trimStart' | 'trimEnd'

const STEP = 0.1
const ROUNDING = 1e-6
const SETTLE_MS = 160
/** The bar can be drawn for a film whose length nobody knows. */
const LEAST_DURATION = 0.1

const within = (value: number, least: number, most: number) => Math.max(least, Math.min(most, value))
const durationOf = (material: Material | undefined) => Math.max(0, Number(material?.metadata?.['duration']) || 0)

/** The range of a film: two handles over one bar, and the same two bounds as numbers. */
export function createVideoTrim(document: Document, { opened, look, commit }: VideoTrimOptions) {
  const attributes = (key: Bound, label: string) => ({ 'data-video-setting': key, 'aria-label': label, min: 0, step: STEP })
  const bound = (key: Bound, label: string) => ({
    key,
    handle: element(document, 'input', { type: 'range', ...attributes(key, label), 'data-wheel-native': 'local' }),
    field: element(document, 'input', { type: 'number', ...attributes(key, label) }),
  })
  const start = bound('trimStart', 'Начало, сек.')
  const end = bound('trimEnd', 'Конец, сек.')
  const bounds = [start, end]
  const summary = element(document, 'output', { 'data-video-trim-summary': true })
  const bar = element(document, 'div', { class: 'video-trim', 'data-video-trim': true }, start.handle, end.handle)
  const root = element(
    document,
    'div',
    {},
    element(document, 'div', { class: 'setting-line' }, element(document, 'span', {}, 'Диапазон видео'), bar, summary),
    labelledLine(document, 'Начало, сек.', element(document, 'span'), start.field),
    labelledLine(document, 'Конец, сек.', element(document, 'span'), end.field),
  )

  const hand = followHand(root)
  /** The handle that the wheel turns when it stands beside both. */
  let remembered: HTMLInputElement | undefined
  const collected = new Map<HTMLInputElement, number>()
  let turned:
    { readonly handle: HTMLInputElement; readonly materialId: string; readonly timer: ReturnType<typeof setTimeout> } | undefined

  const boundOf = (control: EventTarget | null) => bounds.find(({ handle, field }) => handle === control || field === control)
  const handleOf = (target: EventTarget | null) => bounds.find(({ handle }) => handle === target)?.handle

  /** Answers where the handle stands: what the operator is moving stays where he has it. */
  function show({ handle, field }: (typeof bounds)[number], value: number): number {
    if (turned?.handle === handle || hand.holds(handle) || hand.holds(field)) return Number(handle.value)
    for (const one of [handle, field]) writeField(one, String(value))
    return value
  }

  function paint(from: number, to: number, duration: number): void {
    const length = Math.max(LEAST_DURATION, duration)
    const left = within(from, 0, length)
    const right = within(to, left, length)
    bar.style.setProperty('--video-trim-start', `${(left / length) * 100}%`)
    bar.style.setProperty('--video-trim-end', `${(right / length) * 100}%`)
    summary.textContent = `${left.toFixed(1)} — ${right.toFixed(1)}`
  }

  /** An emptied end is the end of the film, and so is the last place that a handle can reach. */
  function endBy(control: HTMLInputElement, duration: number): number {
    const isLast = control === end.handle && Number(control.value) + STEP > duration + ROUNDING
    return control.value === '' || isLast ? duration : Number(control.value)
  }

  /** Takes over what the operator did with a control. */
  function read(control: HTMLInputElement) {
    const duration = durationOf(opened())
    const isStart = boundOf(control)?.key === 'trimStart'
    const value = isStart ? Number(control.value) : endBy(control, duration)
    const former = { from: Number(start.field.value), to: Number(end.field.value) || duration }
    const trimStart = isStart ? Math.max(0, Math.min(former.to, duration, value)) : former.from
    const trimEnd = isStart ? former.to : Math.max(trimStart, Math.min(duration, value))
    for (const [{ handle, field }, text] of [
      [start, String(trimStart)],
      [end, String(trimEnd)],
    ] as const)
      for (const one of [handle, field]) writeField(one, text)
    paint(trimStart, trimEnd, duration)
    return { trimStart, trimEnd, position: isStart ? trimStart : trimEnd }
  }

  function settle(control: HTMLInputElement): void {
    const { trimStart, trimEnd } = read(control)
    commit({ trimStart, trimEnd })
  }

  function flushWheel(): void {
    if (!turned) return
    const { handle, materialId, timer } = turned
    clearTimeout(timer)
    turned = undefined
    if (opened()?.id === materialId) settle(handle)
  }

  function turn(event: WheelEvent): void {
    const handle = (remembered = handleOf(event.target) ?? remembered)
    const material = opened()
    if (!handle || !event.cancelable || handle.disabled || handle.readOnly || material?.kind !== 'video') return
    const delta = wheelValueDelta(event, false)
    if (delta === 0) return
    event.preventDefault()
    event.stopPropagation()
    const whole = (collected.get(handle) ?? 0) + delta
    const steps = Math.trunc(whole)
    collected.set(handle, whole - steps)
    const before = handle.value
    if (steps > 0) handle.stepUp(steps)
    else if (steps < 0) handle.stepDown(-steps)
    if (handle.value === before) return
    look(read(handle).position)
    clearTimeout(turned?.timer)
    turned = { handle, materialId: material.id, timer: setTimeout(flushWheel, SETTLE_MS) }
  }

  bar.addEventListener('wheel', turn, { passive: false })
  bar.addEventListener('pointermove', ({ target }) => (remembered = handleOf(target) ?? remembered))
  for (const { handle, field } of bounds) {
    handle.addEventListener('input', () => look(read(handle).position))
    for (const control of [handle, field]) control.addEventListener('change', () => settle(control))
  }

  return Object.freeze({
    root,
    fill(material: Material): void {
      const duration = durationOf(material)
      const { trimStart, trimEnd } = material.settings
      const from = within(Number(trimStart) || 0, 0, duration)
      const to = within(typeof trimEnd === 'number' ? trimEnd : duration, from, duration)
      for (const { handle, field } of bounds) for (const one of [handle, field]) one.max = String(duration)
      paint(show(start, from), show(end, to), duration)
    },
    /** Ends a turn of the wheel at once. */
    flushWheel,
    forgetHandle(): void {
      remembered = undefined
      hand.letGo()
    },
    dispose(): void {
      clearTimeout(turned?.timer)
      turned = undefined
    },
  })
}

export type VideoTrim = ReturnType<typeof createVideoTrim>
