import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import type { HostedWindow } from '../browser/browser-host.ts'
import type { ProtocolSession } from '../browser/protocol.ts'
import { PASS_NAME } from '../link/frames.ts'
import type { AdmittedPage } from '../link/page-server.ts'
import { createNotices } from '../notices.ts'
import type { MessagePort, Page, PageNotices } from '../shell.ts'
import { parseColor } from './desk-color.ts'
import { answerFilePaths } from './dropped-files.ts'
import { askBeforeLeaving, quietBrowser } from './page-guards.ts'

const LOAD_LIMIT = 30_000
const ANSWER_LIMIT = 1_000

export interface HostedPageOptions {
  readonly id: number
  readonly backgroundColor: string
  readonly developerTools: boolean
  readonly storageFolder: () => string
  /** Opens the window on the first call. */
  readonly window: () => Promise<HostedWindow>
  /** The page's process ended before it took any orders, and this window will never get another one. May be told twice. */
  readonly abandonWindow: (window: HostedWindow) => void
  /** Lets the page in, for one load. */
  readonly admit: (page: Page, unlinked: () => void) => AdmittedPage
  /** The operator or the page itself wants to leave; true when nobody objects. */
  readonly mayLeave: () => boolean
  readonly left: () => void
}

const CONSOLE_LEVELS = { debug: 'debug', verbose: 'debug', warning: 'warning', error: 'error', assert: 'error' } as const

/** Runs before any script of the page, in its main frame only: hands its bridge the pass, and takes the browser's habits away. */
function openingScript({ address, secret }: AdmittedPage, developerTools: boolean): string {
  return `if (window === window.top && location.origin === ${JSON.stringify(new URL(address).origin)}) {
  Object.defineProperty(window, ${JSON.stringify(PASS_NAME)}, { value: ${JSON.stringify(secret)}, configurable: true })
  void (${askBeforeLeaving.toString()})()
  void (${quietBrowser.toString()})(${developerTools})
}`
}

