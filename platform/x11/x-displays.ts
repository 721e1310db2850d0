import { createHash } from 'node:crypto'
import type { Display, Rectangle } from '../shell.ts'
import { findExtension, words, type XConnection } from './x-connection.ts'
import { createXProperties } from './x-properties.ts'

const RandR = {
  QueryVersion: 0,
  SelectInput: 4,
  GetOutputInfo: 9,
  GetOutputProperty: 15,
  GetCrtcInfo: 20,
  GetScreenResourcesCurrent: 25,
  GetOutputPrimary: 31,
} as const

/** Screen, picture generator and output changes. */
const ALL_CHANGES = 7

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

function overlap(a: Rectangle, b: Rectangle): Rectangle {
  const x = Math.max(a.x, b.x)
  const y = Math.max(a.y, b.y)
  const width = Math.min(a.x + a.width, b.x + b.width) - x
  const height = Math.min(a.y + a.height, b.y + b.height) - y
  return width > 0 && height > 0 ? { x, y, width, height } : a
}

/** The connected displays of a real or virtual screen, in the browser's units. */
export async function openXDisplays(x: XConnection, scaleFactor: number) {
  const { atom, readNumbers } = createXProperties(x)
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

  async function describe(crtc: number, at: number, primaryOutput: number, workArea: Rectangle | undefined) {
    const info = await ask(RandR.GetCrtcInfo, crtc, at)
    const outputCount = info.readUInt16LE(28)
    if (info.readUInt32LE(20) === 0 || outputCount === 0) return undefined
    const output = info.readUInt32LE(32)
    const outputInfo = await ask(RandR.GetOutputInfo, output, at)
    // After the fixed part come the lists of picture generators, modes and clones, then the name.
    const lists = outputInfo.readUInt16LE(26) + outputInfo.readUInt16LE(28) + outputInfo.readUInt16LE(32)
    const nameStart = 36 + lists * 4
    const connector = outputInfo.toString('utf8', nameStart, nameStart + outputInfo.readUInt16LE(34))
    const bounds: Rectangle = {
      x: scaled(info.readInt16LE(12)),
      y: scaled(info.readInt16LE(14)),
      width: scaled(info.readUInt16LE(16)),
      height: scaled(info.readUInt16LE(18)),
    }
    const display: Display = {
      // The connector names the display: the same number after every restart.
      id: createHash('sha256').update(connector).digest().readUInt32BE(0) >>> 1,
      label: monitorName(await identification(output)) ?? connector,
      size: { width: bounds.width, height: bounds.height },
      bounds,
      workArea: workArea ? overlap(bounds, workArea) : bounds,
      primary: output === primaryOutput,
      scaleFactor,
      rotation: QUARTER_TURNS[info.readUInt16LE(24) & 15] ?? 0,
      internal: /^(eDP|LVDS|DSI)/i.test(connector),
    }
    return display
  }

  async function list(): Promise<readonly Display[]> {
    const [resources, primary, area] = await Promise.all([
      ask(RandR.GetScreenResourcesCurrent, x.root),
      ask(RandR.GetOutputPrimary, x.root),
      readNumbers(x.root, '_NET_WORKAREA'),
    ])
    const [left, top, width, height] = area
    const workArea =
      left === undefined || top === undefined || width === undefined || height === undefined
        ? undefined
        : { x: scaled(left), y: scaled(top), width: scaled(width), height: scaled(height) }
    const crtcs = Array.from({ length: resources.readUInt16LE(16) }, (_, index) => resources.readUInt32LE(32 + index * 4))
    const described = await Promise.all(
      crtcs.map((crtc) => describe(crtc, resources.readUInt32LE(12), primary.readUInt32LE(8), workArea)),
    )
    const displays = described.filter((display) => display !== undefined)
    // Some screens name no primary display: then it is the one at the origin.
    if (displays.some((display) => display.primary)) return displays
    const first = displays.find(({ bounds }) => bounds.x === 0 && bounds.y === 0) ?? displays[0]
    return displays.map((display) => (display === first ? { ...display, primary: true } : display))
  }

  function onChange(changed: () => void): void {
    x.send(opcode, RandR.SelectInput, words(x.root, ALL_CHANGES))
    x.onEvent((event) => {
      const kind = (event[0] ?? 0) & 0x7f
      if (kind === firstEvent || kind === firstEvent + 1) changed()
    })
  }

  return { list, onChange }
}
