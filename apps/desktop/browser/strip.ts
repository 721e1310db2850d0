import { NO_SUCH_ADDRESS, normalizeTypedAddress, START_PAGE_URL } from '#contracts/browser/browser-address.ts'
import type { BrowserTab, ManagedBrowserState } from '#contracts/browser/managed-browser.ts'
import type { LyrBrowser } from './lyr-browser.ts'

export interface StripOptions {
  readonly document: Document
  readonly browser: LyrBrowser
  readonly speak: (language: string) => void
}

/** An empty page has no address that the operator could use. */
const shownAddress = (url: string) => (url === START_PAGE_URL ? '' : url)

/** Tabs and address field above the page, drawn from what the process says. */
export function createStrip({ document, browser, speak }: StripOptions): void {
  const find = <Kind extends HTMLElement>(selector: string) => document.querySelector(selector) as Kind
  const [tabList, address, problem, maximize] = [
    find('#tabs'),
    find<HTMLInputElement>('#address'),
    find('#problem'),
    find('#maximize'),
  ]

  function createTab({ id, title, url, active }: BrowserTab): HTMLElement {
    const tab = document.createElement('div')
    tab.className = 'tab'
    tab.title = shownAddress(url)
    tab.role = 'tab'
    tab.ariaSelected = String(active)
    const label = document.createElement('span')
    label.textContent = title || 'Новая вкладка'
    if (title !== '') label.translate = false
    const close = document.createElement('button')
    close.type = 'button'
    close.textContent = '×'
    close.addEventListener('click', (event) => {
      event.stopPropagation()
      browser.command('tab-close', { tabId: id })
    })
    tab.append(label, close)
    tab.addEventListener('click', () => browser.command('tab-select', { tabId: id }))
    return tab
  }

  function draw({ tabs, interfaceLanguage, maximized }: ManagedBrowserState): void {
    speak(interfaceLanguage)
    tabList.replaceChildren(...tabs.map(createTab))
    tabList.querySelector('[aria-selected=true]')?.scrollIntoView()
    // Whoever types must not lose his words.
    if (document.activeElement !== address) address.value = shownAddress(tabs.find(({ active }) => active)?.url ?? '')
    maximize.ariaPressed = String(maximized)
    maximize.title = maximized ? 'Вернуть размер окна' : 'Развернуть окно'
  }

  find('#add').addEventListener('click', () => browser.command('tab-add', { url: START_PAGE_URL }))
  for (const button of document.querySelectorAll<HTMLElement>('[data-action]'))
    button.addEventListener('click', () => browser.command(button.dataset['action'] ?? '', { url: address.value }))
  find('#navigation').addEventListener('submit', (event) => {
    event.preventDefault()
    if (URL.canParse(normalizeTypedAddress(address.value))) {
      browser.command('navigate', { url: address.value })
      address.blur()
    } else {
      // There it is mended.
      address.focus()
      problem.textContent = NO_SUCH_ADDRESS
    }
  })
  address.addEventListener('input', () => (problem.textContent = ''))
  address.addEventListener('blur', () => {
    problem.textContent = ''
    // The next click would only take the selection away, and what is typed then would stand amid the old address.
    address.setSelectionRange(0, 0)
  })
  address.addEventListener('focus', () => address.select())

  browser.onLanguage(speak)
  browser.onState(draw)
  browser.ready()
}
