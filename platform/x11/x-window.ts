import { setTimeout } from 'node:timers/promises'
import { rasterOf } from '../images.ts'
import type { Rectangle, StudioImage } from '../shell.ts'
import { DESK_COLOR } from '../windows/desk-color.ts'
import type { WindowFrame } from '../windows/window-frame.ts'
import { recordCloseWishes } from './x-close-wishes.ts'
import { AS_TOOL, windowManagerOf } from './tell-window-manager.ts'
import { words, type XConnection } from './x-connection.ts'
import type { XProperties } from './x-properties.ts'

const Request = {
  ChangeWindowAttributes: 2,
  MapWindow: 8,
  UnmapWindow: 10,
  ConfigureWindow: 12,
  GetGeometry: 14,
  TranslateCoordinates: 40,
} as const

/** A window's place and its properties. */
const OWN_CHANGES = (1 << 17) | (1 << 22)

/** Places a window by its upper left corner and in all of x, y, width and height. */
const PLACE_ALL = 1 | (15 << 8) | (2 << 12)

/** Of a window's configuration. */
const PLACE_AND_SIZE = 15

const BACKGROUND = 1 << 1
/** Also where windows can be seen through. */
const OPAQUE = 0xff000000

const ICONIC = 3
const ICON_WIDTH = 128
const FOCUS_LIMIT = 500
const MANAGER_LIMIT = 2_000

/** What all windows of a screen share. */
export interface XDesk {
  readonly x: XConnection
  readonly display: string
  readonly properties: XProperties
  readonly scaleFactor: number
  /** The windows that had the keyboard last, newest first. */
  readonly lastActive: () => readonly number[]
}

export interface XWindowOptions extends XDesk {
  /** Of a window that opened as a speck: it can be shown in its size. */
  readonly painted?: Promise<void>
}

/** All windows of the studio have the same one, which takes a while to be made. */
const signs = new WeakMap<StudioImage, readonly number[]>()

function signOf(image: StudioImage): readonly number[] {
  const { width, height, rgba } = rasterOf(image.resize({ width: ICON_WIDTH }))
  const argb = Array.from({ length: width * height }, (_, index) => {
    const [red = 0, green = 0, blue = 0, alpha = 0] = rgba.subarray(index * 4, index * 4 + 4)
    return ((alpha << 24) | (red << 16) | (green << 8) | blue) >>> 0
  })
  return [width, height, ...argb]
}

