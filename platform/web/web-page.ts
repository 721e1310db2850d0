import { unescape } from 'node:querystring'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Protocol } from 'devtools-protocol'
import type { WebPage, WebPageNews } from '#contracts/browser/web-window.ts'
import type { HostedWindow } from '../browser/browser-host.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { SYSTEM_LANGUAGE } from './visitor-rules.ts'
import { closeQuestions, watchPage, type PageReport } from './watch-page.ts'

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
  /** Name and password that came with the address. */
  let login: { readonly origin: string; readonly answer: Protocol.Fetch.AuthChallengeResponse } | undefined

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
  // No page stays because it wants to. Nobody waits for an answer to anything else.
  session.on('Page.javascriptDialogOpening', ({ type }) => {
    session.send('Page.handleJavaScriptDialog', { accept: type === 'beforeunload' }).catch(() => undefined)
  })
  session.on('Inspector.targetCrashed', () => {
    const isFirst = performance.now() - crashedAt > CRASH_PAUSE
    crashedAt = performance.now()
    if (ended) ended()
    else if (isFirst) session.send('Page.reload').catch(() => undefined)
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

  /** What holds for the page and for each frame of another site, which the browser takes for a page of its own. */
  async function rule(part: ProtocolSession): Promise<void> {
    part.on('Target.attachedToTarget', ({ sessionId }) => void rule(window.sessionOf(sessionId)).catch(() => undefined))
    // The browser would ask for name and password over the page. They can stand in the address. It tells of the question only
    // where every request was let pass.
    part.on('Fetch.requestPaused', ({ requestId, frameId, resourceType, request, responseErrorReason, responseStatusCode }) => {
      const isPage = frameId === targetId && resourceType === 'Document'
      const isAway = responseErrorReason !== undefined || AWAY.includes(responseStatusCode)
      if (isPage) {
        isLeaving = !isAway
        requested?.()
      }
      // A page that loads anew stays as it was while its server can't be reached: the audience has no use for the browser's words.
      if (isAway) {
        part.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }).catch(() => undefined)
        // Many ask for themselves only once.
        trySoon()
        return
      }
      const isAgain = isPage && unanswered === 0 && request.url === address.split('#')[0]
      const interceptResponse = isAgain && responseStatusCode === undefined
      part.send('Fetch.continueRequest', { requestId, ...(interceptResponse && { interceptResponse }) }).catch(() => undefined)
    })
    /** Requests that have got them: the browser would ask again and again for wrong ones. */
    const answered = new Set<string>()
    part.on('Fetch.authRequired', ({ requestId, authChallenge }) => {
      const answer = login?.origin === authChallenge.origin && !answered.has(requestId) ? login.answer : undefined
      answered.add(requestId)
      const authChallengeResponse = answer ?? ({ response: 'CancelAuth' } as const)
      part.send('Fetch.continueWithAuth', { requestId, authChallengeResponse }).catch(() => undefined)
    })
    const watch = `(${watchPage.toString()})(${JSON.stringify(REPORT)})`
    // Refused where another page of the same process has it already.
    part.send('Emulation.setLocaleOverride', { locale: SYSTEM_LANGUAGE }).catch(() => undefined)
    await Promise.all([
      part.send('Page.enable'),
      part.send('Page.setInterceptFileChooserDialog', NO_FILES),
      part.send('Fetch.enable', { handleAuthRequests: true }),
      part.send('Page.addScriptToEvaluateOnNewDocument', { source: watch, worldName: OWN_WORLD }),
      part.send('Page.addScriptToEvaluateOnNewDocument', { source: `(${closeQuestions.toString()})()` }),
      part.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        // All of these stand still at their start, and would do so for ever if nobody heard of them.
        filter: ['iframe', 'worker', 'worklet'].map((type) => ({ type })),
      }),
      part.send('Runtime.runIfWaitingForDebugger'),
    ])
  }
  await Promise.all([
    browser.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
    session.send('Inspector.enable'),
    session.send('Page.setLifecycleEventsEnabled', { enabled: true }),
    session.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
    session.send('Runtime.enable'),
    session.send('Runtime.addBinding', { name: REPORT, executionContextName: OWN_WORLD }),
    rule(session),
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

  /** With them in its own address a page can't fetch anything from its server: a scoreboard would stay without its score. */
  function withoutLogin(address: string): string {
    login = undefined
    if (!URL.canParse(address)) return address
    const url = new URL(address)
    const { origin, username, password } = url
    if (username + password === '') return address
    login = { origin, answer: { response: 'ProvideCredentials', username: unescape(username), password: unescape(password) } }
    url.username = url.password = ''
    return url.href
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

/** Whoever asks for a file is told that nothing was chosen. */
const NO_FILES = { enabled: true, cancel: true } as const
