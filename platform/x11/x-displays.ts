import { createHash } from 'node:crypto'
import type { Display, Rectangle } from '../shell.ts'
import { askGnomePlaces } from './gnome-displays.ts'
import { findExtension, words, type XConnection } from './x-connection.ts'
import { createXProperties } from './x-properties.ts'

const RandR = {
  QueryVersion: 0,
  SelectInput: 4,
  GetOutputInfo: 9,
  GetOutputProperty: 15,
  GetCrtcInfo: 20,
  GetScreenResourcesCurrent: 25,
  GetMonitors: 42,
} as const

/** Screen, picture generator and output changes. */
const ALL_CHANGES = 7

/** Where the number of monitors stands in the answer; they follow, and what is before changes each time. */
const MONITORS_COUNT = 12
const LOOK_MS = 2_000

const QUARTER_TURNS: Readonly<Record<number, number>> = { 2: 90, 4: 180, 8: 270 }

/** The name a monitor gives itself in its identification data. */
export function monitorName(identification: Buffer): string | undefined {
  // Four descriptors of 18 bytes; the one that starts with 0, 0, 0, 0xfc holds the name, closed by a line feed.
  for (let start = 54; start + 18 <= Math.min(identification.length, 126); start += 18) {
    if (identification.readUInt32BE(start) !== 0xfc) continue
    const name = identification
      .toString('latin1', start + 5, start + 18)
      .split('\n')[0]
      ?.trim()
    if (name) return name
  }
  return undefined
}

/**
 * What panels leave free of each display. The desktop names one area for all of them together: each of its sides is the edge of a
 * panel, and that lies on the display which loses least by it.
 */
export function workAreas(displays: readonly Rectangle[], free: Rectangle): readonly Rectangle[] {
  const losses = displays.map(({ x, y, width, height }) => [
    free.x - x,
    free.y - y,
    x + width - free.x - free.width,
    y + height - free.y - free.height,
  ])
  const panels = [0, 1, 2, 3].map((side) => Math.min(...losses.map((lost) => lost[side] ?? 0).filter((lost) => lost > 0)))
  return displays.map((display, index) => {
    const [left = 0, top = 0, right = 0, bottom = 0] = panels.map((panel, side) => (losses[index]?.[side] === panel ? panel : 0))
    const width = display.width - left - right
    const height = display.height - top - bottom
    return width > 0 && height > 0 ? { x: display.x + left, y: display.y + top, width, height } : display
  })
}

/** The parts of the answer, each as long as its list of outputs makes it. */
function* eachMonitor(answer: Buffer): Generator<Buffer> {
  for (let start = 32, count = answer.readUInt32LE(MONITORS_COUNT); count > 0; count--) {
    const monitor = answer.subarray(start, start + 24 + answer.readUInt16LE(start + 6) * 4)
    yield monitor
    start += monitor.length
  }
}

/** Monitors of one make are told apart by their plugs. */
export function nameApart(displays: readonly { readonly display: Display; readonly plug: string }[]): readonly Display[] {
  const labels = displays.map(({ display }) => display.label)
  return displays.map(({ display, plug }) => {
    const isOnlyOne = labels.indexOf(display.label) === labels.lastIndexOf(display.label)
    return isOnlyOne ? display : { ...display, label: `${display.label} (${plug})` }
  })
}

/** Some screens name no primary display: then it is the one at the origin. */
function withPrimary(displays: readonly Display[]): readonly Display[] {
  if (displays.some((display) => display.primary)) return displays
  const first = displays.find(({ bounds }) => bounds.x === 0 && bounds.y === 0) ?? displays[0]
  return displays.map((display) => (display === first ? { ...display, primary: true } : display))
}

/**
 * Whether a monitor repeats the operator's own: a program there would cover his desk. He works on the primary one; a laptop beside
 * it may well show what the projector does.
 */
export function repeatsDesk({ id, primary, bounds: { x, y } }: Display, displays: readonly Display[]): boolean {
  const isAtSameCorner = ({ bounds }: Display) => bounds.x === x && bounds.y === y
  return displays.some((other) => other.id !== id && (other.primary || (primary && other.internal)) && isAtSameCorner(other))
}

