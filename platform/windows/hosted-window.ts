import { setTimeout } from 'node:timers/promises'
import type { BrowserHost, HostedWindow } from '../browser/browser-host.ts'
import type { DialogParent } from '../dialogs/dialog-window.ts'
import { createNotices, unopposed } from '../notices.ts'
import type { Page, PagePainting, Rectangle, StudioImage, StudioWindow, WindowNotices, WindowOptions } from '../shell.ts'
import { DESK_COLOR } from './desk-color.ts'
import { createHostedPage, type HostedPageOptions } from './hosted-page.ts'
import type { WindowFrame, WindowPlace } from './window-frame.ts'

/** A browser, and how its windows stand on the screen. */
export interface WindowHome {
  readonly host: BrowserHost
  readonly frameOf: (window: HostedWindow) => Promise<WindowFrame>
  readonly storageFolder: string
}

export interface HostedWindowOptions {
  readonly id: number
  readonly options: WindowOptions
  readonly bounds: Rectangle
  /** Where the window lives. When the answer changes with its place it moves, and its page has to be loaded again. */
  readonly home: () => WindowHome
  readonly admit: HostedPageOptions['admit']
  /** For a window whose pictures are painted into shared memory. */
  readonly paint?: (page: Page) => PagePainting
  /** Hears where the window is about to stand. */
  readonly placed?: (bounds: Rectangle) => void
  /** Runs once, when the window is gone for good. */
  readonly closed: () => void
  /** Runs after it, when nothing of the window is left on the screen. */
  readonly vanished?: () => void
}

/** From the order to open the window in a browser until that ends, or the window moves to another one. */
interface Stay {
  readonly home: WindowHome
  readonly opening: Promise<HostedWindow>
  /** Absent while it opens. */
  opened?: HostedWindow
  framing?: Promise<WindowFrame> | undefined
  frame?: WindowFrame
}

const CLOSING_LIMIT = 1_000
const CLOSING_REST = 150

const sameSize = (a: Rectangle, b: Rectangle) => a.width === b.width && a.height === b.height

/**
 * A window of the studio. Orders are carried out one after another; what one asks about it answers at once, from what
 * the screen reported last.
 *
 * A window made hidden stands on the screen empty until it is shown: the browser can't open one unseen, and taking it
 * away again would flicker.
 */
