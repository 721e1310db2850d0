import type { BrowserHost, HostedWindow } from '../browser/browser-host.ts'
import type { AdmittedPage } from '../link/page-server.ts'
import { createNotices, unopposed } from '../notices.ts'
import type { Page, Rectangle, StudioImage, StudioWindow, WindowNotices, WindowOptions } from '../shell.ts'
import { createHostedPage } from './hosted-page.ts'

type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen'

export interface HostedWindowOptions {
  readonly id: number
  readonly options: WindowOptions
  readonly bounds: Rectangle
  readonly host: BrowserHost
  readonly context?: () => Promise<string | undefined>
  readonly storageFolder: string
  readonly admit: (page: Page) => AdmittedPage
  /** Runs once, when the window is gone for good. */
  readonly closed: () => void
}

const DESK_COLOR = '#1e1e1e'

/**
 * A window of the studio. Orders are carried out one after another in the browser; what one asks about it answers
 * at once, from what was ordered and what the browser reported last.
 */
export function createHostedWindow(setup: HostedWindowOptions) {
  const { id, options, host } = setup
  const notices = createNotices<WindowNotices>()
  let bounds = setup.bounds
  let state: WindowState = options.kiosk ? 'fullscreen' : 'normal'
  let contentSize = { width: bounds.width, height: bounds.height }
  let visible = options.show ?? true
  let focused = false
  let destroyed = false
  let opening: Promise<HostedWindow> | undefined
  let orders: Promise<unknown> = Promise.resolve()

  function open(): Promise<HostedWindow> {
    opening ??= openInBrowser()
    return opening
  }

  async function openInBrowser(): Promise<HostedWindow> {
    const window = await host.openWindow(bounds, await setup.context?.())
    void window.gone.then(({ browserEnded }) => {
      if (browserEnded) page.gone('killed')
      destroy()
    })
    if (destroyed) {
      closeTarget(window)
      throw new Error('The window was closed before it opened')
    }
    const { browser, windowId } = window
    if (options.kiosk) await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
    await browser.send('Browser.setWindowBounds', { windowId, bounds: placed(bounds) })
    if (options.kiosk) await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'fullscreen' } })
    return window
  }

  const placed = ({ x, y, width, height }: Rectangle) => ({ left: x, top: y, width, height })

  function order(carryOut: (window: HostedWindow) => Promise<unknown>): void {
    orders = orders
      .then(async () => {
        if (!destroyed) await carryOut(await open())
      })
      .catch((error: unknown) => {
        if (!destroyed) console.warn(`[LYR2 WINDOW ORDER FAILED] ${String(error)}`)
      })
  }

  const setState = (next: WindowState) =>
    order(async ({ browser, windowId }) => {
      await browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: next } })
      await look()
    })

  /** Learns from the browser how the window stands now. */
  async function look(): Promise<void> {
    const { browser, windowId } = await open()
    const { bounds: now } = await browser.send('Browser.getWindowBounds', { windowId })
    if (destroyed) return
    const before = { bounds, state }
    state = now.windowState ?? 'normal'
    if (state !== 'minimized') {
      bounds = { x: now.left ?? 0, y: now.top ?? 0, width: now.width ?? bounds.width, height: now.height ?? bounds.height }
    }
    if (before.state !== 'fullscreen' && state === 'fullscreen') notices.emit('enter-full-screen')
    if (before.state === 'fullscreen' && state !== 'fullscreen') notices.emit('leave-full-screen')
    if (before.bounds.width !== bounds.width || before.bounds.height !== bounds.height) notices.emit('resize')
  }

  function closeTarget({ browser, targetId }: HostedWindow): void {
    browser.send('Target.closeTarget', { targetId }).catch(() => undefined)
  }

  const page = createHostedPage({
    id,
    backgroundColor: options.backgroundColor ?? DESK_COLOR,
    storageFolder: setup.storageFolder,
    window: open,
    admit: setup.admit,
    mayLeave: () => unopposed((notice) => notices.emit('close', notice)),
    left: destroy,
    resized: () => void look().catch(() => undefined),
  })

  function destroy(): void {
    if (destroyed) return
    destroyed = true
    page.destroy()
    opening?.then(closeTarget, () => undefined)
    notices.emit('closed')
    setup.closed()
  }

  function setFocused(now: boolean): void {
    if (focused === now) return
    focused = now
    notices.emit(now ? 'focus' : 'blur')
  }

  const window: StudioWindow = Object.freeze({
    id,
    page: page.page,
    bounds: () => bounds,
    contentBounds: () => ({ ...bounds, ...contentSize }),
    setBounds(next: Rectangle) {
      bounds = next
      order(({ browser, windowId }) => browser.send('Browser.setWindowBounds', { windowId, bounds: placed(next) }))
    },
    show() {
      visible = true
      if (state === 'minimized') setState('normal')
    },
    hide() {
      visible = false
      setState('minimized')
    },
    focus() {
      order(({ session }) => session.send('Page.bringToFront'))
      setFocused(true)
    },
    restore() {
      if (state === 'minimized') setState('normal')
    },
    close() {
      if (!destroyed && unopposed((notice) => notices.emit('close', notice))) destroy()
    },
    destroy,
    setFullScreen: (on: boolean) => setState(on ? 'fullscreen' : 'normal'),
    setIcon(_image: StudioImage) {},
    isFullScreen: () => state === 'fullscreen',
    isFocused: () => focused,
    isVisible: () => visible && !destroyed,
    isMinimized: () => state === 'minimized',
    isDestroyed: () => destroyed,
    nativeHandle: () => 0n,
    mediaSourceId: () => `window:${id}:0`,
    on: notices.on,
  })
  return { window, page, setFocused }
}
