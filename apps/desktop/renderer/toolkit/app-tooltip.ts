import { element } from './element.ts'

export interface AppTooltipOptions {
  readonly document: Document
  readonly window: Window
}

interface Point {
  readonly x: number
  readonly y: number
}

const OFFSET = 14
const MARGIN = 4
const LONGEST_DELAY = 10_000
const OUT_OF_SIGHT = '-9999px'
const HAS_TEXT = '[title], [data-app-tooltip]'

/** One styled tooltip for the whole page, in place of the browser's own. It follows the pointer and the keyboard's focus. */
export function createAppTooltipController({ document, window }: AppTooltipOptions) {
  const tooltip = element(document, 'div', {
    id: 'appTooltip',
    class: 'app-tooltip',
    role: 'tooltip',
    translate: 'no',
    popover: 'manual',
  })
  document.body.append(tooltip)

  const listeners = new AbortController()
  let target: HTMLElement | null = null
  let ownTitle: string | null = null
  let pointer: Point | null = null
  let timer: number | undefined

  /** A view may write the title anew while the pointer rests on it, and the browser would show it in its own way. */
  const titles = new MutationObserver(() => queueMicrotask(takeTitle))

  function takeTitle(): void {
    const title = target?.getAttribute('title') ?? null
    if (!target || title === null) return
    ownTitle = title
    target.removeAttribute('title')
    if (!tooltip.classList.contains('visible') || target.dataset.appTooltip !== undefined) return
    tooltip.textContent = title
    place()
  }

  /** Nothing shows until the pointer comes again. The title stays away, or the browser would show it now. */
  function dismiss(): void {
    window.clearTimeout(timer)
    if (tooltip.classList.contains('visible')) tooltip.hidePopover()
    tooltip.classList.remove('visible')
    tooltip.style.left = tooltip.style.top = OUT_OF_SIGHT
  }

  function hide(): void {
    dismiss()
    titles.disconnect()
    if (target && ownTitle !== null && !target.hasAttribute('title')) target.setAttribute('title', ownTitle)
    target = null
    ownTitle = null
  }

  /** The focus is elsewhere; the pointer may still be here. */
  const withdraw = () => (target?.matches(':hover') ? dismiss() : hide())

  function place(): void {
    if (!target?.isConnected) return hide()
    const box = target.getBoundingClientRect()
    const { x, y } = pointer ?? { x: box.left, y: box.bottom }
    const within = (wanted: number, size: number, room: number) =>
      `${Math.max(MARGIN, Math.min(wanted + OFFSET, room - size - MARGIN))}px`
    tooltip.style.left = within(x, tooltip.offsetWidth, window.innerWidth)
    tooltip.style.top = within(y, tooltip.offsetHeight, window.innerHeight)
  }

  function reveal(text: string): void {
    tooltip.textContent = text
    tooltip.classList.add('visible')
    // Opened anew each time: what opens last stands highest, also above a modal dialog.
    if (tooltip.isConnected) tooltip.showPopover()
    place()
  }

  function show(candidate: HTMLElement): void {
    const text = candidate.dataset.appTooltip ?? candidate.getAttribute('title') ?? (candidate === target ? ownTitle : '')
    if (!text) return hide()
    if (candidate === target) {
      if (tooltip.classList.contains('visible')) place()
      return
    }
    hide()
    target = candidate
    takeTitle()
    titles.observe(candidate, { attributeFilter: ['title'] })
    const delay = Math.min(LONGEST_DELAY, Math.max(0, Number(candidate.dataset.appTooltipDelay) || 0))
    if (delay === 0) return reveal(text)
    timer = window.setTimeout(() => (candidate === target && candidate.isConnected ? reveal(text) : hide()), delay)
  }

  // While a title is taken away its element carries none, so the present target is found by itself.
  function candidateOf(event: Event): HTMLElement | null {
    const from = event.target instanceof Element ? event.target : null
    const titled = from?.closest<HTMLElement>(HAS_TEXT) ?? null
    return target?.contains(from) && !(titled && target.contains(titled)) ? target : titled
  }

  function listen<Type extends keyof DocumentEventMap>(
    type: Type,
    handler: (event: DocumentEventMap[Type]) => void,
    capture = false,
  ) {
    document.addEventListener(type, handler, { capture, signal: listeners.signal })
  }

  listen('pointerover', (event) => {
    pointer = { x: event.clientX, y: event.clientY }
    const candidate = candidateOf(event)
    if (candidate) show(candidate)
  })
  listen('pointermove', (event) => {
    pointer = { x: event.clientX, y: event.clientY }
    if (tooltip.classList.contains('visible')) place()
  })
  listen('pointerout', (event) => {
    if (!(event.relatedTarget instanceof Node && target?.contains(event.relatedTarget))) hide()
  })
  listen('focusin', (event) => {
    // A click focuses too, but whoever clicks has read the tooltip already.
    if (!(event.target instanceof Element) || !event.target.matches(':focus-visible')) return
    pointer = null
    const candidate = candidateOf(event)
    if (candidate) show(candidate)
  })
  listen('focusout', withdraw)
  // Whoever acts has read it, and it would cover what he does.
  for (const type of ['scroll', 'pointerdown', 'keydown'] as const) listen(type, dismiss, true)
  window.addEventListener('blur', withdraw, { signal: listeners.signal })

  function dispose(): void {
    listeners.abort()
    hide()
    tooltip.remove()
  }

  return Object.freeze({ hide, dispose })
}

export type AppTooltipController = ReturnType<typeof createAppTooltipController>
