/** What a plain clicker sends, and what a laptop has. */
const STEPS: Readonly<Record<string, 'previous' | 'next'>> = {
  ArrowLeft: 'previous',
  PageUp: 'previous',
  ArrowRight: 'next',
  PageDown: 'next',
}
const BARS = '.lyr-stage-transport, .workspace-transport'
/** Whatever of a desk is clicked and has no use for these keys. */
const IDLE = 'body, button, .media-item, .stream-material-card, .workspace-panel'

/** Whether nobody there has a use for the key. */
function isFree({ target, key, defaultPrevented }: KeyboardEvent): boolean {
  if (!(target instanceof Element) || target.closest('dialog, [role="menu"]')) return false
  // Fields and faders have use for the arrows, but not for what a clicker sends.
  if (target.matches('input, select') && !target.closest(BARS)) return key.startsWith('Page')
  return target.matches(IDLE) && !defaultPrevented
}

/**
 * Lets the keys press the step buttons of a transport while it, or a button that brings material there, has the focus.
 */
export function bindStepKeys(
  group: HTMLElement,
  buttons: readonly (readonly [action: string, button: HTMLButtonElement])[],
  signal: AbortSignal,
  takeButtons: Iterable<HTMLElement> = [],
) {
  const { ownerDocument: document } = group
  // The bar beside the buttons has the focus once a page was chosen on it by mouse: the speaker's clicker goes on from there.
  const around = group.parentElement ?? group
  const hasPages = () => around.querySelector('[data-transport-kind=""]') === null

  function press(event: KeyboardEvent): void {
    const step = event.ctrlKey || event.altKey || event.metaKey ? undefined : STEPS[event.key]
    if (!step) return
    event.preventDefault()
    // Whoever holds the key means one step.
    if (!event.repeat) buttons.find(([action]) => action === step)?.[1].click()
  }

  around.addEventListener(
    'keydown',
    (event) => {
      const { target, key } = event
      // The bar moves by arrow keys itself, and through a film by all keys.
      if (target instanceof HTMLInputElement && !(target.dataset['transportKind'] && key.startsWith('Page'))) return
      // Whoever was given the keys has them for pages: a film that came on air since must not jump.
      if (target !== group || hasPages()) press(event)
    },
    { signal },
  )

  // Whoever takes by keyboard stays on that button, and turns the pages from there.
  for (const button of takeButtons) button.addEventListener('keydown', (event) => hasPages() && press(event), { signal })

  // Whoever turns pages by key does everything else by mouse meanwhile, and turns on from there.
  let isLast = false
  /** One workspace serves several displays: it has the keys again only where he turned pages in it. */
  const displayHere = () => around.closest<HTMLElement>('[data-direction-id]')?.dataset['directionId']
  let display: string | undefined
  /** Whoever goes on by keyboard means what he comes to, and may want to scroll there. */
  let comesByTab = false
  document.addEventListener('pointerdown', () => (comesByTab = false), { signal, capture: true })
  const isClosed = () => around.closest('[hidden], .hidden') !== null
  const isCovered = () => isClosed() || around.closest('[inert]') !== null
  document.addEventListener(
    'focusin',
    ({ target }) => {
      if (isClosed() && displayHere() === undefined) isLast = false
      else if (target instanceof Element && target.closest(BARS) && (isClosed() || !isCovered())) {
        isLast = around.contains(target)
        display = displayHere()
      }
    },
    { signal },
  )
  document.addEventListener(
    'keydown',
    (event) => {
      if (event.key === 'Tab') comesByTab = true
      const hasKeys = isLast && display === displayHere() && !comesByTab
      if (hasKeys && isFree(event) && !isCovered() && hasPages()) press(event)
    },
    { signal },
  )

  function takeKeys(): void {
    group.tabIndex = -1
    group.focus({ preventScroll: true })
  }

  return {
    takeKeys,
    /**
     * The same, but whoever has clicked something else meanwhile keeps the focus there, and turns the pages from there. One who has
     * opened the desk of another display keeps the keys for that.
     */
    offerKeys(): void {
      const { activeElement } = document
      if (activeElement === document.body) takeKeys()
      else if (!isCovered() && !activeElement?.closest(BARS)) group.dispatchEvent(new FocusEvent('focusin', { bubbles: true }))
    },
  }
}
