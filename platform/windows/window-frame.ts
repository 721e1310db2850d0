import { setTimeout } from 'node:timers/promises'
import type { HostedWindow } from '../browser/browser-host.ts'
import type { Rectangle, StudioImage } from '../shell.ts'

export interface WindowPlace {
  /** With title bar and rim. */
  readonly bounds: Rectangle
  /** What the page fills. */
  readonly contentBounds: Rectangle
  readonly focused: boolean
  readonly minimized: boolean
  readonly fullScreen: boolean
}

/** How a window stands on its screen, apart from the page in it. */
export interface WindowFrame {
  /** The number under which the screen knows the window; 0 without a screen. */
  readonly id: number
  read(): Promise<WindowPlace>
  /** Calls back whenever something of the window's place may have changed. */
  watch(changed: () => void): void
  /** Calls back when somebody presses the window's close button, whatever state its page is in. */
  onCloseWish(wished: () => void): Promise<void>
  place(bounds: Rectangle): Promise<void>
  setFullScreen(on: boolean): Promise<void>
  setVisible(on: boolean): Promise<void>
  setAlwaysInFront(on: boolean): Promise<void>
  /** Brings the window back from the task bar, in front of the others, and gives it the keyboard. */
  activate(): Promise<void>
  /** Gives the keyboard back to the window that this one took it from when it opened. */
  yieldFocus(): Promise<void>
  setMinimumSize(width: number, height: number): Promise<void>
  setIcon(image: StudioImage): Promise<void>
  /** Keeps the window above its parent, which can't be used meanwhile. */
  setModalTo(parent: WindowFrame): Promise<void>
}

/** A new window is there a moment before the browser knows what it holds. */
async function persist(order: () => Promise<unknown>): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    try {
      await order()
      return
    } catch (error) {
      if (attempt === 5) throw error
      await setTimeout(50)
    }
  }
}

/** What has no meaning for a window that nobody sees. */
const UNSEEN = {
  id: 0,
  async onCloseWish() {},
  async setVisible() {},
  async setAlwaysInFront() {},
  async yieldFocus() {},
  async setMinimumSize() {},
  async setIcon() {},
  async setModalTo() {},
} as const satisfies Partial<WindowFrame>

/** A window that nobody sees: the browser keeps its size, and the window used last counts as focused. */
export function createUnseenFrame({ browser, windowId }: HostedWindow, desk: { focused?: number }): WindowFrame {
  let changed = () => {}
  let size: { readonly width: number; readonly height: number } | undefined

  return {
    ...UNSEEN,
    async read() {
      const { bounds } = await browser.send('Browser.getWindowBounds', { windowId })
      const { left = 0, top = 0, width = 0, height = 0, windowState } = bounds
      const fullScreen = windowState === 'fullscreen'
      const place = { x: left, y: top, width, height, ...(fullScreen ? {} : size) }
      return {
        bounds: place,
        contentBounds: place,
        focused: desk.focused === windowId,
        minimized: false,
        fullScreen,
      }
    },
    watch(listener) {
      changed = listener
    },
    async place({ x, y, width, height }) {
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { left: x, top: y, width, height } })
      // The page gets all of it: tabs and address bar, which nobody sees, come on top.
      size = { width, height }
      await persist(() => browser.send('Browser.setContentsSize', { windowId, width, height }))
      changed()
    },
    async setFullScreen(on) {
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: on ? 'fullscreen' : 'normal' } })
      changed()
    },
    async activate() {
      desk.focused = windowId
      changed()
    },
  }
}

/** Below its tabs and address bar there must be something left of the page, or it stands still. */
const SMALL_WINDOW = { width: 320, height: 240 }

/**
 * For a page that only paints for others, or lies under a window of the studio's own. It believes in a window of its size: the real
 * one is small, since the browser keeps a picture of every window, seen or not.
 */
export function createInnerFrame({ browser, windowId, session }: HostedWindow): WindowFrame {
  let changed = () => {}
  let bounds: Rectangle = { x: 0, y: 0, width: 0, height: 0 }

  return {
    ...UNSEEN,
    read: async () => ({ bounds, contentBounds: bounds, focused: false, minimized: false, fullScreen: false }),
    watch(listener) {
      changed = listener
    },
    async place(wanted) {
      const { width, height } = wanted
      await session.send('Emulation.setDeviceMetricsOverride', { width, height, deviceScaleFactor: 0, mobile: false })
      await browser.send('Browser.setWindowBounds', { windowId, bounds: SMALL_WINDOW })
      bounds = wanted
      changed()
    },
    async setFullScreen() {},
    async activate() {},
  }
}
