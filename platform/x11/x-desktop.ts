import { setTimeout } from 'node:timers/promises'
import { rasterOf } from '../images.ts'
import type { Rectangle, StudioImage } from '../shell.ts'
import type { WindowFrame } from '../windows/window-frame.ts'
import { words, type XConnection } from './x-connection.ts'
import { recordCloseWishes } from './x-close-wishes.ts'
import { createXProperties } from './x-properties.ts'

const Request = {
  ChangeWindowAttributes: 2,
  MapWindow: 8,
  UnmapWindow: 10,
  GetGeometry: 14,
  QueryTree: 15,
  SendEvent: 25,
  QueryPointer: 38,
  TranslateCoordinates: 40,
} as const

const Event = { ConfigureNotify: 22, PropertyNotify: 28 } as const

const EventMask = { Structure: 1 << 17, Substructure: (1 << 19) | (1 << 20), Property: 1 << 22 } as const

const CLIENT_MESSAGE = 33 | (32 << 8)

/** Where a placed window's corner lies (north west), which of x, y, width, height are given, and that a tool asks. */
const PLACE_ALL = 1 | (15 << 8) | (2 << 12)

/** Says that a desktop tool asks, which the window manager obeys, not a program that pushes itself forward. */
const AS_TOOL = 2

const ICONIC = 3
const ICON_WIDTH = 128
const APPEARANCE_LIMIT = 5_000
const FOCUS_LIMIT = 500

