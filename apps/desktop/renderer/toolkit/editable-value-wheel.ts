const WHEELED = 'input:is([type="range"], [type="number"]):not([data-wheel-native="local"])'
const LOCKED = '[inert], [hidden], .hidden, [aria-disabled="true"]'
const PIXELS_PER_NOTCH = 40
const FORGET_FRACTION_AFTER = 450
const SETTLE = 150

/**
 * How many notches a wheel event asks for, with fraction. The wheel raises a value when it turns up; where turning down means
 * onwards, as on the bar of a stage, `verticalDown` is true.
 */
export function wheelValueDelta(event: WheelEvent, verticalDown: boolean): number {
  if (event.defaultPrevented || event.ctrlKey || event.metaKey) return 0
  const vertical = verticalDown ? event.deltaY : -event.deltaY
  const delta = Math.abs(event.deltaX) > Math.abs(event.deltaY) ? event.deltaX : vertical
  const notches = event.deltaMode === 0 ? delta / PIXELS_PER_NOTCH : delta
  return Number.isFinite(notches) ? notches : 0
}

const bound = (text: string, otherwise: number) => (text === '' || !Number.isFinite(Number(text)) ? otherwise : Number(text))

function stepInput(input: HTMLInputElement, notches: number): void {
  const wheelStep = Number(input.dataset.wheelStep)
  const notch = wheelStep > 0 ? wheelStep : input.step === 'any' ? 1 : null
  if (notch === null) {
    if (notches > 0) input.stepUp(notches)
    else input.stepDown(-notches)
    return
  }
  const [least, most] = [bound(input.min, -Infinity), bound(input.max, Infinity)]
  const start = Number.isFinite(input.valueAsNumber) ? input.valueAsNumber : Math.max(0, least)
  const wanted = Number((start + notches * notch).toFixed(10))
  input.value = String(Math.min(most, Math.max(least, wanted)))
}

/** Lets the wheel change every slider and number field of the page by the same rules. Returns what ends it. */
export function installEditableValueWheel(document: Document): () => void {
  const settling = new Map<HTMLInputElement, ReturnType<typeof setTimeout>>()
  let last: HTMLInputElement | null = null
  let lastTime = 0
  let collected = 0

  const usable = (input: HTMLInputElement) => input.isConnected && !input.disabled
  const announce = (input: HTMLInputElement, type: 'input' | 'change') => input.dispatchEvent(new Event(type, { bubbles: true }))

  function announceSettled(input: HTMLInputElement): void {
    clearTimeout(settling.get(input))
    const { value } = input
    const timer = setTimeout(() => {
      settling.delete(input)
      if (usable(input) && input.value === value) announce(input, 'change')
    }, SETTLE)
    settling.set(input, timer)
  }

  function onWheel(event: WheelEvent): void {
    const input = event.target instanceof Element ? event.target.closest<HTMLInputElement>(WHEELED) : null
    if (input !== last || event.timeStamp - lastTime > FORGET_FRACTION_AFTER) collected = 0
    last = input
    lastTime = event.timeStamp
    if (!input || input.disabled || input.readOnly || !event.cancelable || input.closest(LOCKED)) return

    const transport = input.dataset.wheelVertical === 'down' || Boolean(input.dataset.transportKind)
    const delta = wheelValueDelta(event, transport)
    if (delta === 0) return
    event.preventDefault()
    event.stopPropagation()
    collected += delta
    const notches = Math.trunc(collected)
    if (notches === 0) return
    collected -= notches

    const before = input.value
    stepInput(input, notches)
    const value = input.valueAsNumber
    if (value === bound(input.min, -Infinity) || value === bound(input.max, Infinity)) collected = 0
    if (input.value === before) return

    if (!transport) announce(input, 'input')
    if (!transport && input.type === 'range') announceSettled(input)
    else if (usable(input)) announce(input, 'change')
  }

  document.addEventListener('wheel', onWheel, { capture: true, passive: false })
  return () => {
    document.removeEventListener('wheel', onWheel, { capture: true })
    for (const timer of settling.values()) clearTimeout(timer)
    settling.clear()
  }
}
