import type { WebPage, WebPageNews } from '#contracts/browser/web-window.ts'
import type { HostedWindow } from '../browser/browser-host.ts'
import { watchPage, type PageReport } from './watch-page.ts'

/** Some pages never stop loading, and are there all the same. */
const LOAD_LIMIT = 8_000
const KEY_CODES = { PageUp: 33, PageDown: 34 } as const
/** What a window shows before it is sent anywhere. */
const EMPTY_PAGE = 'data:'
const REPORT = '__studioPageReport'
/** Scripts of the page can't see what happens there. */
const OWN_WORLD = 'studio'

export interface WebPageOptions {
  readonly window: HostedWindow
  readonly news: WebPageNews
  readonly windowRefused: (address: string) => void
}

/** A page of the web in a window of the browser. */
export async function createWebPage({ window, news, windowRefused }: WebPageOptions): Promise<WebPage> {
  const { session, browser, targetId, gone } = window
  let title = ''
  let address = ''
  let closing = false
  let isFresh = true

  function arrive(url: string): void {
    if (url === address || url.startsWith(EMPTY_PAGE)) return
    address = url
    news.changed()
  }
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId === undefined) arrive(frame.url + (frame.urlFragment ?? ''))
  })
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId === targetId) arrive(url)
  })
  session.on('Page.windowOpen', ({ url }) => windowRefused(url))
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    if (closing && type === 'beforeunload')
      void session.send('Page.handleJavaScriptDialog', { accept: true }).catch(() => undefined)
  })
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== REPORT) return
    const report = JSON.parse(payload) as PageReport
    if (report.fullScreen !== undefined) news.fullScreen(report.fullScreen)
    if (report.newTab) windowRefused('')
    if (report.title === undefined || report.title === title) return
    title = report.title
    news.changed()
  })
  void gone.then(() => {
    if (!closing) news.closed()
  })

  /** A frame of another site is a target of its own, and asks for files by itself. */
  session.on('Target.attachedToTarget', ({ sessionId }) => {
    const frame = window.sessionOf(sessionId)
    for (const order of [
      frame.send('Page.setInterceptFileChooserDialog', NO_FILES),
      frame.send('Runtime.runIfWaitingForDebugger'),
    ])
      order.catch(() => undefined)
  })

  await Promise.all([
    browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    session.send('Page.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    session.send('Page.setInterceptFileChooserDialog', NO_FILES),
    session.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'iframe' }],
    }),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: REPORT, executionContextName: OWN_WORLD }),
    session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${watchPage.toString()})(${JSON.stringify(REPORT)})`,
      worldName: OWN_WORLD,
    }),
    session.send('Runtime.runIfWaitingForDebugger'),
  ])

  /** Resolves when what was asked for has loaded, and not the page before it. */
  function whenLoaded(asked: Promise<string | undefined>): Promise<void> {
    return new Promise((resolve) => {
      const loaded = new Set<string>()
      let wanted: string | undefined
      const end = session.on('Page.lifecycleEvent', ({ name, loaderId }) => {
        if (name === 'load') loaded.add(loaderId)
        if (wanted !== undefined && loaded.has(wanted)) finish()
      })
      const timer = setTimeout(finish, LOAD_LIMIT)
      function finish(): void {
        end()
        clearTimeout(timer)
        resolve()
      }
      asked.then(
        (loader) => {
          wanted = loader
          // A step within the page loads nothing.
          if (loader === undefined || loaded.has(loader)) finish()
        },
        // It is told where it was asked.
        finish,
      )
    })
  }

  async function load(url: string): Promise<void> {
    const asked = session.send('Page.navigate', { url })
    await whenLoaded(asked.then(({ loaderId }) => loaderId))
    const { errorText } = await asked
    // There is no way back to the empty page before the first one.
    if (isFresh) await session.send('Page.resetNavigationHistory').catch(() => undefined)
    isFresh = false
    if (errorText) throw new Error(errorText)
  }

  return {
    load,
    title: () => title,
    address: () => address,
    async travel(steps) {
      const { currentIndex, entries } = await session.send('Page.getNavigationHistory')
      const entry = entries[currentIndex + steps]
      if (entry) await session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
    },
    reload: () => session.send('Page.reload'),
    async press(key) {
      const stroke = { key, code: key, windowsVirtualKeyCode: KEY_CODES[key] }
      await session.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', ...stroke })
      await session.send('Input.dispatchKeyEvent', { type: 'keyUp', ...stroke })
    },
    close() {
      closing = true
      browser.send('Target.closeTarget', { targetId }).catch(() => undefined)
    },
  }
}

/** Whoever asks for a file is told that nothing was chosen. */
const NO_FILES = { enabled: true, cancel: true } as const
