import { spawn, type ChildProcess } from 'node:child_process'
import { mkdirSync, readFileSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import type { Protocol } from 'devtools-protocol'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { Rectangle } from '../shell.ts'
import { endProcessesWith } from '../processes/process-table.ts'
import { DESK_CLASS } from '../windows/desk-class.ts'
import { DESK_COLOR } from '../windows/desk-color.ts'
import { requireRecentChromium } from './chromium.ts'
import { connectProtocol, type ProtocolConnection, type ProtocolSession } from './protocol.ts'

/** How long the browser may take to end by itself before it is ended. */
const EXIT_LIMIT = 5_000
const WINDOW_LIMIT = 20_000
/** Where the browser keeps the files that pages make for themselves. */
const PAGE_FILES = 'File System'
/** Runs the browser and removes the folders of its run after it, even if the studio is no more. */
const AND_CLEAN_UP = 'temporary=$1 frames=$2; shift 2; "$@" & wait; exec rm -rf -- "$temporary" "$frames" 2>/dev/null'

export interface BrowserHostOptions {
  /** Tells this host's windows from all others on a screen; the same in every run. */
  readonly name: string
  readonly executable: string
  /** The browser's own folder: storage of the pages, device ids, preferences. */
  readonly profileFolder: string
  /** Sockets and other files that end with the run. */
  readonly temporaryFolder: string
  /**
   * In shared memory: the pages' own file storage, through which pictures come and go. It ends with the run too. Without it
   * pages keep their files for good.
   */
  readonly frameFolder?: string
  readonly headless: boolean
  readonly switches: readonly string[]
  /** The browser's settings at every start, beside what it keeps itself. */
  readonly preferences?: Readonly<Record<string, object>>
  readonly environment?: Readonly<Record<string, string>>
  /** Whether pages may have other programs opened. */
  readonly opensPrograms?: boolean
  /** Whether a process waits for the next page. */
  readonly keepsSparePage?: boolean
  /** Hears the address of a window that a page or a key wanted, and which is not opened. */
  readonly onWindowRefused?: (address: string) => void
  /** What the pages of these addresses may do without asking. Everything else is refused. */
  readonly grants?: { readonly origin: string; readonly permissions: Protocol.Browser.PermissionType[] }
}

export interface WindowWish {
  readonly title: string
  readonly bounds: Rectangle
}

export interface HostedWindow {
  /** Part of the class by which the window is found on its screen. */
  readonly mark: string
  readonly targetId: string
  readonly windowId: number
  readonly session: ProtocolSession
  readonly browser: ProtocolSession
  /** Of a frame or worker that belongs to the page. */
  readonly sessionOf: (id: string) => ProtocolSession
  /** The window is gone: closed, or its browser ended. */
  readonly gone: Promise<{ readonly browserEnded: boolean }>
}

interface Arrival {
  readonly targetId: string
  readonly session: ProtocolSession
  readonly gone: Promise<{ readonly browserEnded: boolean }>
}

interface Running {
  readonly child: ChildProcess
  readonly connection: ProtocolConnection
  readonly exited: Promise<void>
  readonly windows: Map<string, (details: { browserEnded: boolean }) => void>
  /** Windows on their way, by their first address. */
  readonly expected: Map<string, (arrival: Arrival) => void>
}

/** The browser finds no program that it could start. */
const NO_PROGRAMS = ['env', 'PATH=/nowhere']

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
  '--hide-crash-restore-bubble',
  '--noerrdialogs',
  '--no-pings',
  '--password-store=basic',
  // A swipe must not leave the page.
  '--overscroll-history-navigation=0',
  // No bar in the window that warns of the switches above.
  '--test-type',
]

const UNWANTED_FEATURES = [
  'Translate',
  'MediaRouter',
  'GlobalMediaControls',
  'WebUIOmniboxPopup',
  'WebUIOmniboxAimPopup',
  'WebUIOmniboxFullPopup',
  // Through it a media key, a headset that is taken off or a phone that rings would stop what the audience sees and hears.
  'HardwareMediaKeyHandling',
]
/** A page process in store: a dialog opens sooner with it. */
const SPARE_PAGE = 'SpareRendererForSitePerProcess'

