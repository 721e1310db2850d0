export interface ListReorderOptions {
  readonly list: HTMLElement
  /** The rows that can be moved, in their order. */
  readonly rows: () => readonly HTMLElement[]
  readonly canMove: () => boolean
  readonly onMove: (from: number, to: number) => void
  readonly signal: AbortSignal
}

/** A press that moves less than this is a click. */
const THRESHOLD = 4

/** Lets rows of a list be dragged to another place. Nothing changes before the row is let go over the list. */
export function bindListReorder({ list, rows, canMove, onMove, signal }: ListReorderOptions): void {
  let end: (() => void) | undefined

  function begin(down: PointerEvent): void {
    const all = rows()
    const from = all.findIndex((row) => down.target instanceof Node && row.contains(down.target))
    const dragged = all[from]
    if (down.button !== 0 || end || !dragged || !canMove() || all.length < 2) return
    const drag = new AbortController()
    const options = { signal: drag.signal }
    const offsetOf = (event: PointerEvent) => event.clientY - list.getBoundingClientRect().top + list.scrollTop
    const top = list.getBoundingClientRect().top - list.scrollTop
    const middles = all.map((row) => {
      const box = row.getBoundingClientRect()
      return box.top + box.height / 2 - top
    })
    const pitch = Math.abs((middles[1] ?? 0) - (middles[0] ?? 0))
    let copy: HTMLElement | undefined

    function placeOf(event: PointerEvent): number | undefined {
      const under = document.elementFromPoint(event.clientX, event.clientY)
      if (!dragged?.isConnected || !canMove() || !(under && list.contains(under))) return undefined
      const y = offsetOf(event)
      const before = middles.findIndex((middle, index) => index !== from && middle > y)
      if (before === -1) return all.length - 1
      return before > from ? before - 1 : before
    }

    function draw(event: PointerEvent): void {
      if (!copy) {
        if (Math.abs(event.clientY - down.clientY) < THRESHOLD || !dragged) return
        copy = dragged.cloneNode(true) as HTMLElement
        copy.inert = true
        copy.ariaHidden = 'true'
        copy.classList.add('drag-copy')
        copy.style.width = `${dragged.offsetWidth}px`
        document.body.append(copy)
        dragged.classList.add('drag-source')
        list.classList.add('is-reordering')
      }
      copy.style.translate = `${event.clientX + 8}px ${event.clientY + 8}px`
      const to = placeOf(event) ?? from
      for (const [index, row] of all.entries()) {
        const down = index >= to && index < from
        const up = index > from && index <= to
        row.style.translate = down ? `0 ${pitch}px` : up ? `0 ${-pitch}px` : ''
      }
    }

    end = () => {
      end = undefined
      drag.abort()
      copy?.remove()
      dragged.classList.remove('drag-source')
      list.classList.remove('is-reordering')
      for (const row of all) row.style.translate = ''
    }

    document.addEventListener('pointermove', (event) => (event.buttons & 1 ? draw(event) : end?.()), options)
    document.addEventListener(
      'pointerup',
      (event) => {
        if (event.pointerId !== down.pointerId) return
        const isMoved = copy !== undefined || Math.abs(event.clientY - down.clientY) >= THRESHOLD
        const to = isMoved ? placeOf(event) : undefined
        end?.()
        if (to === undefined || to === from || rows()[from] !== dragged) return
        onMove(from, to)
      },
      options,
    )
    for (const name of ['pointercancel', 'blur']) window.addEventListener(name, () => end?.(), options)
    document.addEventListener(
      'keydown',
      ({ key }) => {
        if (key === 'Escape') end?.()
      },
      options,
    )
  }

  list.addEventListener('pointerdown', begin, { signal })
  signal.addEventListener('abort', () => end?.())
}
