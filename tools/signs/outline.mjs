/** Turns a sign's paths into closed outlines. All run the same way round, so overlapping ones unite; holes run against them. */

const STEP = Math.PI / 18

const onCircle = (x, y, radius, angle) => [x + radius * Math.cos(angle), y + radius * Math.sin(angle)]

function arc(x, y, radius, from, to) {
  const steps = Math.max(1, Math.ceil(Math.abs(to - from) / STEP))
  return Array.from({ length: steps + 1 }, (_, step) => onCircle(x, y, radius, from + ((to - from) * step) / steps))
}

function curve([x0, y0], [x1, y1, x2, y2, x3, y3]) {
  return Array.from({ length: 12 }, (_, step) => {
    const t = (step + 1) / 12
    const s = 1 - t
    const mix = (a, b, c, d) => s * s * s * a + 3 * s * s * t * b + 3 * s * t * t * c + t * t * t * d
    return [mix(x0, x1, x2, x3), mix(y0, y1, y2, y3)]
  })
}

function box(x, y, width, height, radius) {
  const [left, top, right, bottom] = [x + radius, y + radius, x + width - radius, y + height - radius]
  const turn = Math.PI / 2
  return [
    ...arc(right, top, radius, -turn, 0),
    ...arc(right, bottom, radius, 0, turn),
    ...arc(left, bottom, radius, turn, 2 * turn),
    ...arc(left, top, radius, 2 * turn, 3 * turn),
  ]
}

/** The lines of a path as points: [{ points, closed }]. */
function readPath(path) {
  const lines = []
  let line = null
  const add = (...points) => {
    if (!line) lines.push((line = { points: [], closed: false }))
    line.points.push(...points)
  }
  const addClosed = (points) => {
    lines.push({ points, closed: true })
    line = null
  }
  for (const [, command, text] of path.matchAll(/([A-Z])([^A-Z]*)/g)) {
    const n = (text.match(/-?[\d.]+/g) ?? []).map(Number)
    const last = line?.points.at(-1)
    if (command === 'M') {
      line = null
      add([n[0], n[1]])
    } else if (command === 'L') add([n[0], n[1]])
    else if (command === 'H') add([n[0], last[1]])
    else if (command === 'V') add([last[0], n[0]])
    else if (command === 'C') add(...curve(last, n))
    else if (command === 'A') add(...arc(n[0], n[1], n[2], (n[3] * Math.PI) / 180, (n[4] * Math.PI) / 180))
    else if (command === 'O') addClosed(arc(n[0], n[1], n[2], 0, 2 * Math.PI).slice(1))
    else if (command === 'B') addClosed(box(...n))
    else if (command === 'Z') {
      line.closed = true
      line = null
    } else throw new Error(`Unknown path command ${command} in ${path}`)
  }
  return lines.map(({ points, closed }) => ({ points: withoutRepeats(points, closed), closed }))
}

function withoutRepeats(points, closed) {
  const near = ([ax, ay], [bx, by]) => Math.hypot(ax - bx, ay - by) < 1e-3
  const kept = points.filter((point, index) => index === 0 || !near(point, points[index - 1]))
  if (closed && kept.length > 1 && near(kept[0], kept.at(-1))) kept.pop()
  return kept
}

const area = (points) =>
  points.reduce((sum, [x, y], index) => {
    const [nextX, nextY] = points[(index + 1) % points.length]
    return sum + x * nextY - nextX * y
  }, 0)

const runningClockwise = (points) => (area(points) < 0 ? points.toReversed() : points)

/** One side of a line drawn with a round pen: offset to the left of its direction, with round outer corners. */
function side(points, radius, closed) {
  const outline = []
  const count = closed ? points.length : points.length - 1
  const heading = (index) => {
    const [x, y] = points[index % points.length]
    const [nextX, nextY] = points[(index + 1) % points.length]
    return Math.atan2(nextY - y, nextX - x) - Math.PI / 2
  }
  for (let index = 0; index < count; index += 1) {
    const [from, to] = [points[index], points[(index + 1) % points.length]]
    const angle = heading(index)
    outline.push(onCircle(...from, radius, angle), onCircle(...to, radius, angle))
    if (!closed && index === count - 1) break
    const turn = Math.atan2(Math.sin(heading(index + 1) - angle), Math.cos(heading(index + 1) - angle))
    if (turn > 0) outline.push(...arc(...to, radius, angle, angle + turn))
    // The inner corner goes by way of the line itself, which keeps the overlap inside the pen's trace.
    else if (turn < -0.4) outline.push(to)
  }
  return outline
}

function trace({ points, closed }, width) {
  const radius = width / 2
  if (closed) {
    const clockwise = runningClockwise(points)
    return [side(clockwise, radius, true), side(clockwise.toReversed(), radius, true)]
  }
  const back = points.toReversed()
  const cap = (line) => {
    const [[x, y], [endX, endY]] = line.slice(-2)
    const angle = Math.atan2(endY - y, endX - x)
    return arc(endX, endY, radius, angle - Math.PI / 2, angle + Math.PI / 2)
  }
  return [[...side(points, radius, false), ...cap(points), ...side(back, radius, false), ...cap(back)]]
}

/** The closed outlines of a drawing, as lists of points on its grid. */
export function outlineSign(drawing) {
  return drawing.flatMap(([pen, path]) => {
    const lines = readPath(path)
    if (pen === 'fill') return lines.map(({ points }) => runningClockwise(points))
    if (pen === 'hole') return lines.map(({ points }) => runningClockwise(points).toReversed())
    return lines.flatMap((line) => trace(line, pen))
  })
}