const FULL_RATE_SWITCHES = [
  '--disable-renderer-backgrounding',
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--autoplay-policy=no-user-gesture-required',
]

/** What only the studio's own pages need. */
export const STUDIO_PAGE_SWITCHES = [
  // They know nothing but this machine: a process of its own for the network takes memory and can be lost.
  '--enable-features=NetworkServiceInProcess2',
  // Pages say by themselves when it is time to tidy up.
  '--js-flags=--expose-gc --max-semi-space-size=2',
  '--force-dark-mode',
  // Whoever holds one end of a port must hear that the other one closed. The other feature lets hidden pages be painted.
  '--enable-blink-features=MessagePortCloseEvent,CanvasDrawElement',
]

/** The browser neither keeps what is typed nor fills in, checks or translates: its questions would stand over the program. */
const QUIET_PREFERENCES = {
  // The desktop's own title bar: the one that the browser draws holds its menu.
  browser: { custom_chrome_frame: false, enable_spellchecking: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  // Its own zoom is out of reach: what it kept of it would stay for good.
  partition: { per_host_zoom_levels: {} },
}
const KEEPS_PASSWORDS = 'credentials_enable_service'
/** Where it has kept them. */
const PASSWORD_FILES = ['Login Data', 'Login Data-journal', 'Login Data For Account', 'Login Data For Account-journal']

/** A file of settings; one that can't be read is as good as none. */
function readRecord(file: string): Record<string, unknown> {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as Record<string, unknown>
  } catch {
    return {}
  }
}

