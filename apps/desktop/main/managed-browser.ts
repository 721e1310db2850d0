/**
 * A process of its own for each browser whose pages the studio shows: started with an address, the folder of its profile and
 * its number, it ends with the studio at the latest.
 */
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { fileURLToPath } from 'node:url'
import { createBrowserTabs, type BrowserTabs } from '#application/browser/browser-tabs.ts'
import {
  BROWSER_CHROME_HEIGHT,
  BROWSER_SHELL,
  browserNameOf,
  browserPageViewport,
  DEFAULT_PAGE_SIZE,
  type BrowserReport,
} from '#contracts/browser/managed-browser.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { images } from '#platform/images.ts'
import { openWebWindow } from '#platform/web/web-window.ts'
import { createInterfaceTranslators } from '../localization/interface-translators.ts'
import { readCatalogue } from './read-catalogue.ts'

const [, , address = '', profileFolder = '', slot = ''] = process.argv
const slotId = Number(slot) === 2 ? 2 : 1
// Built to build/main/managed-browser.js.
const applicationFolder = dirname(dirname(dirname(fileURLToPath(import.meta.url))))

/** A server that says nothing is waited for in the window. */
const PAGE_LIMIT = 5_000
/** The studio gives up soon after. On a busy machine the page comes later than its window. */
const READY_LIMIT = 12_000

const report = (message: BrowserReport) => void process.send?.(message, undefined, undefined, () => undefined)
const loadTranslator = createInterfaceTranslators(readCatalogue)
let tabs: BrowserTabs | undefined
let wanted: unknown

async function speak(language: unknown): Promise<void> {
  wanted = language
  const translator = await loadTranslator(language)
  // Only the newest choice counts.
  if (wanted !== language) return
  tabs?.speak({ language: translator.language, name: `ЛИР Vozora — ${translator.text(browserNameOf(slotId))}` })
}

async function run(): Promise<void> {
  let end = (): void => process.exit()
  process.once('disconnect', () => end())
  for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => end())

  const mayNavigate = new Promise<void>((resolve) => {
    if (process.env['LYR_MANAGED_BROWSER_WAIT'] !== '1') resolve()
    process.on('message', (message) => {
      const type = ownField(message, 'type')
      if (type === 'initial-navigation') resolve()
      else if (type === 'shutdown') end()
      else if (type === 'interface-language') {
        speak(ownField(message, 'language')).catch((error: unknown) => report({ type: 'error', error: errorMessage(error) }))
      } else tabs?.obey(type, message)
    })
  })

  const window = await openWebWindow({
    profileFolder,
    stripFolder: join(applicationFolder, 'build/pages/browser'),
    stripHeight: BROWSER_CHROME_HEIGHT,
    size: { width: DEFAULT_PAGE_SIZE.width, height: DEFAULT_PAGE_SIZE.height + BROWSER_CHROME_HEIGHT },
    pageIn: browserPageViewport,
    title: browserNameOf(slotId),
    className: 'lyr-studio-browser',
    icon: await images.fromFile(join(applicationFolder, 'assets/morvane-studio-icon-1024.png')),
    news: {
      heard(channel, message) {
        if (channel === BROWSER_SHELL.ready) tabs?.tellState()
        else if (channel === BROWSER_SHELL.command) tabs?.obey(ownField(message, 'action'), message)
      },
      windowRefused: (wish) => tabs?.openForPage(wish),
      moved: () => tabs?.tellState('window-geometry'),
      closed: () => end(),
    },
  })
  let ending = false
  end = () => {
    if (ending) return
    ending = true
    // Logins are written to the disk on the way out.
    void window.close().finally(() => process.exit())
  }

  tabs = createBrowserTabs({ slotId, window, report })
  await speak(process.env['LYR_INTERFACE_LANGUAGE'])
  await mayNavigate
  window.appear()
  // A page that can't be reached says so in the window, where the operator can mend its address.
  const loaded = tabs.add(address).catch((error: unknown) => report({ type: 'error', error: errorMessage(error) }))
  await Promise.race([loaded, sleep(Math.min(PAGE_LIMIT, READY_LIMIT - process.uptime() * 1000))])
  const captureViewport = browserPageViewport(window.contentBounds())
  report({ type: 'ready', sourceId: window.sourceId, slotId, captureTopInset: BROWSER_CHROME_HEIGHT, captureViewport })
  tabs.tellState()
}

// Without somebody to show it to there is nothing to do.
if (process.send && process.env['LYR_MANAGED_BROWSER'] === '1') {
  run().catch((error: unknown) => {
    console.error('[LYR2 MANAGED BROWSER START FAILED]', error)
    process.exit(1)
  })
}
