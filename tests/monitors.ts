/*
 * Runs an Xorg server with a dummy card and lays out virtual monitors on it from left to right by
 * means of xrandr. The server starts first, then each size is made known as a mode, and only then
 * is each monitor switched on with its mode. The caller gets the controls of the screen together
 * with the places of the monitors and functions to plug, unplug and dispose of them.
 */
import { execFile, spawn } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { takeControl } from './screen.ts'

const run = promisify(execFile)

export interface Monitor {
  readonly width: number
  readonly height: number
}

/** The times of a mode do not matter where nothing is drawn on glass. */
function modeOf({ width, height }: Monitor): readonly string[] {
  // In the order that xrandr --newmode takes: clock in MHz, four horizontal numbers, four vertical
  // ones. 1920x1080 gives totals of 2080 and 1120, and at 60 pictures a second a clock of 139.78.
  const [right, bottom] = [width + 160, height + 40]
  const clock = ((right * bottom * 60) / 1e6).toFixed(2)
  return [clock, ...[width, width + 48, width + 80, right, height, height + 3, height + 8, bottom].map(String)]
}

const configuration = (width: number, height: number) => `
Section "ServerFlags"
  Option "AutoAddDevices" "off"
EndSection
Section "Device"
  Identifier "card"
  Driver "dummy"
  VideoRam 512000
EndSection
Section "Screen"
  Identifier "screen"
  Device "card"
  DefaultDepth 24
  SubSection "Display"
    Depth 24
    Virtual ${width} ${height}
  EndSubSection
EndSection`

/** Several monitors side by side, each with a plug of its own, as on a real desk. The first is the operator's. */
export async function startMonitors(monitors: readonly Monitor[]) {
  const folder = await mkdtemp(join(tmpdir(), 'monitors-'))
  const config = join(folder, 'xorg.conf')
  const width = monitors.reduce((sum, monitor) => sum + monitor.width, 0)
  // The virtual screen must hold all monitors at once: as wide as their sum and as high as the
  // highest. 1600x900 beside 1920x1080 needs 3520x1080.
  await writeFile(config, configuration(width, Math.max(...monitors.map(({ height }) => height))))
  // The server picks a free display itself and writes its number to descriptor 3, which is the
  // pipe at the end of stdio.
  const server = spawn(
    '/usr/lib/xorg/Xorg',
    ['-displayfd', '3', '-config', config, '-logfile', join(folder, 'log'), '-noreset', '-nolisten', 'tcp'],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] },
  )
  const screen = await takeControl(server)
  const env = { ...process.env, DISPLAY: screen.display }
  const xrandr = (...args: readonly string[]) => run('xrandr', args, { env })

  /** The place of each monitor; null for one that is unplugged. */
  const places = monitors.map(({ width, height }, index) => {
    // A monitor begins where the ones before it end: after one of 1600 the second has x = 1600.
    const x = monitors.slice(0, index).reduce((sum, monitor) => sum + monitor.width, 0)
    return { x, y: 0, width, height }
  })
  async function plug(index: number): Promise<void> {
    const { x = 0, width = 0, height = 0 } = places[index] ?? {}
    const name = `DUMMY${index}`
    const mode = `${width}x${height}`
    await xrandr('--addmode', name, mode)
    await xrandr('--output', name, '--mode', mode, '--pos', `${x}x0`, ...(index === 0 ? ['--primary'] : []))
  }
  // Monitors of one size share a mode, and the Map keeps one entry for each size, because xrandr
  // refuses a name that exists already.
  for (const monitor of new Map(monitors.map((one) => [`${one.width}x${one.height}`, one] as const)))
    await xrandr('--newmode', monitor[0], ...modeOf(monitor[1]))
  for (const index of monitors.keys()) await plug(index)

  return {
    ...screen,
    places,
    plug,
    // The entry in places stays as it was, so plug with the same index puts the monitor back where
    // it stood.
    unplug: (index: number) => xrandr('--output', `DUMMY${index}`, '--off'),
    async dispose(): Promise<void> {
      // The server keeps its log in the folder, so it is stopped before the folder is removed.
      await screen.dispose()
      await rm(folder, { recursive: true, force: true })
    },
  }
}
