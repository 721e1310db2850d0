import { setTimeout as sleep } from 'node:timers/promises'
import type { WebPage, WebPageNews } from '#contracts/browser/web-window.ts'
import type { HostedWindow } from '../browser/browser-host.ts'
import { createVisitorGuard } from './visitor-guard.ts'
import { PAGE_REPORT, type PageReport } from './watch-page.ts'

/** Some pages never stop loading, and are there all the same. */
const LOAD_LIMIT = 5_000
/** Whoever does not answer for so long hangs, or waits for an answer himself. */
const ANSWER_LIMIT = 2_000
/** The browser itself tries ever more seldom to reach a server that was away, at last twice an hour. */
const RETRY_PAUSE = 10_000
/** What a gateway answers when the server behind it is away. */
const AWAY: readonly (number | undefined)[] = [502, 503, 504]
/**
 * Whoever typed the address has read by then what the browser says of it: for the audience it turns black. Its warnings of doubtful
 * servers are of another kind, and wait for the operator.
 */
const HIDE_WORDS = `document.body.classList.contains('neterror') &&
  ((document.documentElement.style.background = 'black'), (document.body.hidden = true))`
/** A page that crashes again so soon would do it for ever. */
const CRASH_PAUSE = 10_000
const KEY_CODES = { PageUp: 33, PageDown: 34 } as const
const isInTime = (wanted: Promise<unknown>) => Promise.race([wanted.then(() => true), sleep(ANSWER_LIMIT, false)])
/** What a window shows before it is sent anywhere. */
const EMPTY_PAGE = 'data:'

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
  /** Whether that page itself is there, and not the browser's word that it can't be reached. */
  let isReached = false
  let closing = false
  let crashedAt = -Infinity
  /** Somebody waits for the crash. */
  let ended: (() => void) | undefined
  /** Somebody waits for the next page: for the question to its server, and for the page itself. */
  let requested: (() => void) | undefined
  let arrived: (() => void) | undefined
  let isFresh = true
  /** Rises with every page that is asked for: one that is still on its way gives way to the next. */
  let newest = 0
  /** Another page was asked for, or this one anew, and has not come yet. */
  let isLeaving = false
  /** Pages that the operator asked for, and whose servers have not answered. */
  let unanswered = 0
  /** He wants the last of these servers asked once more. */
  let isAskedAnew = false
  let retry: ReturnType<typeof setTimeout> | undefined
  const { guard, withoutLogin } = createVisitorGuard(window)

  function arrive(url: string): void {
    if (url === address || url.startsWith(EMPTY_PAGE)) return
    address = url
    news.changed()
  }
  session.on('Page.frameNavigated', ({ frame }) => {
    if (frame.parentId !== undefined) return
    // What filled the screen went with its page.
    news.fullScreen(false)
    arrived?.()
    isLeaving = false
    const { unreachableUrl } = frame
    isReached = unreachableUrl === undefined
    clearTimeout(retry)
    if (unreachableUrl) trySoon()
    // Instead of a page that can't be reached the browser shows its own: a mistyped address stays there to be mended.
    arrive(unreachableUrl || frame.url + (frame.urlFragment ?? ''))
  })
  session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
    if (frameId === targetId) arrive(url)
  })
  session.on('Page.windowOpen', ({ url, userGesture }) => {
    if (userGesture) windowRefused(url)
  })
  session.on('Inspector.targetCrashed', () => {
    const isFirst = performance.now() - crashedAt > CRASH_PAUSE
    crashedAt = performance.now()
    if (ended) ended()
    else if (isFirst) session.send('Page.reload').catch(() => undefined)
  })
  session.on('Runtime.bindingCalled', ({ name, payload }) => {
    if (name !== PAGE_REPORT.name) return
    const report = JSON.parse(payload) as PageReport
    if (report.fullScreen !== undefined) news.fullScreen(report.fullScreen)
    if (report.newTab) windowRefused('')
    if (report.title === undefined || report.title === title) return
    title = report.title
    news.changed()
  })
  void gone.then(() => {
    clearTimeout(retry)
    if (!closing) news.closed()
  })

  /** A page that hangs, or never stops asking, would hold up the next one: it is ended. Resolves with whether it was. */
  async function endHanging(own = newest): Promise<boolean> {
    const answer = session.send('Runtime.evaluate', { expression: '0' }).catch(() => undefined)
    if ((await isInTime(answer)) || own !== newest) return false
    const end = new Promise<void>((resolve) => (ended = resolve))
    // The browser ends no page that is going elsewhere.
    session.send('Page.stopLoading').catch(() => undefined)
    session.send('Page.crash').catch(() => undefined)
    await Promise.race([end, sleep(ANSWER_LIMIT)])
    ended = undefined
    return true
  }

  /** Before going elsewhere. Nobody waits any more for a server that has not answered: until then no page answers anything. */
  async function leave(): Promise<void> {
    clearTimeout(retry)
    if (isLeaving) session.send('Page.stopLoading').catch(() => undefined)
    await endHanging()
  }

  async function ask(url: string) {
    unanswered += 1
    try {
      for (;;) {
        isAskedAnew = false
        const answer = await session.send('Page.navigate', { url })
        if (!isAskedAnew) return answer
      }
    } finally {
      unanswered -= 1
    }
  }

  function trySoon(): void {
    clearTimeout(retry)
    retry = setTimeout(() => void askAgain().catch(() => undefined), RETRY_PAUSE)
  }

  async function askAgain(): Promise<void> {
    const own = newest
    const isAway = async () => (await session.send('Runtime.evaluate', { expression: HIDE_WORDS })).result.value === true
    if ((isReached || (await isAway())) && own === newest) await session.send('Page.reload')
  }

  async function navigate(url: string): Promise<{ readonly loaderId?: string; readonly errorText?: string }> {
    const own = ++newest
    const go = () => ask(url)
    if (isFresh) return go()
    await leave()
    if (own !== newest) return {}
    const request = new Promise<void>((resolve) => (requested = resolve))
    const arrival = new Promise<void>((resolve) => (arrived = resolve))
    const asked = go()
    const isThere = () => asked.then(({ loaderId, errorText }) => (loaderId && !errorText ? arrival : undefined))
    // Some begin to hang just as they are left: before the next server is asked, or once it has answered. Between the two no page
    // answers anything, however long the server takes, and the one before stays to be seen.
    const isLeft = (await isInTime(Promise.race([request, asked]))) && (await asked.then(() => isInTime(isThere())))
    return isLeft || !(await endHanging(own)) || own !== newest ? asked : go()
  }

  session.on('Fetch.requestPaused', ({ requestId, frameId, resourceType, request, responseErrorReason, responseStatusCode }) => {
    const isPage = frameId === targetId && resourceType === 'Document'
    const isAway = responseErrorReason !== undefined || AWAY.includes(responseStatusCode)
    if (isPage) {
      isLeaving = !isAway
      requested?.()
    }
    // A page that loads anew stays as it was while its server can't be reached: the audience has no use for the browser's words.
    if (isAway) {
      session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => undefined)
      // Many ask for themselves only once.
      trySoon()
      return
    }
    const isAgain = isPage && unanswered === 0 && request.url === address.split('#')[0]
    const interceptResponse = isAgain && responseStatusCode === undefined
    session.send('Fetch.continueRequest', { requestId, ...(interceptResponse && { interceptResponse }) }).catch(() => undefined)
  })

  await Promise.all([
    browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    session.send('Inspector.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', PAGE_REPORT),
    guard(session),
  ])

  /** Resolves when what was asked for has loaded, and not the page before it: that one stays until the server answers. */
  function whenLoaded(asked: Promise<string | undefined>): Promise<void> {
    return new Promise((resolve) => {
      const loaded = new Set<string>()
      let wanted: string | undefined
      let timer = isFresh ? setTimeout(finish, LOAD_LIMIT) : undefined
      const end = session.on('Page.lifecycleEvent', ({ name, loaderId }) => {
        if (name === 'load') loaded.add(loaderId)
        if (wanted !== undefined && loaded.has(wanted)) finish()
      })
      function finish(): void {
        end()
        clearTimeout(timer)
        resolve()
      }
      asked.then(
        (loader) => {
          wanted = loader
          timer ??= setTimeout(finish, LOAD_LIMIT)
          // A step within the page loads nothing.
          if (loader === undefined || loaded.has(loader)) finish()
        },
        // It is told where it was asked.
        finish,
      )
    })
  }

  async function load(url: string, tellArrival?: () => void): Promise<void> {
    const asked = navigate(withoutLogin(url))
    asked.then(tellArrival, () => undefined)
    await whenLoaded(asked.then(({ loaderId }) => loaderId))
    // A server that says nothing is waited for in the window.
    const { errorText } = await Promise.race([asked, Promise.resolve({ errorText: undefined })])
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
      if (!entry) return
      await leave()
      await session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
    },
    async reload() {
      // Whoever waits for a page means that one, and not the one that is still to be seen.
      if (unanswered > 0) {
        isAskedAnew = true
        await session.send('Page.stopLoading')
        return
      }
      await leave()
      // Where the page can't be reached, the operator reads why.
      await (isReached ? session.send('Page.reload') : ask(address))
    },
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
