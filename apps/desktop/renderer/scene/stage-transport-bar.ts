import type { DirectionStage } from '#contracts/output/directions.ts'
import { clockText } from '../toolkit/clock-text.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { bindStepKeys } from './step-keys.ts'
import { isTimed, type StageTransport, type TimeTransport } from './stage-transport-state.ts'

/** All that a transport bar shows. */
interface Look {
  readonly kind: string
  readonly pages: string
  readonly time: string
  /** Characters of the longest text that the counter in use will show. */
  readonly longest: number
  readonly min: number
  readonly max: number
  readonly value: number
}

const IDLE: Look = { kind: '', pages: '0 / 0', time: '00:00 - 00:00', longest: 0, min: 0, max: 0, value: 0 }

function timeText({ position, duration, min = 0, max = duration, pingPong, direction }: TimeTransport): string {
  if (!pingPong) return `${clockText(position)} - ${clockText(duration)}`
  const isReverse = direction === 'reverse'
  return [clockText(position), isReverse ? '←' : '→', clockText(isReverse ? min : max)].join(' ')
}

function lookOf(transport: StageTransport | null): Look {
  if (!transport) return IDLE
  if (isTimed(transport)) {
    const { position, duration, min = 0, max = duration } = transport
    const longest = timeText({ ...transport, position: Math.max(max, duration) }).length
    return { ...IDLE, time: timeText(transport), longest, min, max, value: position }
  }
  const isPaged = 'page' in transport
  const value = isPaged ? transport.page : transport.index
  const max = isPaged ? transport.pageCount : transport.count
  const kind = isPaged ? (transport.kind ?? 'pdf') : 'image-folder'
  const longest = `${max} / ${max}`.length
  return { ...IDLE, kind, pages: `${value} / ${max}`, longest, min: 1, max, value }
}

/** Of the bar's length: nobody sees a film's slider go on by less, and the page would be drawn for it. */
const LEAST_MOVE = 0.002
/** In seconds, while the wheel or the keys may go on from where it stands. */
const LEAST_SECONDS = 0.1

/** Films are drawn several times a second: only what differs is written. */
function write<Target extends object>(target: Target, values: Partial<Target>): void {
  for (const key of Object.keys(values) as (keyof Target)[]) {
    const value = values[key]
    if (value !== undefined && target[key] !== value) target[key] = value
  }
}

function writeAttribute(element: Element, name: string, value: string | null): void {
  if (element.getAttribute(name) === value) return
  if (value === null) element.removeAttribute(name)
  else element.setAttribute(name, value)
}

export interface TransportBarParts {
  readonly bar: HTMLElement
  readonly range: HTMLInputElement
  readonly time: Element | null
  readonly pages: Element | null
  /** By what a press does. */
  readonly buttons: readonly (readonly [action: string, button: HTMLButtonElement])[]
}

/** Shows on the buttons, the slider and the counters of a bar how a material stands. */
export function createTransportBarView({ bar, range, time, pages, buttons }: TransportBarParts) {
  function drawRange(transport: StageTransport | null, { kind, min, max, value }: Look, isHeld: boolean): void {
    const isDiscrete = kind !== ''
    const timed = transport && isTimed(transport) ? transport : null
    write(range, {
      disabled: !transport,
      step: isDiscrete ? '1' : '0.001',
      min: String(min),
      max: String(max),
    })
    const isAtHand = range.matches(':hover, :focus')
    const least = timed?.playing === true ? Math.min((max - min) * LEAST_MOVE, isAtHand ? LEAST_SECONDS : Infinity) : 0
    const distance = Math.abs(Number(range.value) - value)
    if (!isHeld && distance > 0 && distance >= least) range.value = String(value)
    writeAttribute(range, 'data-transport-kind', kind)
    writeAttribute(range, 'data-wheel-step', isDiscrete ? '1' : '0.1')
    writeAttribute(range, 'data-direction', timed?.direction ?? '')
    writeAttribute(range, 'aria-valuenow', isDiscrete ? String(value) : null)
    range.classList.toggle('ping-pong-active', timed?.pingPong === true)
  }

  function drawButton(
    action: string,
    button: HTMLButtonElement,
    transport: StageTransport | null,
    { min, max, value }: Look,
  ): void {
    const isAtEnd = (action === 'previous' && value <= min) || (action === 'next' && value >= max)
    write(button, { disabled: !transport || (isAtEnd && !transport.stepsItself) })
    const isActive = (action === 'play' && transport?.playing === true) || (action === 'pause' && transport?.playing === false)
    button.classList.toggle('active', isActive)
    // The others do something once: no screen reader shall call them switches.
    writeAttribute(button, 'aria-pressed', action === 'play' || action === 'pause' ? String(isActive) : null)
  }

  /** With `isHeld` the operator drags the bar, and it stays where he has it. */
  return function draw(transport: StageTransport | null, isHeld = false): void {
    const look = lookOf(transport)
    if (pages) write(pages, { textContent: look.pages })
    if (time) write(time, { textContent: look.time })
    // The bar beside them must not change its length under the operator's pointer.
    bar.style.setProperty('--longest-count', `${look.longest}ch`)
    drawRange(transport, look, isHeld)
    for (const [action, button] of buttons) drawButton(action, button, transport, look)
  }
}

/** The buttons, the bar and the counters under a stage. */
export function createStageTransportBar(document: Document, surface: DirectionStage, signal: AbortSignal) {
  const group = pageElement(document, `[data-transport-surface='${surface}']`)
  const bar = group.closest<HTMLElement>('.lyr-stage-transport') ?? group
  const range = pageElement<HTMLInputElement>(document, `#${surface}Progress`)
  const buttons = [...group.querySelectorAll<HTMLButtonElement>('[data-transport-action]')].map(
    (button) => [button.dataset['transportAction'] ?? '', button] as const,
  )
  const takeButtons = surface === 'program' ? document.querySelectorAll<HTMLElement>('#sceneTake, [data-take-effect]') : []
  return {
    range,
    ...bindStepKeys(group, buttons, signal, takeButtons),
    draw: createTransportBarView({
      bar,
      range,
      time: bar.querySelector('.time-counter'),
      pages: bar.querySelector('.screen-counter'),
      buttons,
    }),
    onAction(act: (action: string) => unknown): void {
      group.addEventListener(
        'click',
        ({ target }) => {
          const button = target instanceof Element ? target.closest<HTMLElement>('[data-transport-action]') : null
          if (button?.dataset['transportAction']) act(button.dataset['transportAction'])
        },
        { signal },
      )
    },
  }
}

export type StageTransportBar = ReturnType<typeof createStageTransportBar>