/** One browser process and its windows. It starts with the first window and can be started again after its end. */
export function createBrowserHost(options: BrowserHostOptions) {
  const {
    executable,
    profileFolder,
    temporaryFolder,
    frameFolder,
    headless,
    opensPrograms = true,
    keepsSparePage = true,
    onWindowRefused = () => {},
  } = options
  const runFolders = [temporaryFolder, ...(frameFolder === undefined ? [] : [frameFolder])]
  let running: Promise<Running> | undefined
  /** The browser's process, from the moment it starts. */
  let current: Running | undefined
  let disposed = false
  let hasOpened = false
  const marks = new Set<string>()

  const switches = [
    `--user-data-dir=${profileFolder}`,
    ...QUIET_SWITCHES,
    `--disable-features=${[...UNWANTED_FEATURES, ...(keepsSparePage ? [] : [SPARE_PAGE])].join()}`,
    ...FULL_RATE_SWITCHES,
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    // Only there can a window be placed to the pixel; a Wayland desk offers it through XWayland.
    ...(headless ? ['--headless=new'] : ['--ozone-platform=x11', `--class=${DESK_CLASS}`]),
    ...options.switches,
  ]
  const environment = {
    ...process.env,
    ...options.environment,
    TMPDIR: temporaryFolder,
    BREAKPAD_DUMP_LOCATION: join(profileFolder, 'Crash Reports'),
    // Sound servers remember the volume and the device of each program: this one has nothing to do with the operator's own browser.
    // PipeWire would begin all that follows the system where other sound of the program was moved last, as back to headphones when
    // the system chose another output. With -1 it asks the system, and forgets that place.
    PULSE_PROP: `application.id=${options.name} target.object=-1`,
  }

  function removeRunFolders(): void {
    for (const folder of runFolders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }

  /** The studio's own lock guards these folders: whoever else still uses them is left over from a run that was killed. */
  function prepareProfile(): void {
    endProcessesWith(`--user-data-dir=${profileFolder}`)
    endProcessesWith(temporaryFolder)
    removeRunFolders()
    for (const folder of runFolders) {
      mkdirSync(dirname(folder), { recursive: true, mode: 0o700 })
      // Anybody may write there: a folder that somebody else made first is not taken.
      mkdirSync(folder, { mode: 0o700 })
    }
    for (const name of ['SingletonLock', 'SingletonCookie', 'SingletonSocket']) rmSync(join(profileFolder, name), { force: true })
    const ownProfile = join(profileFolder, 'Default')
    mkdirSync(ownProfile, { recursive: true, mode: 0o700 })
    if (frameFolder !== undefined) {
      rmSync(join(ownProfile, PAGE_FILES), { recursive: true, force: true })
      symlinkSync(frameFolder, join(ownProfile, PAGE_FILES))
    }
    writePreferences(ownProfile)
  }

  function writePreferences(ownProfile: string): void {
    const file = join(ownProfile, 'Preferences')
    const stored = readRecord(file)
    if (stored[KEEPS_PASSWORDS] !== false) for (const name of PASSWORD_FILES) rmSync(join(ownProfile, name), { force: true })
    // What the browser keeps beside them stays, as the certificates that the operator has accepted.
    const own = Object.entries({ ...QUIET_PREFERENCES, ...options.preferences })
    const merged = own.map(([name, group]) => [name, { ...(stored[name] as object), ...group }])
    const wanted = { ...stored, ...Object.fromEntries(merged), [KEEPS_PASSWORDS]: false }
    // Pages know their devices by what stands there: a studio that is killed meanwhile must not lose it.
    writeFileSync(`${file}.new`, JSON.stringify(wanted))
    renameSync(`${file}.new`, file)
  }

  async function start({ x, y, width, height }: Rectangle): Promise<Running> {
    prepareProfile()

    // A process group of its own: a key that interrupts the studio's terminal must not reach the browser first.
    // Every window opens there. On a screen it is white at first: nobody sees a speck that gets its place later.
    const firstPlace = headless
      ? [`--window-position=${x},${y}`, `--window-size=${width},${height}`]
      : [`--window-position=${Math.round(x + width / 2)},${Math.round(y + height / 2)}`, '--window-size=1,1']
    const browser = [
      ...(opensPrograms ? [] : NO_PROGRAMS),
      executable,
      ...switches,
      ...firstPlace,
      '--remote-debugging-pipe',
      '--no-startup-window',
    ]
    const child = spawn('sh', ['-c', AND_CLEAN_UP, 'sh', temporaryFolder, frameFolder ?? temporaryFolder, ...browser], {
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
    current = host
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
      if (options.grants) await connection.browser.send('Browser.grantPermissions', options.grants)
    } catch (error) {
      await end(host)
      if (errorCode(error) !== undefined) throw error
      const reason = lastWords.trim().split('\n').at(-1) || errorMessage(error)
      throw codedError('BROWSER_FAILED', `Chromium could not be started: ${reason}`, { details: lastWords, cause: error })
    }
    return host
  }

  function listen(host: Running): void {
    const { connection, windows, expected } = host
    connection.browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      const session = connection.session(sessionId)
      const welcome = expected.get(targetInfo.url)
      expected.delete(targetInfo.url)
      const { targetId } = targetInfo
      // The developer tools live beside the page they look into.
      if (targetInfo.url.startsWith('devtools://')) {
        session.send('Runtime.runIfWaitingForDebugger').catch(() => undefined)
        void enlarge(connection.browser, targetId).catch(() => undefined)
        return void connection.browser.send('Target.detachFromTarget', { sessionId }).catch(() => undefined)
      }
      // A window nobody asked for, from a browser key or a link: the studio has only its own.
      if (!welcome) {
        connection.browser.send('Target.closeTarget', { targetId }).catch(() => undefined)
        // One that stood still to its end would hold up the page that opened it.
        session.send('Runtime.runIfWaitingForDebugger').catch(() => undefined)
        return onWindowRefused(targetInfo.url)
      }
      const gone = new Promise<{ browserEnded: boolean }>((resolve) => windows.set(sessionId, resolve))
      welcome({ targetId, session, gone })
    })
    connection.browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      connection.drop(sessionId)
      windows.get(sessionId)?.({ browserEnded: false })
      windows.delete(sessionId)
    })
  }

  function ended(host: Running): void {
    host.connection.dispose()
    killGroup(host)
    running = undefined
    current = undefined
    for (const gone of host.windows.values()) gone({ browserEnded: true })
    host.windows.clear()
    removeRunFolders()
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

  async function requestWindow(host: Running, address: string, { bounds }: WindowWish): Promise<void> {
    if (!headless) return passOn(host, `--app=${address}`)
    const { x, y, width, height } = bounds
    const place = { left: x, top: y, width, height }
    await host.connection.browser.send('Target.createTarget', { url: address, newWindow: true, ...place })
  }

  /** The running browser takes the order over and opens a window without tabs and address bar; the protocol can't. */
  function passOn(host: Running, order: string): Promise<void> {
    return new Promise((resolve, reject) => {
      // Without somebody to take the order it becomes a browser itself. The pipe ends that one together with the studio.
      const messenger = spawn(executable, [...switches, '--remote-debugging-pipe', order], {
        stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
        env: environment,
      })
      void host.exited.then(() => messenger.kill('SIGKILL'))
      messenger.once('error', reject)
      messenger.once('exit', () => resolve())
    })
  }

  async function tryWindow(wish: WindowWish): Promise<HostedWindow> {
    if (disposed) throw new Error('The browser host is closed')
    running ??= start(wish.bounds).catch((error: unknown) => {
      running = undefined
      throw error
    })
    const host = await running
    // The browser keeps the place of each window by its class: few and steady names keep its memory small.
    let number = 1
    while (marks.has(`${options.name}-${number}.`)) number++
    const mark = `${options.name}-${number}.`
    marks.add(mark)
    const address = emptyPage(wish.title, mark)
    const arrival = new Promise<Arrival>((resolve, reject) => {
      const limit = setTimeout(() => reject(new Error('The browser opened no window')), WINDOW_LIMIT)
      host.expected.set(address, (arrived) => {
        clearTimeout(limit)
        resolve(arrived)
      })
      void host.exited.then(() => {
        clearTimeout(limit)
        reject(new Error('The browser ended before its window opened'))
      })
    })
    try {
      const [{ targetId, session, gone }] = await Promise.all([arrival, requestWindow(host, address, wish)])
      void gone.then(() => marks.delete(mark))
      const { browser } = host.connection
      const { windowId } = await browser.send('Browser.getWindowForTarget', { targetId })
      hasOpened = true
      return { mark, targetId, windowId, session, browser, sessionOf: host.connection.session, gone }
    } catch (error) {
      marks.delete(mark)
      host.expected.delete(address)
      // Its silence is noticed a moment before its end.
      if (!host.connection.isOpen()) await host.exited
      throw error
    }
  }

  /**
   * A new window that shows nothing yet. Its page stands still until it is told to run. A browser that ends before its first
   * window is started once more: the studio's own start hangs on it.
   */
  function openWindow(wish: WindowWish): Promise<HostedWindow> {
    return tryWindow(wish).catch((error: unknown) => {
      if (hasOpened || disposed || current) throw error
      return tryWindow(wish)
    })
  }

  async function dispose(): Promise<void> {
    disposed = true
    if (current) await end(current)
  }

  return Object.freeze({ openWindow, dispose })
}

export type BrowserHost = ReturnType<typeof createBrowserHost>

/** Nobody else gives a window of the developer tools its size. */
async function enlarge(browser: ProtocolSession, targetId: string): Promise<void> {
  const { windowId, bounds } = await browser.send('Browser.getWindowForTarget', { targetId })
  if ((bounds.width ?? 0) < 400) await browser.send('Browser.setWindowBounds', { windowId, bounds: { width: 1200, height: 800 } })
}

/** What a window shows until it is sent to its own page: nothing, in the colour of the desk. */
const emptyPage = (title: string, mark: string) =>
  `data:text/html;charset=utf-8;${mark},${encodeURIComponent(`<title>${title}</title><body style="background:${DESK_COLOR}">`)}`
