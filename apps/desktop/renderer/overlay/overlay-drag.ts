export interface Place {
  readonly x: number
  readonly y: number
}

export interface OverlayDragOptions {
  readonly window: Window
  /** Moves over the surface, which is 100 by 100. */
  readonly box: HTMLElement
  readonly surface: HTMLElement
  /** Where the centre stands; nothing when the overlay can't be moved now. */
  readonly start: () => Place | undefined
  readonly onMove: (place: Place) => void
  readonly onEnd: (place: Place) => void
}

interface Drag {
  readonly pointerId: number
  /** From the pointer to the centre: it stays, so that the overlay doesn't jump to the pointer. */
  readonly offset: Place
  place?: Place
  frame: number
}

const within = (value: number): number => Math.min(100, Math.max(0, value))

/** Moves an overlay by mouse. However the drag ends, it ends where the overlay was last seen. */
export function bindOverlayDrag({ window, box, surface, start, onMove, onEnd }: OverlayDragOptions) {
  let drag: Drag | undefined
  const bindings = new AbortController()
  const { signal } = bindings

  function pointerPlace({ clientX, clientY }: PointerEvent): Place {
    const { left, top, width, height } = surface.getBoundingClientRect()
    return { x: ((clientX - left) / width) * 100, y: ((clientY - top) / height) * 100 }
  }

  function end(): void {
    if (!drag) return
    const { pointerId, place, frame } = drag
    drag = undefined
    window.cancelAnimationFrame(frame)
    box.classList.remove('is-dragged')
    if (box.hasPointerCapture(pointerId)) box.releasePointerCapture(pointerId)
    if (place) onEnd(place)
  }

  function move(event: PointerEvent): void {
    if (!drag || event.pointerId !== drag.pointerId) return
    const pointer = pointerPlace(event)
    drag.place = { x: within(pointer.x + drag.offset.x), y: within(pointer.y + drag.offset.y) }
    drag.frame ||= window.requestAnimationFrame(() => {
      if (!drag?.place) return
      drag.frame = 0
      onMove(drag.place)
    })
  }

  box.addEventListener(
    'pointerdown',
    (event) => {
      const centre = event.button === 0 && event.isPrimary ? start() : undefined
      if (!centre) return
      event.preventDefault()
      end()
      const pointer = pointerPlace(event)
      drag = { pointerId: event.pointerId, offset: { x: centre.x - pointer.x, y: centre.y - pointer.y }, frame: 0 }
      box.classList.add('is-dragged')
      box.setPointerCapture(event.pointerId)
    },
    { signal },
  )
  box.addEventListener('pointermove', move, { signal })
  box.addEventListener(
    'pointerup',
    (event) => {
      move(event)
      end()
    },
    { signal },
  )
  for (const type of ['pointercancel', 'lostpointercapture'] as const) box.addEventListener(type, end, { signal })
  box.addEventListener('dragstart', (event) => event.preventDefault(), { signal })

  return {
    end,
    dispose(): void {
      end()
      bindings.abort()
    },
  }
}