/** The monitors of a real or virtual screen as its desktop divides it, in the browser's units. */
export async function openXDisplays(x: XConnection, scaleFactor: number) {
  const { atom, atomName, readNumbers, readProperty } = createXProperties(x)
  const extension = await findExtension(x, 'RANDR')
  if (!extension) throw new Error('The screen does not tell its displays')
  const { opcode, firstEvent } = extension
  const ask = (minor: number, ...values: readonly number[]) => x.ask(opcode, minor, words(...values))
  await ask(RandR.QueryVersion, 1, 5)

  const scaled = (length: number) => Math.round(length / scaleFactor)

  async function identification(output: number): Promise<Buffer> {
    const answer = await ask(RandR.GetOutputProperty, output, await atom('EDID'), 0, 0, 32, 0)
    return answer.subarray(32, 32 + answer.readUInt32LE(16))
  }

  /** The connector behind a monitor; nothing for a part of a picture that another one has already. */
  async function describeOutput(output: number, at: number) {
    const info = await ask(RandR.GetOutputInfo, output, at)
    // After the fixed part come the lists of picture generators, modes and clones, then the name.
    const lists = info.readUInt16LE(26) + info.readUInt16LE(28) + info.readUInt16LE(32)
    const nameStart = 36 + lists * 4
    const connector = info.toString('utf8', nameStart, nameStart + info.readUInt16LE(34))
    const crtc = await ask(RandR.GetCrtcInfo, info.readUInt32LE(12), at)
    return {
      name: monitorName(await identification(output)),
      rotation: QUARTER_TURNS[crtc.readUInt16LE(24) & 15] ?? 0,
      internal: /^(eDP|LVDS|DSI)/i.test(connector),
    }
  }

  async function describe(monitor: Buffer, at: number, places: ReadonlyMap<string, Rectangle>) {
    const plug = await atomName(monitor.readUInt32LE(0))
    const isWhole = monitor[5] === 1
    const output = monitor.readUInt16LE(6) > 0 ? await describeOutput(monitor.readUInt32LE(24), at) : undefined
    const pixels: Rectangle = places.get(plug) ?? {
      x: monitor.readInt16LE(8),
      y: monitor.readInt16LE(10),
      width: monitor.readUInt16LE(12),
      height: monitor.readUInt16LE(14),
    }
    const bounds: Rectangle = {
      x: scaled(pixels.x),
      y: scaled(pixels.y),
      width: scaled(pixels.width),
      height: scaled(pixels.height),
    }
    const display: Display = {
      // The connector, or whatever somebody called his part of a wall: the same number after every restart.
      id: createHash('sha256').update(plug).digest().readUInt32BE(0) >>> 1,
      label: (isWhole && output?.name) || plug,
      size: { width: bounds.width, height: bounds.height },
      bounds,
      pixels,
      workArea: bounds,
      primary: monitor[4] === 1,
      scaleFactor,
      rotation: output?.rotation ?? 0,
      internal: output?.internal ?? false,
    }
    return { display, plug, isWhole }
  }

  async function list(): Promise<readonly Display[]> {
    const [resources, monitors, area, places] = await Promise.all([
      ask(RandR.GetScreenResourcesCurrent, x.root),
      ask(RandR.GetMonitors, x.root, 1),
      readNumbers(x.root, '_NET_WORKAREA'),
      askGnomePlaces(async () => (await readNumbers(x.root, '_NET_DESKTOP_GEOMETRY'))[0] ?? 0),
    ])
    const [left, top, width, height] = area
    const described = await Promise.all(
      [...eachMonitor(monitors)].map((monitor) => describe(monitor, resources.readUInt32LE(12), places)),
    )
    const bounds = described.map(({ display }) => display.bounds)
    const areas =
      left === undefined || top === undefined || width === undefined || height === undefined
        ? bounds
        : workAreas(bounds, { x: scaled(left), y: scaled(top), width: scaled(width), height: scaled(height) })
    const named = nameApart(described).map((display, index) => ({ ...display, workArea: areas[index] ?? display.bounds }))
    const displays = withPrimary(named)
    // It is as little for the audience as a built-in one. Parts of a divided wall may begin where the desk does.
    return displays.map((display, index) =>
      described[index]?.isWhole && repeatsDesk(display, displays) ? { ...display, internal: true } : display,
    )
  }

  function onChange(changed: () => void): void {
    x.send(opcode, RandR.SelectInput, words(x.root, ALL_CHANGES))
    x.onEvent((event) => {
      const kind = (event[0] ?? 0) & 0x7f
      if (kind === firstEvent || kind === firstEvent + 1) changed()
    })
    // Nobody is told when a wall is divided anew, nor when only GNOME knows where its displays lie now.
    let known: string | undefined
    const look = async () => {
      const monitors = (await ask(RandR.GetMonitors, x.root, 1)).toString('latin1', MONITORS_COUNT)
      const now = monitors + (await readProperty(x.root, '_GTK_WORKAREAS_D0')).toString('latin1')
      if (known !== undefined && now !== known) changed()
      known = now
    }
    setInterval(() => void look().catch(() => undefined), LOOK_MS).unref()
  }

  return { list, onChange }
}
