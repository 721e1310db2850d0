import { spawn } from 'node:child_process'
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { build } from 'esbuild'
import { findChromium } from '../browser/chromium.ts'
import { type ProtocolSession, connectProtocol } from '../browser/protocol.ts'
import { NO_CAPABILITIES } from '../capabilities.ts'
import type { Page } from '../shell.ts'
import { PASS_NAME } from './frames.ts'
import { PAGE_HOST, type PageAdmission, startPageServer } from './page-server.ts'

// Measurements run this file from another folder.
const here = join(process.cwd(), 'platform/link')

const PAGE = `<!doctype html><meta charset="utf-8"><title>Test</title><script type="module" src="bridge.js"></script>`
const BRIDGE = `import { openPageLink } from '../page/page-link.ts'
import { pathFromFile, watchDroppedFiles } from '../page/dropped-files.ts'
watchDroppedFiles()
Object.assign(globalThis, { link: openPageLink(), pathFromFile })`

async function buildPage(folder: string): Promise<void> {
  const common = { bundle: true, format: 'esm', target: 'chrome120' } as const
  await build({ ...common, stdin: { contents: BRIDGE, resolveDir: here }, outfile: join(folder, 'bridge.js') })
  await build({ ...common, entryPoints: [join(here, '../page/road-worker.ts')], outdir: folder })
  await writeFile(join(folder, 'index.html'), PAGE)
}

/** Builds a worker process's script. Its source has the studio's `parentPort` at hand. */
async function buildWorker(folder: string, source: string): Promise<string> {
  const outfile = join(folder, `worker-${randomUUID()}.cjs`)
  const contents = `import { parentPort } from '../processes/parent-port.ts'\n${source}`
  await build({ stdin: { contents, resolveDir: here }, outfile, bundle: true, platform: 'node', format: 'cjs' })
  return outfile
}

/** A real page server and a real browser, for tests and measurements. Pages hold `link` and `pathFromFile`. */
export async function startTestPages() {
  const folder = await mkdtemp(join(tmpdir(), 'lyr-link-'))
  const pagesFolder = join(folder, 'pages')
  await buildPage(join(pagesFolder, 'operator'))
  const server = await startPageServer({ pagesFolder })
  const child = spawn(
    findChromium(),
    [
      '--headless=new',
      '--remote-debugging-pipe',
      `--user-data-dir=${join(folder, 'profile')}`,
      `--host-resolver-rules=MAP *${PAGE_HOST}:80 127.0.0.1:${server.port}`,
      '--no-first-run',
      '--enable-blink-features=MessagePortCloseEvent',
      '--disable-background-networking',
      '--disable-component-update',
      '--autoplay-policy=no-user-gesture-required',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'] },
  )
  const connection = connectProtocol(child.stdio[4] as Readable, child.stdio[3] as Writable)
  let lastId = 0

  /** Runs a function in the page. It sees the page's own world only. */
  async function run<Args extends readonly unknown[], Result>(
    session: ProtocolSession,
    work: (...args: Args) => Result,
    ...args: Args
  ): Promise<Awaited<Result>> {
    const expression = `(${String(work)})(...${JSON.stringify(args)})`
    const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
      userGesture: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value as Awaited<Result>
  }

  async function openPage(admission: Partial<PageAdmission> = {}) {
    const id = ++lastId
    const environment = { capabilities: NO_CAPABILITIES, traceFrames: false }
    const admit = () => server.admitPage({ kind: 'operator', environment, ...admission, page: { id } as Page })
    const admitted = admit()
    const { browser } = connection
    const { browserContextId } = await browser.send('Target.createBrowserContext')
    const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank', browserContextId, newWindow: true })
    const { sessionId } = await browser.send('Target.attachToTarget', { targetId, flatten: true })
    const session = connection.session(sessionId)
    await session.send('Page.enable')

    async function load({ address, cookie, secret } = admit()): Promise<void> {
      await session.send('Network.setCookie', { ...cookie, url: address, httpOnly: true, sameSite: 'Strict' })
      const source = `if (window === top) window.${PASS_NAME} = ${JSON.stringify(secret)}`
      const script = await session.send('Page.addScriptToEvaluateOnNewDocument', { source })
      const loaded = new Promise<void>((resolve) => {
        const end = session.on('Page.loadEventFired', () => {
          end()
          resolve()
        })
      })
      await session.send('Page.navigate', { url: address })
      await loaded
      await session.send('Page.removeScriptToEvaluateOnNewDocument', script)
    }
    await load(admitted)
    return {
      id,
      ...admitted,
      session,
      admit,
      /** Loads the page anew. */
      load: () => load(),
      run: <Args extends readonly unknown[], Result>(work: (...args: Args) => Result, ...args: Args) =>
        run(session, work, ...args),
    }
  }

  async function dispose(): Promise<void> {
    const ended = once(child, 'exit')
    connection.browser.send('Browser.close').catch(() => undefined)
    await ended
    await server.dispose()
    await rm(folder, { recursive: true, force: true, maxRetries: 5 })
  }

  return {
    server,
    openPage,
    /** Lays a file beside the page. */
    addFile: (name: string, text: string) => writeFile(join(pagesFolder, 'operator', name), text),
    worker: (source: string) => buildWorker(folder, source),
    dispose,
  }
}

export type TestPages = Awaited<ReturnType<typeof startTestPages>>
