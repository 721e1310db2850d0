import { spawn, type ChildProcess } from 'node:child_process'
import { randomInt } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, readFile, readdir, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium, type Browser, type Page } from 'playwright-core'

const root = process.cwd()
const START_LIMIT = 120_000
/** What comes at all comes within this time, however busy the machine is. */
export const LONGEST_WAIT = 60_000
const HEARING_LIMIT = 15_000

export interface StudioOptions {
  /** A folder that outlives one studio; without it each gets its own, which is removed at the end. */
  readonly folder?: string
  /** Address of a screen, as `startScreen` gives it. Without one the studio runs headless. */
  readonly display?: string
  readonly args?: readonly string[]
  readonly environment?: Readonly<Record<string, string>>
  /** A command that starts the studio in its turn, as it stands behind it. */
  readonly under?: readonly string[]
}

/** A started studio program: what it says, and how it ends. */
export interface StudioProcess {
  readonly process: ChildProcess
  readonly folder: string
  readonly output: () => string
  readonly exited: Promise<number | null>
}

export interface Studio extends StudioProcess {
  /** The operator's page, for real mouse and keys. */
  readonly page: Page
  /** Finds the operator's page again after its browser ended and came back. */
  reconnect(): Promise<Page>
  /** All pages of the operator's browser, dialogs among them. */
  readonly pages: () => readonly Page[]
  /** Waits for the page of a dialog. */
  dialog(limit?: number): Promise<Page>
  /** Ends the studio whatever it has to say, and removes its folder. */
  dispose(): Promise<void>
}

/** Below those that the system gives to whoever wants any: others may ask between this answer and its use. */
export async function freePort(): Promise<number> {
  const port = randomInt(20_000, 32_768)
  const server = createServer()
  const isFree = await new Promise<boolean>((resolve) => {
    server.once('error', () => resolve(false))
    server.listen(port, '127.0.0.1', () => resolve(true))
  })
  await new Promise((resolve) => server.close(resolve))
  return isFree ? port : freePort()
}

export async function until<Value>(
  look: () => Value | Promise<Value>,
  { limit = LONGEST_WAIT, what = 'It' }: { readonly limit?: number; readonly what?: string } = {},
): Promise<NonNullable<Value>> {
  for (const deadline = Date.now() + limit; ; await new Promise((resolve) => setTimeout(resolve, 25))) {
    const value = await look()
    if (value) return value
    if (Date.now() > deadline) throw new Error(`${what} did not happen within ${limit} ms`)
  }
}

/** Does what ends a page. The page may be gone before the key or the button has its answer. */
export async function untilClosed(page: Page, act: () => Promise<unknown>): Promise<void> {
  const refusal = await act().then(
    () => undefined,
    (error: unknown) => error,
  )
  await until(() => page.isClosed(), { what: 'The end of the page' }).catch((late: unknown) => {
    throw refusal ?? late
  })
}

export async function temporaryFolder(): Promise<string> {
  return mkdtemp(join(tmpdir(), 'studio-test-'))
}

/** Starts the built studio. It keeps to its folder: settings, lock and data of other studios stay untouched. */
export async function runStudio({
  folder,
  display,
  args = [],
  environment = {},
  under = [],
}: StudioOptions = {}): Promise<StudioProcess> {
  const entry = join(root, 'build/main/entry.js')
  if (!existsSync(entry)) throw new Error('The studio is not built: run "npm run build"')
  const ownFolder = folder ?? (await temporaryFolder())
  await mkdir(join(ownFolder, 't'), { recursive: true })
  await mkdir(join(ownFolder, 'run'), { recursive: true, mode: 0o700 })
  // Where recordings go, and where those of a killed studio are looked for.
  await mkdir(join(ownFolder, 'config'), { recursive: true })
  await writeFile(join(ownFolder, 'config/user-dirs.dirs'), `XDG_VIDEOS_DIR="${join(ownFolder, 'videos')}"\n`)
  const { DISPLAY: _, ...inherited } = process.env
  const wanted = [`--user-data=${join(ownFolder, 'data')}`, ...(display === undefined ? ['--headless'] : []), ...args]
  const [command = '', ...words] = [...under, process.execPath, entry, ...wanted]
  const studio = spawn(command, words, {
    stdio: ['ignore', 'pipe', 'pipe'],
    env: {
      ...inherited,
      ...(display === undefined ? {} : { DISPLAY: display }),
      XDG_CONFIG_HOME: join(ownFolder, 'config'),
      TMPDIR: join(ownFolder, 't'),
      // As a desktop's session has one; without it the sound library leaves folders among the temporary files.
      XDG_RUNTIME_DIR: join(ownFolder, 'run'),
      // No session of a desktop: nothing may ask the person at this machine for a password.
      DBUS_SESSION_BUS_ADDRESS: 'disabled:',
      ...environment,
    },
  })
  let output = ''
  for (const stream of [studio.stdout, studio.stderr]) stream.on('data', (chunk: Buffer) => (output += chunk.toString()))
  const exited = new Promise<number | null>((resolve) => studio.once('close', resolve))
  return { process: studio, folder: ownFolder, output: () => output, exited }
}