/** The windows of a real or virtual screen as its window manager sees them, in the browser's units. */
export async function openXDesktop(x: XConnection, scaleFactor: number, display: string) {
  const { atom, readProperty, readNumbers, writeNumbers } = createXProperties(x)
  const watchers = new Map<number, () => void>()
  const icons = new Map<number, readonly number[]>()
  const ownIconWrites = new Map<number, number>()
  const recordings = new Map<number, () => void>()
  let appearance = () => {}

  const pixels = (length: number) => Math.round(length * scaleFactor)
  const scaled = (length: number) => Math.round(length / scaleFactor)

  async function tellManager(window: number, name: string, ...values: readonly number[]): Promise<void> {
    const message = Buffer.concat([words(CLIENT_MESSAGE, window, await atom(name), ...values), Buffer.alloc(20)])
    x.send(Request.SendEvent, 0, Buffer.concat([words(x.root, EventMask.Substructure), message.subarray(0, 32)]))
  }

  const watchEvents = (window: number, mask: number) => x.send(Request.ChangeWindowAttributes, 0, words(window, 1 << 11, mask))

  const rootNews = await Promise.all([atom('_NET_ACTIVE_WINDOW'), atom('_NET_CLIENT_LIST')])
  const iconNews = await atom('_NET_WM_ICON')
  const windowNews = await Promise.all(['WM_STATE', '_NET_WM_STATE', '_NET_FRAME_EXTENTS'].map(atom))
  /** The windows that had the keyboard last, newest first. */
  let active = (await readNumbers(x.root, '_NET_ACTIVE_WINDOW')).slice(0, 1)
  async function noteActive(): Promise<void> {
    const [now] = await readNumbers(x.root, '_NET_ACTIVE_WINDOW')
    if (now !== undefined && now !== 0) active = [now, ...active.filter((id) => id !== now)].slice(0, 2)
  }

  watchEvents(x.root, EventMask.Property)
  x.onEvent((event) => {
    const kind = (event[0] ?? 0) & 0x7f
    const window = event.readUInt32LE(4)
    const property = kind === Event.PropertyNotify ? event.readUInt32LE(8) : 0
    if (window === x.root && property === rootNews[0]) {
      void noteActive().catch(() => undefined)
      for (const changed of watchers.values()) changed()
    } else if (window === x.root && property === rootNews[1]) appearance()
    else if (property === iconNews) restoreIcon(window)
    else if (kind === Event.ConfigureNotify || windowNews.includes(property)) watchers.get(window)?.()
  })

  /** All windows of programs; without a window manager, all that lie directly on the screen. */
  async function programWindows(): Promise<readonly number[]> {
    const managed = await readNumbers(x.root, '_NET_CLIENT_LIST')
    if (managed.length > 0) return managed
    const tree = await x.ask(Request.QueryTree, 0, words(x.root))
    return Array.from({ length: tree.readUInt16LE(16) }, (_, index) => tree.readUInt32LE(32 + index * 4))
  }

  async function findWindow(mark: string): Promise<number | undefined> {
    const windows = await programWindows()
    const classes = await Promise.all(windows.map((window) => readProperty(window, 'WM_CLASS').catch(() => Buffer.alloc(0))))
    return windows[classes.findIndex((name) => name.includes(mark))]
  }

  /** The window whose class holds the mark; waits until it appears. */
  async function frame(mark: string): Promise<WindowFrame> {
    const deadline = Date.now() + APPEARANCE_LIMIT
    for (;;) {
      const id = await findWindow(mark)
      if (id !== undefined) return describe(id)
      if (Date.now() > deadline) throw new Error(`No window "${mark}" appeared on the screen`)
      await Promise.race([setTimeout(100), new Promise<void>((resolve) => (appearance = resolve))])
    }
  }

  async function readContent(id: number): Promise<Rectangle> {
    const [geometry, origin] = await Promise.all([
      x.ask(Request.GetGeometry, 0, words(id)),
      x.ask(Request.TranslateCoordinates, 0, words(id, x.root, 0)),
    ])
    return {
      x: scaled(origin.readInt16LE(12)),
      y: scaled(origin.readInt16LE(14)),
      width: scaled(geometry.readUInt16LE(16)),
      height: scaled(geometry.readUInt16LE(18)),
    }
  }

  /** Title bar and rim: left, right, top, bottom. */
  async function readRim(id: number): Promise<readonly [number, number, number, number]> {
    const [left = 0, right = 0, top = 0, bottom = 0] = (await readNumbers(id, '_NET_FRAME_EXTENTS')).map(scaled)
    return [left, right, top, bottom]
  }

  async function writeIcon(id: number): Promise<void> {
    const icon = icons.get(id)
    if (!icon) return
    ownIconWrites.set(id, (ownIconWrites.get(id) ?? 0) + 1)
    await writeNumbers(id, '_NET_WM_ICON', 'CARDINAL', icon)
  }

  /** The browser puts the sign of the page there whenever it finds one. */
  function restoreIcon(id: number): void {
    const expected = ownIconWrites.get(id) ?? 0
    if (expected > 0) ownIconWrites.set(id, expected - 1)
    else void writeIcon(id).catch(() => undefined)
  }

  const setState = async (id: number, name: string, on: boolean) =>
    tellManager(id, '_NET_WM_STATE', on ? 1 : 0, await atom(name), 0, AS_TOOL)

  function describe(id: number): WindowFrame {
    return {
      id,
      async read() {
        const [content, [left, right, top, bottom], [focused], [wmState], states, fullScreen] = await Promise.all([
          readContent(id),
          readRim(id),
          readNumbers(x.root, '_NET_ACTIVE_WINDOW'),
          readNumbers(id, 'WM_STATE'),
          readNumbers(id, '_NET_WM_STATE'),
          atom('_NET_WM_STATE_FULLSCREEN'),
        ])
        return {
          bounds: {
            x: content.x - left,
            y: content.y - top,
            width: content.width + left + right,
            height: content.height + top + bottom,
          },
          contentBounds: content,
          focused: focused === id,
          minimized: wmState === ICONIC,
          fullScreen: states.includes(fullScreen),
        }
      },
      watch(changed) {
        watchers.set(id, changed)
        watchEvents(id, EventMask.Structure | EventMask.Property)
      },
      async onCloseWish(wished) {
        recordings.set(id, await recordCloseWishes(display, id, wished))
      },
      async place(bounds) {
        const [left, right, top, bottom] = await readRim(id)
        const content = [pixels(bounds.width - left - right), pixels(bounds.height - top - bottom)]
        await tellManager(id, '_NET_MOVERESIZE_WINDOW', PLACE_ALL, pixels(bounds.x), pixels(bounds.y), ...content)
      },
      // Switched by the window manager, not by the browser, which would lay a notice over the picture.
      setFullScreen: (on) => setState(id, '_NET_WM_STATE_FULLSCREEN', on),
      async setVisible(on) {
        x.send(on ? Request.MapWindow : Request.UnmapWindow, 0, words(id))
      },
      async yieldFocus() {
        for (const deadline = Date.now() + FOCUS_LIMIT; Date.now() < deadline; await setTimeout(20)) {
          const [latest, before] = active
          if (latest === id && before !== undefined) return tellManager(before, '_NET_ACTIVE_WINDOW', AS_TOOL)
        }
      },
      activate: () => tellManager(id, '_NET_ACTIVE_WINDOW', AS_TOOL),
      async setMinimumSize(width, height) {
        const hints = Uint32Array.from({ length: 18 }, () => 0)
        hints.set((await readNumbers(id, 'WM_NORMAL_HINTS')).slice(0, 18))
        hints[0] = (hints[0] ?? 0) | (1 << 4)
        hints.set([pixels(width), pixels(height)], 5)
        await writeNumbers(id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints)
      },
      async setIcon(image: StudioImage) {
        const { width, height, rgba } = rasterOf(image.resize({ width: ICON_WIDTH }))
        const argb = Array.from({ length: width * height }, (_, index) => {
          const [red = 0, green = 0, blue = 0, alpha = 0] = rgba.subarray(index * 4, index * 4 + 4)
          return ((alpha << 24) | (red << 16) | (green << 8) | blue) >>> 0
        })
        icons.set(id, [width, height, ...argb])
        await writeIcon(id)
      },
      async setModalTo(parent) {
        await writeNumbers(id, 'WM_TRANSIENT_FOR', 'WINDOW', [parent.id])
        await setState(id, '_NET_WM_STATE_MODAL', true)
      },
    }
  }

  return Object.freeze({
    frame,
    /** The window is gone: nothing more is told about it. */
    forget(id: number) {
      for (const memory of [watchers, icons, ownIconWrites]) memory.delete(id)
      recordings.get(id)?.()
      recordings.delete(id)
    },
    async cursorPosition() {
      const answer = await x.ask(Request.QueryPointer, 0, words(x.root))
      return { x: scaled(answer.readInt16LE(16)), y: scaled(answer.readInt16LE(18)) }
    },
  })
}

export type XDesktop = Awaited<ReturnType<typeof openXDesktop>>
