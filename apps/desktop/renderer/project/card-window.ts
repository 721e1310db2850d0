interface Metrics {
  readonly cardWidth: number
  readonly cardHeight: number
  readonly compactWidth: number
  readonly gap: number
  readonly lineWidth: number
  /** Height of the part that can be seen. */
  readonly sight: number
}

const UNSEEN = 'out-of-sight'

/**
 * Keeps thousands of cards quick: only the rows around the visible part of the tray take part in its layout, the others
 * leave their room behind. Cards stand in lines of equal height, so their places are known without measuring them.
 */
export function createCardWindow(tray: HTMLElement) {
  const field = tray.parentElement ?? tray
  let flow: readonly HTMLElement[] = []
  /** The first card of each row. */
  let rows: readonly number[] = []
  let metrics: Metrics | null = null
  let shown = { from: 0, to: 0 }
  /** Remembered, because asking for it in the middle of a change would lay out everything at once. */
  let scrollTop = field.scrollTop

  /** A tile that adds something has the size of a card and stands behind the last one. */
  const findSample = () =>
    [...tray.querySelectorAll<HTMLElement>(':scope > button'), ...flow.slice(shown.from, shown.to)].find(
      (element) => element.offsetWidth > 0 && !element.classList.contains('collapsed'),
    )

  function measure(): void {
    const sample = findSample()
    if (!sample) return
    const { width, height } = sample.getBoundingClientRect()
    const rem = Number.parseFloat(getComputedStyle(tray.ownerDocument.documentElement).fontSize)
    metrics = {
      cardWidth: width,
      cardHeight: height,
      compactWidth: 2 * rem,
      gap: Number.parseFloat(getComputedStyle(tray).columnGap) || 0,
      lineWidth: tray.getBoundingClientRect().width,
      sight: field.clientHeight,
    }
  }

  function packRows({ cardWidth, compactWidth, gap, lineWidth }: Metrics): readonly number[] {
    const widths = [...flow.map((card) => (card.classList.contains('collapsed') ? compactWidth : cardWidth)), cardWidth]
    const starts: number[] = []
    let used = Infinity
    for (const [index, width] of widths.entries()) {
      used += gap + width
      // Half a pixel for what the browser rounds.
      if (used <= lineWidth + 0.5) continue
      starts.push(index)
      used = width
    }
    return starts
  }

  function showRange(next: typeof shown, everything: boolean): void {
    const from = everything ? 0 : Math.min(shown.from, next.from)
    const to = everything ? flow.length : Math.max(shown.to, next.to)
    for (let index = from; index < to; index++) {
      flow[index]?.classList.toggle(UNSEEN, index < next.from || index >= next.to)
    }
    shown = next
  }

  function move(everything: boolean): void {
    if (!metrics) return
    const { cardHeight, gap, sight } = metrics
    const pitch = cardHeight + gap
    // On a shorter page the browser scrolls back only after it has laid it out.
    const top = Math.min(scrollTop, Math.max(0, rows.length * pitch - sight))
    const rowAt = (position: number) => Math.min(rows.length, Math.max(0, Math.floor(position / pitch)))
    // One height of the visible part more on each side.
    const first = rowAt(top - sight)
    const last = rowAt(top + 2 * sight + pitch)
    const next = { from: rows[first] ?? flow.length, to: rows[last] ?? flow.length }
    if (!everything && next.from === shown.from && next.to === shown.to) return
    showRange(next, everything)
    tray.classList.toggle('end-out-of-sight', last < rows.length)
    tray.style.paddingBlock = `${first * pitch}px ${(rows.length - last) * pitch}px`
  }

  function refresh(): void {
    rows = metrics ? packRows(metrics) : []
    move(true)
  }

  function onScroll(): void {
    scrollTop = field.scrollTop
    move(false)
  }
  field.addEventListener('scroll', onScroll, { passive: true })
  const sizes = new ResizeObserver(() => {
    measure()
    refresh()
  })
  sizes.observe(field)
  measure()

  return {
    /** Takes all cards that the operator can scroll to, in their order. */
    setFlow(cards: readonly HTMLElement[]): void {
      flow = cards
      refresh()
    },
    dispose(): void {
      sizes.disconnect()
      field.removeEventListener('scroll', onScroll)
    },
  }
}
