/** What a second press would take back, or do to the next one. */
const PRESSED_ONCE = [
  ...['#sceneTake', '[data-take-effect]', '.workspace-take-button', '.air-button', '#blackoutBtn', '#calibrationBtn'],
  ...['[data-overlay-quick-slot]', '.workspace-slots button', '[data-overlay-action="toggle"]'],
  '#showQueueWorkspacePane header button',
].join()
/** Between two presses of a key by a hand that trembles. */
const TREMBLE_MS = 300

/** Some double-click everything: neither may TAKE bring the old picture back, nor the second press hit what has moved under the pointer. */
export function takeDoubleClicksAsOne(document: Document): void {
  let first: Element | null = null
  function refuseSecond(event: MouseEvent): void {
    const button = event.target instanceof Element ? event.target.closest('button') : null
    if (event.type === 'click' && event.detail === 1) first = button
    const isElsewhere = first !== null && first !== button
    if (event.detail !== 2 || !(isElsewhere || button?.matches(PRESSED_ONCE))) return
    // Pressing it would also give it the keys.
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  for (const name of ['mousedown', 'click', 'dblclick'] as const) document.addEventListener(name, refuseSecond, { capture: true })

  let last = { target: null as Element | null, at: 0 }
  function refuseSecondKey(event: KeyboardEvent): void {
    const { key, target, timeStamp: at } = event
    if ((key !== 'Enter' && key !== ' ') || !(target instanceof Element)) return
    // The queue draws its buttons anew with each step, and the new one gets the keys.
    const isSame = target === last.target || last.target?.isConnected === false
    const isSecond = isSame && at - last.at < TREMBLE_MS
    last = { target, at }
    if (isSecond && target.matches(PRESSED_ONCE)) event.preventDefault()
  }
  document.addEventListener('keydown', refuseSecondKey, { capture: true })
}