/** The page of one window: loads it, keeps it at full rate whatever covers it, and reports what becomes of it. */
export function createHostedPage(options: HostedPageOptions) {
  const { id, mayLeave } = options
  const notices = createNotices<PageNotices>()
  let session: ProtocolSession | undefined
  let destroyed = false
  let crashed = false
  let loaded = false
  let zoom = 1
  /** Set while the studio itself sends the page away: its question is then answered with yes. */
  let leaving = false

  async function readZoom(page: ProtocolSession): Promise<void> {
    const { cssVisualViewport } = await page.send('Page.getLayoutMetrics')
    zoom = cssVisualViewport.zoom ?? 1
  }

  function listen(window: HostedWindow): void {
    const page = window.session
    page.on('Page.javascriptDialogOpening', ({ type }) => {
      // Plain questions of scripts have no place in the studio: they would stop the page, and the show with it.
      const go = type === 'beforeunload' && (leaving || mayLeave())
      page.send('Page.handleJavaScriptDialog', { accept: go }).catch(() => undefined)
      if (type !== 'beforeunload' || leaving) return
      if (go) options.left()
      else notices.emit('will-prevent-unload')
    })
    // Zooming changes the size of the page's view.
    page.on('Page.frameResized', () => void readZoom(page).catch(() => undefined))
    page.on('Runtime.consoleAPICalled', ({ type, args }) => {
      const text = args.map((arg) => String(arg.value ?? arg.description ?? arg.type)).join(' ')
      notices.emit('console-message', { level: CONSOLE_LEVELS[type as keyof typeof CONSOLE_LEVELS] ?? 'info', text })
    })
    page.on('Runtime.exceptionThrown', ({ exceptionDetails }) => {
      const text = exceptionDetails.exception?.description ?? exceptionDetails.text
      notices.emit('console-message', { level: 'error', text })
    })
    page.on('Inspector.targetCrashed', () => (session === page ? gone('crashed') : options.abandonWindow(window)))
  }

  async function prepare(window: HostedWindow): Promise<ProtocolSession> {
    const page = window.session
    listen(window)
    await Promise.all([
      page.send('Page.enable'),
      page.send('Page.setLifecycleEventsEnabled', { enabled: true }),
      page.send('Runtime.enable'),
      page.send('Inspector.enable'),
      page.send('Emulation.setFocusEmulationEnabled', { enabled: true }),
      page.send('Emulation.setDefaultBackgroundColorOverride', { color: parseColor(options.backgroundColor) }),
      answerFilePaths(page),
      page.send('Runtime.runIfWaitingForDebugger'),
    ])
    return page
  }

  async function load(): Promise<void> {
    session ??= await prepare(await options.window())
    const page = session
    leaving = true
    try {
      await enter(page)
    } finally {
      leaving = false
    }
    // Without a gesture the browser would let the page go unasked. The way back to the empty first page is cut off.
    const expression = `performance.getEntriesByType('navigation')[0].responseStatus`
    const { result } = await page.send('Runtime.evaluate', { expression, userGesture: true })
    if (result.value !== 200) throw loadFailure(`the answer was ${String(result.value)}`)
    await page.send('Page.resetNavigationHistory')
    await readZoom(page)
    if (loaded) return
    loaded = true
    notices.emit('did-finish-load')
  }

  async function enter(page: ProtocolSession): Promise<void> {
    // A page without a process takes no orders; the empty one brings it a new process.
    if (crashed) await page.send('Page.navigate', { url: 'about:blank' })
    if (admissionUsed) admission = options.admit(ownPage, unlinked)
    admissionUsed = true
    const { address, cookie } = admission
    await page.send('Network.setCookie', { ...cookie, url: address, httpOnly: true, sameSite: 'Strict' })
    // Its files lie in shared memory: how large the disk is says nothing about their room.
    const room = { origin: new URL(address).origin, quotaSize: Number.MAX_SAFE_INTEGER }
    await page.send('Storage.overrideQuotaForOrigin', room).catch(() => undefined)
    const source = openingScript(admission, options.developerTools)
    const script = await page.send('Page.addScriptToEvaluateOnNewDocument', { source })
    try {
      await arrive(page, address)
    } finally {
      await page.send('Page.removeScriptToEvaluateOnNewDocument', script).catch(() => undefined)
    }
  }

  /** Resolves when the page at this address, and not the one before it, has loaded. */
  function arrive(page: ProtocolSession, address: string): Promise<void> {
    crashed = false
    return new Promise((resolve, reject) => {
      const finished = new Set<string>()
      let wanted: string | undefined
      const endings = [
        page.on('Page.lifecycleEvent', ({ name, loaderId }) => {
          if (name === 'load') finished.add(loaderId)
          settle()
        }),
        notices.on('render-process-gone', () => finish('its process ended')),
        notices.on('destroyed', () => finish('its window was closed')),
      ]
      const limit = setTimeout(() => finish('it took too long'), LOAD_LIMIT)
      function settle(): void {
        if (wanted !== undefined && finished.has(wanted)) finish()
      }
      function finish(failure?: string): void {
        clearTimeout(limit)
        for (const end of endings) end()
        if (failure === undefined) resolve()
        else reject(loadFailure(failure))
      }
      page.send('Page.navigate', { url: address }).then(
        ({ errorText, loaderId }) => {
          wanted = loaderId
          if (errorText !== undefined && errorText !== '') finish(errorText)
          else settle()
        },
        (error: unknown) => finish(errorMessage(error)),
      )
    })
  }

  function gone(reason: string): void {
    if (destroyed || (crashed && reason !== 'killed')) return
    crashed = true
    if (reason === 'killed') session = undefined
    notices.emit('render-process-gone', { reason })
  }

  /** A page that lives on without its link is as lost as a dead one. */
  function unlinked(): void {
    if (leaving) return
    const answer = session?.send('Runtime.evaluate', { expression: '0' })
    answer?.then(
      () => !leaving && gone('crashed'),
      // Its process or its window ended too, which is told elsewhere.
      () => undefined,
    )
  }

  function destroy(): void {
    if (destroyed) return
    destroyed = true
    leaving = true
    notices.emit('destroyed')
  }

  const ownPage: Page = Object.freeze({
    id,
    load,
    reload: load,
    send(channel: string, payload?: unknown, ports: readonly MessagePort[] = []) {
      if (!destroyed && !crashed) admission.send(channel, payload, ports)
    },
    focus() {
      session?.send('Page.bringToFront').catch(() => undefined)
    },
    zoomFactor: () => zoom,
    isDestroyed: () => destroyed,
    isCrashed: () => crashed,
    storageFolder: options.storageFolder,
    on: notices.on,
  })
  // What is sent before the first load waits for it.
  let admission = options.admit(ownPage, unlinked)
  let admissionUsed = false

  async function isAnswering(): Promise<boolean> {
    const answer = session?.send('Runtime.evaluate', { expression: '0' }).then(
      () => true,
      () => false,
    )
    return Promise.race([answer ?? false, new Promise<boolean>((resolve) => setTimeout(resolve, ANSWER_LIMIT, false))])
  }

  let dialogs = 0
  /** Mouse and keys do nothing here while a dialog waits for its answer. */
  function setUsable(on: boolean): void {
    dialogs += on ? -1 : 1
    session?.send('Input.setIgnoreInputEvents', { ignore: dialogs > 0 }).catch(() => undefined)
  }

  return { page: ownPage, gone, destroy, isAnswering, setUsable }
}

const loadFailure = (reason: string) => codedError('PAGE_LOAD_FAILED', `The page could not be loaded: ${reason}.`)