/** Starts the studio and waits until the operator's page can be used. */
export async function startStudio(options: StudioOptions = {}): Promise<Studio> {
  const port = await freePort()
  const studio = await runStudio({ ...options, args: [`--remote-debugging-port=${port}`, ...(options.args ?? [])] })
  let browser: Browser | undefined

  async function dispose(): Promise<void> {
    await browser?.close().catch(() => undefined)
    // The second signal means it.
    for (const signal of ['SIGTERM', 'SIGTERM'] as const) {
      studio.process.kill(signal)
      await Promise.race([studio.exited, new Promise((resolve) => setTimeout(resolve, 500))])
    }
    await studio.exited
    if (options.folder === undefined) await rm(studio.folder, { recursive: true, force: true })
  }

  const pages = () => browser?.contexts().flatMap((context) => context.pages()) ?? []

  /** The operator's page, if there is one yet. A connection never sees a page that had no process when it was made. */
  async function findPage(): Promise<Page | undefined> {
    if (studio.process.exitCode !== null) throw new Error(`The studio ended:\n${studio.output()}`)
    await browser?.close()
    browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`).catch(() => undefined)
    return pages().find((one) => one.url().includes('/operator/'))
  }

  async function connect(patience?: number): Promise<Page> {
    const page = await until(findPage, { limit: START_LIMIT, what: "The opening of the operator's page" })
    page.context().setDefaultTimeout(LONGEST_WAIT)
    const deadline = patience ?? performance.now() + LONGEST_WAIT
    // The studio answers the questions of its pages itself.
    page.on('dialog', () => undefined)
    // One that ends while it starts is opened anew.
    let isLost = false
    const crash = new Promise<void>((resolve) => page.once('crash', () => resolve(void (isLost = true))))
    // The page lets nobody touch it before it has started completely.
    const started = page.locator('body:not([inert])').waitFor({ timeout: HEARING_LIMIT })
    const opened = started.catch((error: unknown) => {
      // A connection that was made just when the page had no process never hears of it.
      isLost ||= page.isClosed() || performance.now() < deadline
      if (!isLost) throw error
    })
    await Promise.race([opened, crash])
    return isLost ? connect(deadline) : page
  }

  async function dialog(limit = LONGEST_WAIT): Promise<Page> {
    const isDialog = (one: Page) => one.url().startsWith('http://dialogs.localhost')
    const found = await until(() => pages().find(isDialog), { limit, what: 'A dialog' })
    // Before that it hears no key.
    await found.locator('#files:visible, #message:visible').waitFor()
    return found
  }

  try {
    return { ...studio, page: await connect(), reconnect: () => connect(), pages, dialog, dispose }
  } catch (error) {
    await dispose()
    throw error
  }
}

export interface FoundProcess {
  readonly id: number
  readonly command: string
}

/** Every living process whose command line names the folder. */
export async function processesOf(folder: string): Promise<readonly FoundProcess[]> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name)).map(Number)
  const processes = await Promise.all(
    ids.map(async (id) => {
      const text = await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '')
      return { id, command: text.replaceAll('\0', ' ') }
    }),
  )
  return processes.filter(({ command }) => command.includes(folder))
}
