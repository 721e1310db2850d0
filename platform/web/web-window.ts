import { mkdirSync } from 'node:fs'
import { createHash } from 'node:crypto'
import { join } from 'node:path'
import { windowSourceId } from '#contracts/capture/desktop-windows.ts'
import type { WebPage, WebPageNews, WebWindow, WebWindowNews } from '#contracts/browser/web-window.ts'
import { hasComponent } from '#native/load-component.ts'
import { loadSoundOutputs } from '#native/sound-outputs/index.ts'
import { createBrowserHost, type HostedWindow } from '../browser/browser-host.ts'
import { findChromium } from '../browser/chromium.ts'
import { temporaryFolder } from '../browser/temporary-folder.ts'
import { openScreen } from '../screen.ts'
import type { Rectangle, StudioImage } from '../shell.ts'
import { quietBrowser } from '../windows/page-guards.ts'
import { servePage } from '../windows/serve-page.ts'
import { openXBox } from '../x11/x-box.ts'
import { STRIP_HEARS, STRIP_ORIGIN, STRIP_SAYS, type StripMessage } from './strip-link.ts'
import { VISITOR_PREFERENCES, VISITOR_SWITCHES } from './visitor-rules.ts'
import { createWebPage } from './web-page.ts'

export interface WebWindowOptions {
  /** Logins and all that pages keep. */
  readonly profileFolder: string
  /** The built page of the strip. */
  readonly stripFolder: string
  readonly stripHeight: number
  readonly size: { readonly width: number; readonly height: number }
  readonly pageIn: (content: Rectangle) => Rectangle
  readonly title: string
  readonly className: string
  readonly icon?: StudioImage
  readonly news: WebWindowNews
}

/** Opens a browser of its own with one window. */
export async function openWebWindow(options: WebWindowOptions): Promise<WebWindow> {
  const { profileFolder, stripHeight, size, pageIn, title, news } = options
  mkdirSync(profileFolder, { recursive: true, mode: 0o700 })
  const screen = await openScreen(false)
  const [display] = await screen.displays.list()
  const scaleFactor = display?.scaleFactor ?? 1
  const name = `lyr-web-${createHash('sha256').update(profileFolder).digest('hex').slice(0, 12)}`
  // Whoever wants to hear the pages takes their sound from there: none of it reaches a loudspeaker by itself.
  const outputs = hasComponent('lyr_sound_outputs') ? loadSoundOutputs() : undefined
  // Called as all outputs that nobody may choose.
  const silence = await outputs?.openSilent(`ЛИР: ${title}`).catch(() => undefined)
  const host = createBrowserHost({
    name,
    environment: silence === undefined ? {} : { PULSE_SINK: silence },
    executable: findChromium(),
    profileFolder,
    temporaryFolder: join(temporaryFolder(), name),
    headless: false,
    opensPrograms: false,
    switches: [`--force-device-scale-factor=${scaleFactor}`, ...VISITOR_SWITCHES],
    preferences: VISITOR_PREFERENCES,
    onWindowRefused(address) {
      // One without an address was told by the page that wanted it.
      if (address !== '') news.windowRefused(address)
    },
  })
  const box = await openXBox({
    display: process.env['DISPLAY'] ?? '',
    scaleFactor,
    title,
    className: options.className,
    size,
    headHeight: stripHeight,
    stageIn: pageIn,
    changed: news.moved,
    closeWished: news.closed,
  })
  const windows = new Map<WebPage, number>()

  /** Opens where the page will stand: the desktop shows the window for a moment before it is taken in. */
  async function openWindow(place: Rectangle): Promise<HostedWindow & { readonly id: number }> {
    const { contentBounds } = box.place()
    const bounds = { ...place, x: contentBounds.x + place.x, y: contentBounds.y + place.y }
    const window = await host.openWindow({ title, bounds })
    return { ...window, id: (await screen.frame(window)).id }
  }

  async function openStrip() {
    const strip = await openWindow({ x: 0, y: 0, width: size.width, height: stripHeight })
    const { session } = strip
    void strip.gone.then(news.closed)
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const { channel, message } = JSON.parse(payload) as StripMessage
      news.heard(channel, message)
    })
    await box.adoptHead(strip.id)
    await Promise.all([
      session.send('Page.enable'),
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: STRIP_SAYS }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${quietBrowser.toString()})(false)`,
      }),
      servePage(session, STRIP_ORIGIN, options.stripFolder),
      session.send('Runtime.runIfWaitingForDebugger'),
    ])
    await session.send('Page.navigate', { url: `${STRIP_ORIGIN}/index.html` })
    return session
  }
  // The first page is wanted at once.
  let spare: ReturnType<typeof openWindow> | undefined = openWindow(pageIn({ ...box.place().contentBounds, x: 0, y: 0 }))
  spare.catch(() => undefined)
  // Nobody waits for it: on a busy machine each window takes seconds.
  const strip = openStrip()
  strip.catch(news.closed)
  if (options.icon) await box.frame.setIcon(options.icon)

  return Object.freeze({
    sourceId: windowSourceId(box.stage),
    bounds: () => box.place().bounds,
    contentBounds: () => box.place().contentBounds,
    isMaximized: () => box.place().maximized,
    async openPage(pageNews: WebPageNews) {
      const opening = spare ?? openWindow(pageIn({ ...box.place().contentBounds, x: 0, y: 0 }))
      spare = undefined
      const window = await opening
      await box.adoptPage(window.id)
      const page = await createWebPage({ window, news: pageNews, windowRefused: news.windowRefused })
      windows.set(page, window.id)
      void window.gone.then(() => {
        windows.delete(page)
        box.forget(window.id)
      })
      return page
    },
    show(page: WebPage) {
      const id = windows.get(page)
      if (id !== undefined) box.bringForward(id)
    },
    tell(channel: string, message: unknown) {
      const call = `globalThis.${STRIP_HEARS}?.(${JSON.stringify({ channel, message } satisfies StripMessage)})`
      strip.then((session) => session.send('Runtime.evaluate', { expression: call })).catch(() => undefined)
    },
    setTitle: (text: string) => void box.setTitle(text),
    setMaximized: (on: boolean) => void box.setMaximized(on),
    appear: box.appear,
    async close() {
      await host.dispose()
      if (silence !== undefined) outputs?.closeSilent(silence)
      box.close()
      screen.dispose()
    },
  } satisfies WebWindow)
}
