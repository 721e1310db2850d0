import type { WebPage, WebPageNews } from '#contracts/browser/web-window.ts'
import type { HostedWindow } from '../browser/browser-host.ts'
import { awaitServer } from './await-server.ts'
import { createPageJourney } from './page-journey.ts'
import { createVisitorGuard } from './visitor-guard.ts'
import { PAGE_REPORT, type PageReport } from './watch-page.ts'

const KEY_CODES = { PageUp: 33, PageDown: 34 } as const

export interface WebPageOptions {
  readonly window: HostedWindow
  readonly news: WebPageNews
  readonly windowRefused: (address: string) => void
}

/** A page of the web in a window of the browser. */
export async function createWebPage({ window, news, windowRefused }: WebPageOptions): Promise<WebPage> {
  const { session, browser, targetId, gone } = window
  let title = ''

  const { guard, withoutLogin } = createVisitorGuard(window)
  const journey = createPageJourney(window, news.changed)
  awaitServer(window, journey)

  session.on('Page.frameNavigated', ({ frame }) => {
    // What filled the screen went with its page.
    if (frame.parentId === undefined) news.fullScreen(false)
  })
  session.on('Page.windowOpen', ({ url, userGesture }) => {
    if (userGesture) windowRefused(url)
  })
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== PAGE_REPORT.name) return
    const report = JSON.parse(payload) as PageReport
    if (report.fullScreen !== undefined) news.fullScreen(report.fullScreen)
    if (report.newTab) windowRefused('')
    // An empty window bears the browser's own name.
    if (report.title === undefined || report.title === title || journey.place().address === '') return
    title = report.title
    news.changed()
  })
  void gone.then(news.closed)

  await Promise.all([
    browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    session.send('Inspector.enable'),
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', PAGE_REPORT),
    guard(session),
  ])

  return {
    load: (url, tellArrival) => journey.load(withoutLogin(url), tellArrival),
    title: () => title,
    address: () => journey.place().address,
    travel: journey.travel,
    reload: journey.reload,
    async press(key) {
      const stroke = { key, code: key, windowsVirtualKeyCode: KEY_CODES[key] }
      await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...stroke })
      await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...stroke })
    },
    close: () => void browser.send('Target.closeTarget', { targetId }).catch(() => undefined),
  }
}
