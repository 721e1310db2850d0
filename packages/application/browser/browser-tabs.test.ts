import { expect, test } from 'vitest'
import type { ManagedBrowserState } from '#contracts/browser/managed-browser.ts'
import type { WebPage, WebPageNews } from '#contracts/browser/web-window.ts'
import { createBrowserTabs } from './browser-tabs.ts'

const PLACE = { x: 0, y: 0, width: 1280, height: 808 }
const settled = () => new Promise((resolve) => setTimeout(resolve, 5))

function openTabs(whenLoaded: (tellArrival?: () => void) => Promise<void> = async () => {}) {
  const log: string[] = []
  const news: WebPageNews[] = []
  let state: ManagedBrowserState | undefined
  const tabs = createBrowserTabs({
    slotId: 1,
    report(told) {
      if (told.type === 'error') log.push(`error ${told.error}`)
      if (told.type === 'arrived' || told.type === 'loaded') log.push(`${told.type} ${told.url}`)
    },
    window: {
      sourceId: 'window:1:0',
      bounds: () => PLACE,
      contentBounds: () => PLACE,
      isMaximized: () => false,
      async openPage(pageNews) {
        news.push(pageNews)
        let at = ''
        return {
          async load(address, tellArrival) {
            at = address
            await whenLoaded(tellArrival)
          },
          title: () => '',
          address: () => at,
          travel: async () => {},
          reload: async () => {},
          press: async (key) => void log.push(`${at} ${key}`),
          close: () => void log.push(`close ${at}`),
        } satisfies WebPage
      },
      show: (page) => void log.push(`show ${page.address()}`),
      tell: (_channel, message) => void (state = message as ManagedBrowserState),
      setTitle: () => {},
      setMaximized: () => {},
      appear: () => {},
      close: async () => {},
    },
  })
  const shown = () => state?.tabs.map(({ url, active }) => (active ? `[${url}]` : url)).join(' ')
  const idOf = (url: string) => state?.tabs.find((tab) => tab.url === url)?.id
  return { tabs, log, news, shown, idOf }
}

test('closing a tab shows the one left of it, and the last one leaves an empty page', async () => {
  const { tabs, shown, idOf, log, news } = openTabs()
  for (const url of ['http://a', 'http://b', 'http://c']) await tabs.add(url)
  expect(shown()).toBe('http://a http://b [http://c]')
  const close = async (url: string) => {
    tabs.obey('tab-close', { tabId: idOf(url) })
    await settled()
    return shown()
  }
  expect(await close('http://c')).toBe('http://a [http://b]')
  tabs.obey('tab-select', { tabId: idOf('http://a') })
  expect(await close('http://a')).toBe('[http://b]')
  news[1]?.closed()
  await settled()
  expect(shown()).toBe('[about:blank]')
  tabs.obey('clicker-step', { direction: -1 })
  tabs.obey('clicker-step', {})
  expect(log.slice(-2)).toEqual(['about:blank PageUp', 'about:blank PageDown'])
})

test('a page that wants windows gets one tab, and nothing of this machine in it', async () => {
  const { tabs, shown } = openTabs()
  await tabs.add('http://a')
  for (const wish of ['file:///etc/passwd', 'chrome://settings', 'data:text/html,x', 'https://b/', 'https://c/'])
    tabs.openForPage(wish)
  await settled()
  expect(shown()).toBe('http://a [https://b/]')
})

test('a page that was given up and is wanted again counts as there when it has come this time', async () => {
  const ends: (() => void)[] = []
  const { tabs, log } = openTabs(() => new Promise((resolve) => ends.push(resolve)))
  void tabs.add('http://slow')
  await settled()
  for (const url of ['http://other', 'http://slow']) tabs.obey('navigate', { url })
  const loadedAfter = async (visit: number) => {
    ends[visit]?.()
    await settled()
    return log.filter((line) => line.startsWith('loaded'))
  }
  expect(await loadedAfter(0)).toEqual([])
  expect(await loadedAfter(2)).toEqual(['loaded http://slow'])
})

test('a page whose server says nothing is waited for until another tab shows a page, and not an empty one', async () => {
  let visits = 0
  const { tabs, log } = openTabs(async (tellArrival) => {
    if (visits++ === 0) await new Promise(() => {})
    tellArrival?.()
  })
  void tabs.add('http://dead')
  await settled()
  tabs.obey('tab-add', {})
  await settled()
  expect(log.filter((line) => line.endsWith('http://dead'))).toEqual([])
  tabs.obey('navigate', { url: 'http://good' })
  await settled()
  expect(log.filter((line) => line.endsWith('http://dead'))).toEqual(['arrived http://dead', 'loaded http://dead'])
})