/** One window as the window manager sees it, in the browser's units. */
export function createXWindow(id: number, { x, display, properties, scaleFactor, lastActive, painted }: XWindowOptions) {
  const { atom, readNumbers, writeNumbers } = properties
  let changed = () => {}
  let icon: readonly number[] | undefined
  /** Changes of the icon that are our own and will still be told. */
  let ownIconNews = 0
  let isSpeck = painted !== undefined
  let stopRecording: (() => void) | undefined

  const pixels = (length: number) => Math.round(length * scaleFactor)
  const scaled = (length: number) => Math.round(length / scaleFactor)

  const tellManager = windowManagerOf(x, properties)

  const activate = (window: number) => tellManager(window, '_NET_ACTIVE_WINDOW', AS_TOOL)

  const setState = async (name: string, on: boolean) => tellManager(id, '_NET_WM_STATE', on ? 1 : 0, await atom(name), 0, AS_TOOL)

  async function readContent(): Promise<Rectangle> {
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

  /** Title bar and edges. */
  async function readRim() {
    const [left = 0, right = 0, top = 0, bottom = 0] = (await readNumbers(id, '_NET_FRAME_EXTENTS')).map(scaled)
    return { left, top, width: left + right, height: top + bottom }
  }

  async function writeIcon(): Promise<void> {
    if (!icon) return
    ownIconNews++
    await writeNumbers(id, '_NET_WM_ICON', 'CARDINAL', icon)
  }

  const isManaged = async () => Boolean((await readNumbers(id, 'WM_STATE'))[0])

  async function untilManaged(wanted: boolean): Promise<void> {
    for (const deadline = performance.now() + MANAGER_LIMIT; performance.now() < deadline; await setTimeout(5))
      if ((await isManaged()) === wanted) return
  }

  /** A window that grows on the screen would be white where the browser has not painted yet. */
  async function growUnseen(place: readonly number[]): Promise<void> {
    isSpeck = false
    const hasManager = await isManaged()
    x.send(Request.UnmapWindow, 0, words(id))
    // The window manager lets go of it, takes it in again, and only then is its title bar what it will be.
    if (hasManager) await untilManaged(false)
    x.send(Request.ChangeWindowAttributes, 0, words(id, BACKGROUND, OPAQUE + Number.parseInt(DESK_COLOR.slice(1), 16)))
    x.send(Request.ConfigureWindow, 0, words(id, PLACE_AND_SIZE, ...place))
    x.send(Request.MapWindow, 0, words(id))
    if (hasManager) await untilManaged(true)
  }

  const frame: WindowFrame = {
    id,
    async read() {
      const [content, rim, [focused], [state], states, fullScreen] = await Promise.all([
        readContent(),
        readRim(),
        readNumbers(x.root, '_NET_ACTIVE_WINDOW'),
        readNumbers(id, 'WM_STATE'),
        readNumbers(id, '_NET_WM_STATE'),
        atom('_NET_WM_STATE_FULLSCREEN'),
      ])
      return {
        bounds: {
          x: content.x - rim.left,
          y: content.y - rim.top,
          width: content.width + rim.width,
          height: content.height + rim.height,
        },
        contentBounds: content,
        focused: focused === id,
        minimized: state === ICONIC,
        fullScreen: states.includes(fullScreen),
      }
    },
    watch(listener) {
      changed = listener
      x.send(Request.ChangeWindowAttributes, 0, words(id, 1 << 11, OWN_CHANGES))
    },
    async onCloseWish(wished) {
      stopRecording = await recordCloseWishes(display, id, wished)
    },
    async place(bounds) {
      await painted
      const rim = await readRim()
      const size = [pixels(bounds.width - rim.width), pixels(bounds.height - rim.height)]
      const place = [pixels(bounds.x), pixels(bounds.y), ...size]
      if (isSpeck) await growUnseen(place)
      await tellManager(id, '_NET_MOVERESIZE_WINDOW', PLACE_ALL, ...place)
    },
    // Switched by the window manager, not by the browser, which would lay a notice over the picture.
    setFullScreen: (on) => setState('_NET_WM_STATE_FULLSCREEN', on),
    async setVisible(on) {
      x.send(on ? Request.MapWindow : Request.UnmapWindow, 0, words(id))
    },
    setAlwaysInFront: (on) => setState('_NET_WM_STATE_ABOVE', on),
    activate: () => activate(id),
    async yieldFocus() {
      // The window manager hands the keyboard over a moment after the window has opened.
      for (const deadline = performance.now() + FOCUS_LIMIT; performance.now() < deadline; await setTimeout(20)) {
        const [latest, before] = lastActive()
        if (latest !== id || before === undefined) continue
        const [state] = await readNumbers(before, 'WM_STATE')
        // What lies in the task bar stays there.
        return state === ICONIC ? undefined : activate(before)
      }
    },
    async setMinimumSize(width, height) {
      const hints = new Uint32Array(18)
      hints.set((await readNumbers(id, 'WM_NORMAL_HINTS')).slice(0, hints.length))
      hints[0] = (hints[0] ?? 0) | (1 << 4)
      hints.set([pixels(width), pixels(height)], 5)
      await writeNumbers(id, 'WM_NORMAL_HINTS', 'WM_SIZE_HINTS', hints)
    },
    async setIcon(image: StudioImage) {
      icon = signs.get(image) ?? signOf(image)
      signs.set(image, icon)
      await writeIcon()
    },
    async setModalTo(parent) {
      await writeNumbers(id, 'WM_TRANSIENT_FOR', 'WINDOW', [parent.id])
      await setState('_NET_WM_STATE_MODAL', true)
    },
  }

  return {
    frame,
    changed: () => changed(),
    /** The browser puts the sign of a page there whenever it finds one. */
    iconChanged() {
      if (ownIconNews > 0) ownIconNews--
      else void writeIcon().catch(() => undefined)
    },
    dispose: () => stopRecording?.(),
  }
}

export type XWindow = ReturnType<typeof createXWindow>
