const SPEED = 2.5
/** The share of the remaining way that a frame covers. */
const SHARE = 0.42
const ARRIVED = 0.5
const LINE = 16

/** Moves a strip of tabs that is longer than its place: by the wheel, and to a tab that was chosen. */
export function createTabStrip(strip: HTMLElement) {
  const window = strip.ownerDocument.defaultView ?? globalThis.window
  let target: number | undefined
  let frame: number | undefined

  const held = (place: number) => Math.max(0, Math.min(place, strip.scrollWidth - strip.clientWidth))

  function stop(): void {
    if (frame !== undefined) window.cancelAnimationFrame(frame)
    frame = undefined
    target = undefined
  }

  function step(): void {
    frame = undefined
    if (target === undefined) return
    target = held(target)
    const rest = target - strip.scrollLeft
    if (Math.abs(rest) <= ARRIVED) {
      strip.scrollLeft = target
      target = undefined
      return
    }
    strip.scrollLeft += rest * SHARE
    frame = window.requestAnimationFrame(step)
  }

  return Object.freeze({
    centre(tab: HTMLElement, behavior: 'instant' | 'smooth'): void {
      stop()
      strip.scrollTo({ left: held(tab.offsetLeft - (strip.clientWidth - tab.offsetWidth) / 2), behavior })
    },
    wheel(event: WheelEvent): void {
      if (event.defaultPrevented || event.ctrlKey || event.metaKey) return
      event.preventDefault()
      event.stopPropagation()
      const { deltaX, deltaY, deltaMode } = event
      const unit = deltaMode === event.DOM_DELTA_LINE ? LINE : deltaMode === event.DOM_DELTA_PAGE ? strip.clientWidth : 1
      const amount = Math.abs(deltaX) > Math.abs(deltaY) ? deltaX : deltaY
      if (target === undefined) {
        // Ends a smooth scroll where it stands.
        strip.scrollTo({ left: strip.scrollLeft, behavior: 'instant' })
        target = strip.scrollLeft
      }
      target = held(target + amount * unit * SPEED)
      frame ??= window.requestAnimationFrame(step)
    },
    dispose: stop,
  })
}
