import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import type { Rectangle } from '../shell.ts'

const NAME = 'org.gnome.Mutter.DisplayConfig'
const QUESTION = ['--user', '--json=short', 'call', NAME, '/org/gnome/Mutter/DisplayConfig', NAME, 'GetCurrentState']
const ANSWER_LIMIT = 2_000

/** Places are told in units that are as large as each display's scale wants them. */
const LOGICAL = 1

type Marks = Readonly<Record<string, { readonly data: unknown }>>
type Connector = readonly [plug: string, ...unknown[]]
type Mode = readonly [id: string, width: number, height: number, rate: number, scale: number, scales: unknown, is: Marks]
type Monitor = readonly [Connector, readonly Mode[], ...unknown[]]
type Place = readonly [x: number, y: number, scale: number, turn: number, first: boolean, of: readonly Connector[], ...unknown[]]

/** What GNOME answers, as `busctl` writes it. */
export interface GnomeDisplays {
  readonly data: readonly [serial: number, monitors: readonly Monitor[], readonly Place[], Marks]
}

/** Where each plug's picture lies on a desktop that is so wide for X programs; nothing where the two don't fit together. */
export function gnomePlaces({ data }: GnomeDisplays, desktopWidth: number): ReadonlyMap<string, Rectangle> {
  const [, monitors, places, marks] = data
  const modes = new Map(monitors.map(([[plug], all]) => [plug, all.find(([, , , , , , is]) => is['is-current']?.data)]))
  const found = places.flatMap(([x, y, scale, turn, , connectors]) =>
    connectors.map(([plug]) => {
      const [, width = 0, height = 0] = modes.get(plug) ?? []
      const [across, down] = turn % 2 === 0 ? [width, height] : [height, width]
      return { plug, x, y, width: Math.round(across / scale), height: Math.round(down / scale) }
    }),
  )
  const factor = desktopWidth / Math.max(...found.map(({ x, width }) => x + width))
  if (marks['layout-mode']?.data !== LOGICAL || factor < 1 || !Number.isInteger(factor)) return new Map()
  return new Map(
    found.map(({ plug, x, y, width, height }) => [
      plug,
      { x: x * factor, y: y * factor, width: width * factor, height: height * factor },
    ]),
  )
}

/**
 * When the largest scale of its displays changes, GNOME goes on telling X programs the old places and sizes of the others. Whoever
 * asks it directly hears the right ones.
 */
export async function askGnomePlaces(desktopWidth: () => Promise<number>): Promise<ReadonlyMap<string, Rectangle>> {
  if (!process.env['XDG_CURRENT_DESKTOP']?.includes('GNOME')) return new Map()
  try {
    const { stdout } = await promisify(execFile)('busctl', QUESTION, { timeout: ANSWER_LIMIT })
    return gnomePlaces(JSON.parse(stdout) as GnomeDisplays, await desktopWidth())
  } catch {
    // What X says must do.
    return new Map()
  }
}
