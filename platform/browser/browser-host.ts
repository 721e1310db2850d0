import { spawn, type ChildProcess } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { codedError } from '#contracts/core/coded-error.ts'
import type { Rectangle } from '../shell.ts'
import { requireRecentChromium } from './chromium.ts'
import { connectProtocol, type ProtocolConnection, type ProtocolSession } from './protocol.ts'

/** How long the browser may take to end by itself before it is ended. */
const EXIT_LIMIT = 5_000
const WINDOW_LIMIT = 20_000

export interface BrowserHostOptions {
  readonly executable: string
  /** The browser's own folder: storage of the pages, device ids, preferences. */
  readonly profileFolder: string
  /** Sockets and other files that end with the run. */
  readonly temporaryFolder: string
  readonly headless: boolean
  readonly switches: readonly string[]
}

export interface HostedWindow {
  readonly targetId: string
  readonly windowId: number
  readonly session: ProtocolSession
  readonly browser: ProtocolSession
  /** The window is gone: closed, or its browser ended. */
  readonly gone: Promise<{ readonly browserEnded: boolean }>
}

interface Running {
  readonly child: ChildProcess
  readonly connection: ProtocolConnection
  readonly exited: Promise<void>
  readonly windows: Map<string, (details: { browserEnded: boolean }) => void>
  /** Windows on their way, by their first address. */
  readonly expected: Map<string, (target: { targetId: string; session: ProtocolSession }) => void>
}

const QUIET_SWITCHES = [
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-quic',
  '--disable-extensions',
  '--disable-default-apps',
  '--disable-breakpad',
  '--disable-search-engine-choice-screen',
  '--disable-features=Translate,MediaRouter,GlobalMediaControls',
  '--hide-crash-restore-bubble',
  '--noerrdialogs',
  '--no-pings',
  '--force-dark-mode',
  '--password-store=basic',
  // A swipe must not leave the page.
  '--overscroll-history-navigation=0',
  // No bar in the window that warns of the switches above.
  '--test-type',
]

const FULL_RATE_SWITCHES = [
  '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--autoplay-policy=no-user-gesture-required',
  // Whoever holds one end of a port must hear that the other one closed.
  '--enable-blink-features=MessagePortCloseEvent',
]

