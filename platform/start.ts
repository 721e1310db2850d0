import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { createApplication } from './application.ts'
import { createBrowserHost, type BrowserHost } from './browser/browser-host.ts'
import { findChromium } from './browser/chromium.ts'
import { PAGE_HOST, startPageServer } from './link/page-server.ts'
import { NO_CAPABILITIES } from './capabilities.ts'
import type { PageKind, Shell, StudioWindow, WindowOptions } from './shell.ts'
import { createHostedWindow } from './windows/hosted-window.ts'

export interface ShellOptions {
  /** Runs the same studio without a screen. */
  readonly headless?: boolean
  /** The folder for everything that stays between runs. */
  readonly userData: string
  /** Opens the operator page to a debugger on 127.0.0.1. */
  readonly remoteDebuggingPort?: number
  /** The folder that holds the built pages, one folder per page kind. */
  readonly pagesFolder: string
  readonly applicationFolder: string
  readonly packaged?: boolean
}

const HOST_OF_PAGE: Record<PageKind, 'operator' | 'outputs' | 'hidden'> = {
  operator: 'operator',
  output: 'outputs',
  compositor: 'hidden',
  encoder: 'hidden',
  pdf: 'hidden',
}

/** Starts the desktop under the studio. */
export async function startShell(options: ShellOptions): Promise<Shell> {
  const { headless = false, remoteDebuggingPort, applicationFolder } = options
  const userData = resolve(options.userData)
  const executable = findChromium()
  const server = await startPageServer({ pagesFolder: resolve(options.pagesFolder) })
  const mark = createHash('sha256').update(userData).digest('hex').slice(0, 12)

  const host = (name: string, hidden: boolean, switches: readonly string[]) =>
    createBrowserHost({
      executable,
      profileFolder: join(userData, 'pages', name),
      temporaryFolder: join(tmpdir(), `lyr-studio-${mark}`, name),
      headless: hidden,
      switches: [`--host-resolver-rules=MAP ${PAGE_HOST}:80 127.0.0.1:${server.port}`, ...switches],
    })
  const hosts: Record<'operator' | 'outputs' | 'hidden', BrowserHost> = {
    operator: host(
      'operator',
      headless,
      remoteDebuggingPort === undefined ? [] : [`--remote-debugging-port=${remoteDebuggingPort}`],
    ),
    outputs: host('outputs', headless, headless ? [] : ['--kiosk']),
    hidden: host('hidden', true, []),
  }

  const windows = new Map<number, StudioWindow>()
  let nextWindowId = 1

  function createWindow(wanted: WindowOptions): StudioWindow {
    const id = nextWindowId++
    const hosted = createHostedWindow({
      id,
      options: wanted,
      bounds: wanted.bounds ?? { x: 40, y: 40, width: wanted.width ?? 1400, height: wanted.height ?? 900 },
      host: hosts[HOST_OF_PAGE[wanted.page]],
      storageFolder: join(userData, 'pages', HOST_OF_PAGE[wanted.page], 'Default'),
      admit: (page) =>
        server.admitPage({
          page,
          kind: wanted.page,
          pageArguments: wanted.pageArguments ?? [],
          partition: wanted.partition ?? '',
          environment: { capabilities: NO_CAPABILITIES, traceFrames: Boolean(process.env.LYR_FRAME_TRACE_DIR) },
        }),
      closed() {
        windows.delete(id)
        server.forgetPage(id)
        if (windows.size === 0) emit('window-all-closed')
      },
    })
    windows.set(id, hosted.window)
    emit('window-created', hosted.window)
    return hosted.window
  }

  const packageFile = JSON.parse(readFileSync(join(applicationFolder, 'package.json'), 'utf8')) as { version: string }
  const { application, emit } = createApplication({
    name: 'ЛИР Студия',
    version: packageFile.version,
    packaged: options.packaged ?? false,
    applicationFolder,
    resourcesFolder: applicationFolder,
    userData,
    ready: Promise.resolve(),
    windows: () => [...windows.values()],
    processIds: () => [process.pid, ...Object.values(hosts).flatMap((one) => one.processId() ?? [])],
    async dispose() {
      await Promise.all(Object.values(hosts).map((one) => one.dispose()))
      await server.dispose()
    },
  })

  return {
    application,
    capabilities: NO_CAPABILITIES,
    channels: server.channels,
    schemes: server.schemes,
    createWindow,
  } as Shell
}
