import { createNotices } from '../notices.ts'
import type { Display, Displays, Rectangle } from '../shell.ts'

export interface DisplaySource {
  list(): Promise<readonly Display[]>
  onChange(changed: () => void): void
  cursorPosition(): Promise<{ readonly x: number; readonly y: number } | undefined>
}

type DisplayNotices = Record<'display-added' | 'display-removed' | 'display-metrics-changed', (display: Display) => void>

function sharedArea(a: Rectangle, b: Rectangle): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return Math.max(0, width) * Math.max(0, height)
}

function distance(a: Rectangle, b: Rectangle): number {
  const x = a.x + a.width / 2 - (b.x + b.width / 2)
  const y = a.y + a.height / 2 - (b.y + b.height / 2)
  return Math.hypot(x, y)
}

/**
 * The display that holds most of the rectangle, or the nearest when it lies beside all of them. Where several show the same it is
 * that of the audience.
 */
export function matchingDisplay(displays: readonly Display[], rectangle: Rectangle): Display | undefined {
  return displays.toSorted(
    (a, b) =>
      sharedArea(b.bounds, rectangle) - sharedArea(a.bounds, rectangle) ||
      distance(a.bounds, rectangle) - distance(b.bounds, rectangle) ||
      Number(a.internal) - Number(b.internal),
  )[0]
}

/** What changed between two inventories, in the order in which it is told: gone, new, changed. */
function displayChanges(before: readonly Display[], now: readonly Display[]) {
  const find = (list: readonly Display[], { id }: Display) => list.find((display) => display.id === id)
  return [
    ...before.filter((display) => !find(now, display)).map((display) => ['display-removed', display] as const),
    ...now.filter((display) => !find(before, display)).map((display) => ['display-added', display] as const),
    ...now
      .filter((display) => {
        const earlier = find(before, display)
        return earlier !== undefined && JSON.stringify(earlier) !== JSON.stringify(display)
      })
      .map((display) => ['display-metrics-changed', display] as const),
  ]
}

/** The displays of this machine, kept up to date. */
export async function watchDisplays(source: DisplaySource): Promise<Displays> {
  const notices = createNotices<DisplayNotices>()
  let displays = await source.list()
  let reading = false
  let changedMeanwhile = false

  async function refresh(): Promise<void> {
    changedMeanwhile = true
    if (reading) return
    reading = true
    while (changedMeanwhile) {
      changedMeanwhile = false
      const now = await source.list().catch(() => displays)
      const before = displays
      displays = now
      for (const [name, display] of displayChanges(before, now)) notices.emit(name, display)
    }
    reading = false
  }
  source.onChange(() => void refresh())

  const [first] = displays
  if (!first) throw new Error('No display is connected')
  // For a moment between two cables there may be none: then the last one seen still answers for its place.
  let lastPrimary = first

  function primary(): Display {
    lastPrimary = displays.find((display) => display.primary) ?? displays[0] ?? lastPrimary
    return lastPrimary
  }

  return Object.freeze({
    all: () => displays,
    primary,
    matching: (rectangle: Rectangle) => matchingDisplay(displays, rectangle) ?? primary(),
    cursorPosition: source.cursorPosition,
    on: notices.on,
  })
}
