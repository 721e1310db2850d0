import type { WindowRegistry } from '#contracts/capture/desktop-windows.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { HostedWindow } from './browser/browser-host.ts'
import type { DisplaySource } from './displays/displays.ts'
import { headlessDisplays } from './displays/headless-displays.ts'
import { createUnseenFrame, type WindowFrame } from './windows/window-frame.ts'
import { connectX, type XConnection } from './x11/x-connection.ts'
import { openXDesktop } from './x11/x-desktop.ts'
import { openXDisplays } from './x11/x-displays.ts'
import { createXProperties } from './x11/x-properties.ts'
import { openXWindowRegistry } from './x11/x-window-registry.ts'

const PAINT_LIMIT = 10_000

const FORCE_SCREEN_SAVER = 115
const RESET = 0
/** The shortest patience that desktops offer is a minute. */
const TOUCH_MS = 30_000

/** Where the studio's windows stand: on a screen, or nowhere. */
export interface Screen {
  readonly displays: DisplaySource
  frame(window: HostedWindow): Promise<WindowFrame>
  /** The windows of all programs. Absent without a screen. */
  readonly windows?: WindowRegistry
  dispose(): void
}

/** How much larger than usual this desktop draws everything, as its settings say. */
async function readScaleFactor(x: XConnection): Promise<number> {
  const settings = (await createXProperties(x).readProperty(x.root, 'RESOURCE_MANAGER')).toString()
  const dotsPerInch = Number(/^Xft\.dpi:\s*([\d.]+)/m.exec(settings)?.[1] ?? 96)
  return Math.max(1, Math.round((dotsPerInch / 96) * 100) / 100)
}

/** The page shows something of its own, or takes too long for it, or never will: its window is gone. */
function firstPainting({ session: page, gone }: HostedWindow): Promise<void> {
  const watching = [page.send('Page.enable'), page.send('Page.setLifecycleEventsEnabled', { enabled: true })]
  for (const order of watching) order.catch(() => undefined)
  return new Promise((resolve) => {
    const limit = setTimeout(finish, PAINT_LIMIT)
    const stop = page.on('Page.lifecycleEvent', ({ name }) => {
      if (name === 'firstPaint') finish()
    })
    void gone.then(finish)
    function finish(): void {
      clearTimeout(limit)
      stop()
      resolve()
    }
  })
}

export async function openScreen(headless: boolean): Promise<Screen> {
  if (headless) {
    const desk: { focused?: number } = {}
    return { displays: headlessDisplays, frame: async (window) => createUnseenFrame(window, desk), dispose: () => {} }
  }

  const display = process.env['DISPLAY'] ?? ''
  const x = await connectX(display).catch((cause: unknown) => {
    const text = process.env['WAYLAND_DISPLAY']
      ? 'On a Wayland desktop the studio opens its windows through XWayland: install "xwayland".'
      : 'There is no screen to open a window on. "--headless" runs the studio without one.'
    throw codedError('SCREEN_MISSING', text, { cause })
  })
  // Beside the browser's wish to stay lit: XFCE's locker hears only how long nobody has touched the machine.
  const touching = setInterval(() => x.send(FORCE_SCREEN_SAVER, RESET, Buffer.alloc(0)), TOUCH_MS)
  const scaleFactor = await readScaleFactor(x)
  const [displays, desktop, windows] = await Promise.all([
    openXDisplays(x, scaleFactor),
    openXDesktop(x, scaleFactor, display),
    openXWindowRegistry(x),
  ])
  return {
    displays: { ...displays, cursorPosition: desktop.cursorPosition },
    async frame(window) {
      const frame = await desktop.frame(window.mark, firstPainting(window))
      void window.gone.then(() => desktop.forget(frame.id))
      return frame
    },
    windows,
    dispose() {
      clearInterval(touching)
      x.close()
    },
  }
}