export function createHostedWindow(setup: HostedWindowOptions) {
  const { id, options } = setup
  const notices = createNotices<WindowNotices>()
  let place: WindowPlace = {
    bounds: setup.bounds,
    contentBounds: setup.bounds,
    focused: false,
    minimized: false,
    fullScreen: false,
  }
  let icon: StudioImage | undefined
  let visibility: 'empty' | 'shown' | 'hidden' = (options.show ?? true) ? 'shown' : 'empty'
  let stay: Stay | undefined
  let orders: Promise<unknown> = Promise.resolve()

  function enterBrowser(): Stay {
    const home = setup.home()
    const own: Stay = { home, opening: home.host.openWindow({ title: options.title ?? '', bounds: place.bounds }) }
    own.opening.then((opened) => {
      own.opened = opened
      void opened.gone.then(({ browserEnded }) => {
        if (stay !== own) return
        if (browserEnded) leaveBrowser()
        else destroy()
      })
      if (isDestroyed()) closeInBrowser(opened)
      // Whatever is ordered, the window is put in place first.
      else order(async () => {})
    }, destroy)
    return own
  }

  /** The window's place on the screen; found and put right while its page loads. */
  function findFrame(): Promise<WindowFrame> {
    const own = (stay ??= enterBrowser())
    own.framing ??= putInPlace(own).catch((error: unknown) => {
      // The next order looks for it again.
      own.framing = undefined
      throw error
    })
    return own.framing
  }

  async function putInPlace(own: Stay): Promise<WindowFrame> {
    const { minWidth, minHeight, kiosk = false } = options
    const { bounds, fullScreen } = place
    const found = await own.home.frameOf(await own.opening)
    own.frame = found
    await found.place(bounds)
    if (minWidth !== undefined && minHeight !== undefined) await found.setMinimumSize(minWidth, minHeight)
    if (kiosk || fullScreen) await found.setFullScreen(true)
    // A picture for the audience must not catch the operator's keys.
    if (kiosk) await found.yieldFocus()
    const isThere = () => stay === own && !isDestroyed()
    const look = inTurns(async () => {
      const next = isThere() && (await found.read().catch(() => undefined))
      if (next && isThere()) arrive(next)
    })
    found.watch(() => void look())
    if (icon) await found.setIcon(icon)
    // Without it the window only counts as open as long as its page answers.
    await found.onCloseWish(() => void closeFrozen()).catch(() => undefined)
    await look()
    return found
  }

  /** The browser asks a page before it closes, and waits forever for one that hangs. */
  async function closeFrozen(): Promise<void> {
    if (!(await page.isAnswering())) window.close()
  }

  /** Whoever reloads the page on that notice gets the window back; otherwise it is closed. */
  function leaveBrowser(): void {
    stay = undefined
    page.gone('killed')
    if (!stay) destroy()
  }

  function closeInBrowser({ browser, targetId }: HostedWindow): void {
    browser.send('Target.closeTarget', { targetId }).catch(() => undefined)
  }

  async function move({ home, opening }: Stay): Promise<void> {
    const former = await opening.catch(() => undefined)
    if (!isDestroyed() && former && home !== setup.home()) abandonWindow(former)
  }

  /** Another one takes its place if somebody loads the page again. */
  function abandonWindow(former: HostedWindow): void {
    if (former !== stay?.opened) return
    leaveBrowser()
    closeInBrowser(former)
  }

  function order(carryOut: (frame: WindowFrame) => Promise<unknown>): void {
    orders = orders
      .then(async () => {
        if (!isDestroyed()) await carryOut(await findFrame())
      })
      .catch((error: unknown) => {
        if (!isDestroyed()) console.warn(`[LYR2 WINDOW ORDER FAILED] ${String(error)}`)
      })
  }

  function arrive(read: WindowPlace): void {
    const before = place
    // In the task bar a window lies nowhere; it will come back to where it was.
    const next = read.minimized ? { ...read, bounds: before.bounds, contentBounds: before.contentBounds } : read
    place = next
    if (!sameSize(before.bounds, next.bounds)) notices.emit('resize')
    if (before.minimized !== next.minimized) notices.emit(next.minimized ? 'minimize' : 'restore')
    if (before.fullScreen !== next.fullScreen) notices.emit(next.fullScreen ? 'enter-full-screen' : 'leave-full-screen')
    if (before.focused !== next.focused) notices.emit(next.focused ? 'focus' : 'blur')
  }

  setup.placed?.(setup.bounds)
  const page = createHostedPage({
    id,
    backgroundColor: options.backgroundColor ?? DESK_COLOR,
    // Over a program picture a stray key must open nothing.
    developerTools: options.developerTools ?? options.page === 'operator',
    storageFolder: () => (stay?.home ?? setup.home()).storageFolder,
    window: () => (stay ??= enterBrowser()).opening,
    abandonWindow,
    admit: setup.admit,
    mayLeave: () => unopposed((notice) => notices.emit('close', notice)),
    left: destroy,
  })

  const { isDestroyed } = page.page

  function destroy(): void {
    if (isDestroyed()) return
    page.destroy()
    notices.emit('closed')
    setup.closed()
    void vanish()
  }

  async function vanish(): Promise<void> {
    const opened = await stay?.opening.catch(() => undefined)
    if (opened) {
      closeInBrowser(opened)
      // A page that hangs may keep its window for good.
      await Promise.race([opened.gone, setTimeout(CLOSING_LIMIT, undefined, { ref: false })])
      // The page goes a moment before its window.
      await setTimeout(CLOSING_REST, undefined, { ref: false })
    }
    setup.vanished?.()
  }

  function setVisible(on: boolean): void {
    const before = visibility
    visibility = on ? 'shown' : 'hidden'
    if (on !== (before === 'shown')) notices.emit(on ? 'show' : 'hide')
    // An empty window that waits for its page is on the screen already.
    if (!on || before === 'hidden') order((current) => current.setVisible(on))
  }

  const window: StudioWindow = Object.freeze({
    id,
    page: page.page,
    bounds: () => place.bounds,
    contentBounds: () => place.contentBounds,
    setBounds(bounds: Rectangle) {
      setup.placed?.(bounds)
      if (stay && stay.home !== setup.home()) {
        place = { ...place, bounds, contentBounds: bounds }
        void move(stay)
      } else order((current) => current.place(bounds))
    },
    show: () => setVisible(true),
    hide: () => setVisible(false),
    focus: () => order((current) => current.activate()),
    restore: () => order((current) => current.activate()),
    close() {
      if (!isDestroyed() && unopposed((notice) => notices.emit('close', notice))) destroy()
    },
    destroy,
    setFullScreen: (on: boolean) => order((current) => current.setFullScreen(on)),
    setAlwaysInFront: (on: boolean) => order((current) => current.setAlwaysInFront(on)),
    setIcon(image: StudioImage) {
      icon = image
      if (stay?.frame) order((current) => current.setIcon(image))
    },
    isFullScreen: () => place.fullScreen,
    isFocused: () => place.focused && window.isVisible(),
    isVisible: () => visibility === 'shown' && !isDestroyed(),
    isMinimized: () => place.minimized,
    isDestroyed,
    // Without a screen its own number must do.
    nativeHandle: () => BigInt(stay?.frame?.id || id),
    mediaSourceId: () => `window:${stay?.frame?.id ?? 0}:0`,
    on: notices.on,
    ...(setup.paint && { painting: setup.paint(page.page) }),
  })

  /** For a dialog that stands over this window. */
  async function dialogParent(): Promise<DialogParent> {
    const closed = new Promise<void>((resolve) => notices.on('closed', resolve))
    return { bounds: place.bounds, frame: await findFrame(), icon, closed, setUsable: page.setUsable }
  }

  return { window, dialogParent }
}

/** News that come while it runs bring one more turn. */
function inTurns(run: () => Promise<void>): () => Promise<void> {
  let news = 0
  return async () => {
    if (++news > 1) return
    for (let seen = 0; seen < news;) {
      seen = news
      await run()
    }
    news = 0
  }
}

export type StudioHostedWindow = ReturnType<typeof createHostedWindow>
