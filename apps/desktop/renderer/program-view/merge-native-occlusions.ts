export interface PageRectangle {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

const isArea = ({ x, y, width, height }: PageRectangle) => [x, y, width, height].every(Number.isFinite) && width > 0 && height > 0

/** Vertical stretches, from top to bottom, without overlaps. */
function joinSpans(spans: readonly (readonly [number, number])[]): [number, number][] {
  const joined: [number, number][] = []
  for (const [top, bottom] of [...spans].sort((a, b) => a[0] - b[0])) {
    const last = joined.at(-1)
    if (last && top <= last[1]) last[1] = Math.max(last[1], bottom)
    else joined.push([top, bottom])
  }
  return joined
}

/** The same area as rectangles that do not overlap. */
export function mergeNativeOcclusions(rectangles: readonly PageRectangle[]): PageRectangle[] {
  const areas = rectangles.filter(isArea)
  const edges = [...new Set(areas.flatMap(({ x, width }) => [x, x + width]))].sort((a, b) => a - b)
  const merged: PageRectangle[] = []
  for (const [index, right] of edges.entries()) {
    const left = edges[index - 1]
    if (left === undefined) continue
    const column = areas.filter(({ x, width }) => x < right && x + width > left)
    for (const [top, bottom] of joinSpans(column.map(({ y, height }) => [y, y + height] as const))) {
      const height = bottom - top
      const neighbour = merged.findIndex((one) => one.x + one.width === left && one.y === top && one.height === height)
      const before = merged[neighbour]
      if (before) merged[neighbour] = { ...before, width: right - before.x }
      else merged.push({ x: left, y: top, width: right - left, height })
    }
  }
  return merged
}