/** One browser process and its windows. It starts with the first window and can be started again after its end. */
export function createBrowserHost(options: BrowserHostOptions) {
  const { executable, profileFolder, temporaryFolder, headless } = options
  let running: Promise<Running> | undefined
  let current: Running | undefined
  let disposed = false

  const switches = [
    `--user-data-dir=${profileFolder}`,
    ...QUIET_SWITCHES,
    ...FULL_RATE_SWITCHES,
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    // Only there can a window be placed to the pixel; a Wayland desk offers it through XWayland.
    headless ? '--headless=new' : '--ozone-platform=x11',
    ...options.switches,
  ]
  const environment = { ...process.env, TMPDIR: temporaryFolder, BREAKPAD_DUMP_LOCATION: temporaryFolder }

  async function start(): Promise<Running> {
    mkdirSync(profileFolder, { recursive: true, mode: 0o700 })
    mkdirSync(temporaryFolder, { recursive: true, mode: 0o700 })
    // Whoever held these is gone: the studio's own lock guards the folder.
    for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket']) rmSync(join(profileFolder, name), { force: true })

    // A process group of its own: a key that interrupts the studio's terminal must not reach the browser first.
    const child = spawn(executable, [...switches, '--remote-debugging-pipe', '--no-startup-window'], {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      env: environment,
      detached: true,
    })
    let lastWords = ''
    child.stderr?.on('data', (chunk: Buffer) => (lastWords = (lastWords + chunk.toString()).slice(-2_000)))
    const connection = connectProtocol(child.stdio[4] as Readable, child.stdio[3] as Writable)
    const exited = new Promise<void>((resolve) => {
      child.once('exit', () => resolve())
      child.once('error', () => resolve())
    })
    const host: Running = { child, connection, exited, windows: new Map(), expected: new Map() }
    void exited.then(() => ended(host))

    try {
      requireRecentChromium((await connection.browser.send('Browser.getVersion')).product)
      listen(host)
      await connection.browser.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      })
    } catch (error) {
      const ownExit = child.exitCode !== null
      await end(host)
      if (!ownExit) throw error
      const noScreen = /Missing X server|platform failed to initialize|cannot open display/i.test(lastWords)
      throw noScreen
        ? codedError('BROWSER_NO_SCREEN', 'There is no screen to open a window on. "--headless" runs the studio without one.')
        : codedError('BROWSER_FAILED', 'Chromium ended before it could open a window.', {
            details: lastWords.trim(),
            cause: error,
          })
    }
    current = host
    return host
  }

  function listen(host: Running): void {
    const { connection, windows, expected } = host
    connection.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = connection.session(sessionId)
      const welcome = expected.get(targetInfo.url)
      expected.delete(targetInfo.url)
      if (welcome) welcome({ targetId: targetInfo.targetId, session })
      // A window nobody asked for, from a browser key or a link: the studio has only its own.
      else connection.browser.send('Target.closeTarget', { targetId: targetInfo.targetId }).catch(() => undefined)
    })
    connection.browser.on('Target.detachedFromTarget', ({ sessionId, targetId }) => {
      connection.drop(sessionId)
      if (targetId === undefined) return
      windows.get(targetId)?.({ browserEnded: false })
      windows.delete(targetId)
    })
  }

  function ended(host: Running): void {
    host.connection.dispose()
    killGroup(host)
    if (current === host) current = undefined
    running = undefined
    for (const gone of host.windows.values()) gone({ browserEnded: true })
    host.windows.clear()
  }

  /** What the browser started must not outlive it. */
  function killGroup({ child }: Running): void {
    if (child.pid === undefined) return
    try {
      process.kill(-child.pid, 'SIGKILL')
    } catch {
      // Nobody is left there.
    }
  }

  async function end(host: Running): Promise<void> {
    host.connection.browser.send('Browser.close').catch(() => undefined)
    const limit = setTimeout(() => killGroup(host), EXIT_LIMIT)
    await host.exited
    clearTimeout(limit)
  }

  function requestWindow(host: Running, address: string, bounds: Rectangle, context: string | undefined): Promise<unknown> {
    if (headless) {
      const { x, y, width, height } = bounds
      return host.connection.browser.send('Target.createTarget', {
        url: address,
        newWindow: true,
        left: x,
        top: y,
        width,
        height,
        ...(context === undefined ? {} : { browserContextId: context }),
      })
    }
    // The running browser takes the request over and opens a window without tabs and address bar; the protocol can't.
    return new Promise<void>((resolve, reject) => {
      const messenger = spawn(executable, [...switches, `--app=${address}`], { stdio: 'ignore', env: environment })
      messenger.once('error', reject)
      messenger.once('exit', () => resolve())
    })
  }

  /** A new window that shows nothing yet. Its page stands still until it is told to run. */
  async function openWindow(bounds: Rectangle, context?: string): Promise<HostedWindow> {
    if (disposed) throw new Error('The browser host is closed')
    running ??= start().catch((error: unknown) => {
      running = undefined
      throw error
    })
    const host = await running
    const address = emptyPage(randomUUID())
    const attached = new Promise<{ targetId: string; session: ProtocolSession }>((resolve, reject) => {
      const limit = setTimeout(() => reject(new Error('The browser opened no window')), WINDOW_LIMIT)
      host.expected.set(address, (target) => {
        clearTimeout(limit)
        resolve(target)
      })
      void host.exited.then(() => {
        clearTimeout(limit)
        reject(new Error('The browser ended before its window opened'))
      })
    })
    const [{ targetId, session }] = await Promise.all([attached, requestWindow(host, address, bounds, context)])
    const gone = new Promise<{ browserEnded: boolean }>((resolve) => host.windows.set(targetId, resolve))
    const { browser } = host.connection
    const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId })
    return { targetId, windowId, session, browser, gone }
  }

  async function dispose(): Promise<void> {
    disposed = true
    const host = await running?.catch(() => undefined)
    if (host) await end(host)
  }

  return Object.freeze({
    openWindow,
    dispose,
    processId: () => current?.child.pid,
  })
}

export type BrowserHost = ReturnType<typeof createBrowserHost>

/** What a window shows until it is sent to its own page: nothing, in the colour of the desk. */
const emptyPage = (mark: string) => `data:text/html,<body style="background:%231e1e1e">#${mark}`
