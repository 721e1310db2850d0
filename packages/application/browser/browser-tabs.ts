import { isWebAddress, normalizeTypedAddress, START_PAGE_URL } from '#contracts/browser/browser-address.ts'
import {
  BROWSER_CHROME_HEIGHT,
  BROWSER_SHELL,
  browserPageViewport,
  type BrowserReport,
  type ManagedBrowserState,
} from '#contracts/browser/managed-browser.ts'
import type { WebPage, WebWindow } from '#contracts/browser/web-window.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import { ownField, textOf } from '#contracts/core/shape.ts'

export interface BrowserTabsOptions {
  readonly slotId: number
  readonly window: WebWindow
  readonly report: (report: BrowserReport) => void
}

interface Tab {
  readonly id: string
  /** With which it was opened. */
  readonly url: string
  readonly page: WebPage
  fullScreen: boolean
}

/** The tabs of one browser window, as strip, studio and the pages themselves want them. */
export function createBrowserTabs({ slotId, window, report }: BrowserTabsOptions) {
  const tabs: Tab[] = []
  let lastTab = 0
  let opening = 0
  let active: Tab | undefined
  let name = ''
  let language = ''
  let geometryRevision = 0
  /** Whoever waits for a page knows it by its address: of several visits there the last one counts. */
  const visits = new Map<string, { readonly page: WebPage }>()

  const addressOf = ({ page, url }: Tab) => page.address() || url

  function state(geometryReason: ManagedBrowserState['geometryReason']): ManagedBrowserState {
    const expanded = window.isMaximized() || active?.fullScreen === true
    const contentBounds = window.contentBounds()
    return {
      slotId,
      interfaceLanguage: language,
      activeTabId: active?.id ?? '',
      tabs: tabs.map((tab) => ({
        id: tab.id,
        title: tab.page.title(),
        url: addressOf(tab),
        active: tab === active,
      })),
      maximized: expanded,
      expandedCapture: expanded,
      geometryRevision: ++geometryRevision,
      geometryReason,
      captureTopInset: BROWSER_CHROME_HEIGHT,
      captureViewport: browserPageViewport(contentBounds),
      windowBounds: window.bounds(),
      contentBounds,
    }
  }

  function tellState(reason: ManagedBrowserState['geometryReason'] = 'state'): void {
    const now = state(reason)
    report({ type: 'state', ...now })
    window.tell(BROWSER_SHELL.state, now)
  }

  function drawTitle(): void {
    const title = active?.page.title() ?? ''
    window.setTitle(title === '' ? name : `${name} — ${title}`)
  }

  function tellFailure(error: unknown): void {
    report({ type: 'error', error: errorMessage(error) })
  }

  function select(tab: Tab): void {
    active = tab
    endHiddenVisits()
    window.show(tab.page)
    drawTitle()
    tellState()
  }

  /** The last tab never goes without another in its place. */
  async function forget(tab: Tab): Promise<void> {
    const index = tabs.indexOf(tab)
    tabs.splice(index, 1)
    const next = tabs[Math.max(0, index - 1)]
    if (!next) await add('')
    else if (active === tab) select(next)
    else tellState()
  }

  async function add(text: string): Promise<void> {
    const id = `tab-${slotId}-${++lastTab}`
    const url = normalizeTypedAddress(text)
    const own = () => tabs.find((tab) => tab.id === id)
    opening += 1
    const arriving = window.openPage({
      changed() {
        if (active?.id === id) drawTitle()
        tellState()
      },
      fullScreen(on) {
        const tab = own()
        if (tab) tab.fullScreen = on
        tellState()
      },
      closed() {
        const tab = own()
        if (tab) forget(tab).catch(tellFailure)
      },
    })
    const page = await arriving.finally(() => (opening -= 1))
    const tab: Tab = { id, url, page, fullScreen: false }
    tabs.push(tab)
    select(tab)
    await load(page, text)
    tellState()
  }

  function load(page: WebPage, url: string): Promise<void> {
    const visit = { page }
    visits.set(url, visit)
    const arrive = () => {
      if (visits.get(url) === visit) report({ type: 'arrived', url })
      for (const [hidden] of hiddenVisits()) report({ type: 'arrived', url: hidden })
    }
    return page.load(normalizeTypedAddress(url), arrive).finally(() => {
      endVisit(url, visit)
      endHiddenVisits()
    })
  }

  function endVisit(url: string, visit: object): void {
    if (visits.get(url) !== visit) return
    visits.delete(url)
    report({ type: 'loaded', url })
  }

  /**
   * What loads behind another page is not what the audience will see: nobody waits for it any longer. A new tab is empty at first, and
   * must not go on air while the operator still types an address there.
   */
  function hiddenVisits() {
    const seen = active?.page
    return !seen || ['', START_PAGE_URL].includes(seen.address()) ? [] : [...visits].filter(([, { page }]) => page !== seen)
  }

  function endHiddenVisits(): void {
    for (const [url, visit] of hiddenVisits()) endVisit(url, visit)
  }

  async function close(tab: Tab): Promise<void> {
    // Its window stays until there is another one to see.
    await forget(tab)
    tab.page.close()
  }

  const tabOf = (request: unknown) => tabs.find(({ id }) => id === ownField(request, 'tabId'))
  const urlOf = (request: unknown) => textOf(ownField(request, 'url'))

  /** What strip and studio may ask for. */
  const orders: Readonly<Record<string, (request: unknown) => unknown>> = {
    'tab-add': (request) => add(urlOf(request)),
    'tab-select': (request) => {
      const tab = tabOf(request)
      if (tab) select(tab)
    },
    'tab-close': (request) => {
      const tab = tabOf(request)
      return tab && close(tab)
    },
    navigate: (request) => active && load(active.page, urlOf(request)),
    back: () => active?.page.travel(-1),
    forward: () => active?.page.travel(1),
    reload: () => active?.page.reload(),
    maximize: () => window.setMaximized(!window.isMaximized()),
    'clicker-step': (request) => active?.page.press(Number(ownField(request, 'direction')) < 0 ? 'PageUp' : 'PageDown'),
    'state-request': () => tellState(),
  }

  return Object.freeze({
    /** Resolves when the first page is there, or fails with the reason it isn't. */
    add,
    obey(order: unknown, request: unknown): void {
      const carryOut = typeof order === 'string' && Object.hasOwn(orders, order) ? orders[order] : undefined
      if (carryOut) void (async () => carryOut(request))().catch(tellFailure)
    },
    /** A page wants another window, and gets a tab. Files and settings of this machine are none of its business. */
    openForPage(address: string): void {
      // One click opens one tab, however many its page wants.
      if (opening > 0) return
      if (address === '' || address === START_PAGE_URL || isWebAddress(address)) add(address).catch(tellFailure)
    },
    tellState,
    speak(next: { readonly language: string; readonly name: string }): void {
      ;({ language, name } = next)
      drawTitle()
      window.tell(BROWSER_SHELL.language, language)
    },
  })
}

export type BrowserTabs = ReturnType<typeof createBrowserTabs>
