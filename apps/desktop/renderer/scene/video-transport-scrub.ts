export interface VideoScrubOptions {
  readonly range: HTMLInputElement
  /** The film that the bar belongs to right now. */
  readonly getMaterialId: () => string | null
  readonly seek: (seconds: number) => unknown
  /** The operator has let go, and the film has followed him. */
  readonly onRelease: () => void
  readonly report: (error: unknown) => void
}

/** From the first touch of the bar until the film stands where the operator let go. */
interface Scrub {
  readonly materialId: string
  pointerId: number | undefined
  dragging: boolean
  seeking: boolean
  wanted: number | null
  sent: number | null
}

const held = new WeakMap<HTMLInputElement, string>()

/** Whether the operator is searching in this film, so that nobody else may move the bar. */
export const holdsVideoProgress = (range: HTMLInputElement, materialId: string): boolean => held.get(range) === materialId

/** Lets the operator search in a film. One search is on its way at a time, always for the newest place. Returns what unbinds it. */
export function bindVideoTransportScrub({ range, getMaterialId, seek, onRelease, report }: VideoScrubOptions): () => void {
  const bindings = new AbortController()
  const { signal } = bindings
  const window = range.ownerDocument.defaultView ?? globalThis.window
  let current: Scrub | null = null

  function finish(scrub: Scrub): void {
    if (current !== scrub) return
    current = null
    held.delete(range)
    if (!signal.aborted) onRelease()
  }

  function begin(): Scrub | null {
    const materialId = getMaterialId()
    if (current && current.materialId !== materialId) finish(current)
    if (materialId === null) return null
    current ??= { materialId, pointerId: undefined, dragging: false, seeking: false, wanted: null, sent: null }
    held.set(range, materialId)
    return current
  }

  async function follow(scrub: Scrub): Promise<void> {
    if (scrub.seeking) return
    scrub.seeking = true
    const isCurrent = () => current === scrub && getMaterialId() === scrub.materialId
    while (scrub.wanted !== null && isCurrent()) {
      scrub.sent = scrub.wanted
      scrub.wanted = null
      try {
        await seek(scrub.sent)
      } catch (error) {
        scrub.wanted = null
        scrub.dragging = false
        report(error)
      }
    }
    scrub.seeking = false
    if (!scrub.dragging || !isCurrent()) finish(scrub)
  }

  function move(scrub: Scrub): void {
    const value = range.valueAsNumber
    if (Number.isFinite(value)) scrub.wanted = value === scrub.sent ? null : value
    void follow(scrub)
  }

  function release(event: Event): void {
    const scrub = current
    const pointerId = event instanceof PointerEvent ? event.pointerId : undefined
    if (!scrub || (pointerId !== undefined && scrub.pointerId !== undefined && pointerId !== scrub.pointerId)) return
    scrub.dragging = false
    // The bar tells its last value after the pointer has gone up.
    setTimeout(() => {
      if (!scrub.seeking && !scrub.dragging) finish(scrub)
    })
  }

  const options = { capture: true, signal }
  range.addEventListener(
    'pointerdown',
    ({ pointerId }) => {
      const scrub = begin()
      if (scrub) Object.assign(scrub, { pointerId, dragging: true })
    },
    options,
  )
  for (const type of ['input', 'change']) {
    range.addEventListener(
      type,
      () => {
        const scrub = begin()
        if (!scrub) return
        if (type === 'change') scrub.dragging = false
        move(scrub)
      },
      options,
    )
  }
  for (const type of ['lostpointercapture', 'blur']) range.addEventListener(type, release, options)
  for (const type of ['pointerup', 'pointercancel']) window.addEventListener(type, release, options)
  // Only the window's own: the press itself takes the focus from another element.
  window.addEventListener('blur', release, { signal })

  return () => {
    bindings.abort()
    if (current) finish(current)
  }
}
