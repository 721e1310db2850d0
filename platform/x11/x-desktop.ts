import { setTimeout } from 'node:timers/promises'
import type { WindowFrame } from '../windows/window-frame.ts'
import { words, type XConnection } from './x-connection.ts'
import { createXProperties } from './x-properties.ts'
import { createXWindow, type XWindow } from './x-window.ts'

const Request = { ChangeWindowAttributes: 2, QueryTree: 15, QueryPointer: 38 } as const
const Event = { ConfigureNotify: 22, PropertyNotify: 28 } as const
const PROPERTY_CHANGES = 1 << 22
const APPEARANCE_LIMIT = 5_000

/** The windows of a real or virtual screen, and its pointer. */
export async function openXDesktop(x: XConnection, scaleFactor: number, display: string) {
  const properties = createXProperties(x)
  const { atom, readProperty, readNumbers } = properties
  const windows = new Map<number, XWindow>()
  let lastActive: readonly number[] = []
  let appeared = () => {}

  async function noteActive(): Promise<void> {
    const [now = 0] = await readNumbers(x.root, '_NET_ACTIVE_WINDOW')
    if (now !== 0) lastActive = [now, ...lastActive.filter((id) => id !== now)].slice(0, 2)
  }

  const allChanged = () => windows.forEach((window) => window.changed())

  /** What is done about a changed property, of the whole screen and of one window. */
  const screenNews = new Map([
    [await atom('_NET_ACTIVE_WINDOW'), () => void noteActive().then(allChanged, () => undefined)],
    [await atom('_NET_CLIENT_LIST'), () => appeared()],
  ])
  const windowNews = new Map<number, (window: XWindow) => void>([
    [await atom('WM_STATE'), (window) => window.changed()],
    [await atom('_NET_WM_STATE'), (window) => window.changed()],
    [await atom('_NET_FRAME_EXTENTS'), (window) => window.changed()],
    [await atom('_NET_WM_ICON'), (window) => window.iconChanged()],
  ])

  x.onEvent((event) => {
    const kind = (event[0] ?? 0) & 0x7f
    const id = event.readUInt32LE(4)
    const window = windows.get(id)
    if (kind === Event.ConfigureNotify) window?.changed()
    if (kind !== Event.PropertyNotify) return
    const property = event.readUInt32LE(8)
    if (id === x.root) screenNews.get(property)?.()
    else if (window) windowNews.get(property)?.(window)
  })
  x.send(Request.ChangeWindowAttributes, 0, words(x.root, 1 << 11, PROPERTY_CHANGES))
  await noteActive()

  /** All windows of programs; without a window manager, all that lie directly on the screen. */
  async function programWindows(): Promise<readonly number[]> {
    const managed = await readNumbers(x.root, '_NET_CLIENT_LIST')
    if (managed.length > 0) return managed
    const tree = await x.ask(Request.QueryTree, 0, words(x.root))
    return Array.from({ length: tree.readUInt16LE(16) }, (_, index) => tree.readUInt32LE(32 + index * 4))
  }

  async function findWindow(mark: string): Promise<number | undefined> {
    const ids = await programWindows()
    const classes = await Promise.all(ids.map((id) => readProperty(id, 'WM_CLASS').catch(() => Buffer.alloc(0))))
    return ids[classes.findIndex((name) => name.includes(mark))]
  }

  /** The window whose class holds the mark, as soon as it has appeared. */
  async function frame(mark: string, painted: Promise<void>): Promise<WindowFrame> {
    for (const deadline = performance.now() + APPEARANCE_LIMIT; performance.now() < deadline;) {
      const id = await findWindow(mark)
      if (id !== undefined) {
        const window = createXWindow(id, { x, display, properties, scaleFactor, lastActive: () => lastActive, painted })
        windows.set(id, window)
        return window.frame
      }
      await Promise.race([setTimeout(100), new Promise<void>((resolve) => (appeared = resolve))])
    }
    throw new Error(`No window "${mark}" appeared on the screen`)
  }

  return Object.freeze({
    frame,
    /** The window is gone: nothing more is told about it. */
    forget(id: number) {
      windows.get(id)?.dispose()
      windows.delete(id)
    },
    async cursorPosition() {
      const answer = await x.ask(Request.QueryPointer, 0, words(x.root))
      return { x: Math.round(answer.readInt16LE(16) / scaleFactor), y: Math.round(answer.readInt16LE(18) / scaleFactor) }
    },
  })
}
