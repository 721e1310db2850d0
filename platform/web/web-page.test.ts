import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HostedWindow } from '../browser/browser-host.ts'
import { createWebPage } from './web-page.ts'

vi.mock('node:timers/promises', () => ({
  setTimeout: (limit: number, value: unknown) => new Promise((resolve) => setTimeout(resolve, limit, value)),
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

type Session = {
  on: (name: string, listen: (news: object) => void) => () => void
  send: (name: string, wish?: object) => unknown
}

async function openPage(session: Session) {
  const window = { session, browser: session, targetId: 'page', gone: new Promise(() => {}) } as unknown as HostedWindow
  return createWebPage({ window, news: { changed() {}, fullScreen() {}, closed() {} }, windowRefused() {} })
}

test('a slow page stays away once another one was asked for, also if the page before them hung meanwhile', async () => {
  const asked: string[] = []
  let hangs = false
  const session = {
    on: () => () => {},
    async send(method: string, { url = '' } = {}) {
      if (url) asked.push(url)
      return url === 'slow' || (hangs && method === 'Runtime.evaluate') ? new Promise(() => {}) : {}
    },
  }
  const page = await openPage(session)
  await page.load('first')
  void page.load('slow')
  await vi.advanceTimersByTimeAsync(1_000)
  hangs = true
  await vi.advanceTimersByTimeAsync(2_000)
  hangs = false
  await page.load('next')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(asked).toEqual(['first', 'slow', 'next'])
})

test('a page is left alone until the server of the next one answers, and at once when somebody goes elsewhere', async () => {
  const done: string[] = []
  let tellRequest = (_request: object) => {}
  let stop: (() => void) | undefined
  const page = await openPage({
    on(name, listen) {
      if (name === 'Fetch.requestPaused') tellRequest = listen
      return () => {}
    },
    async send(name, { url = '' }: { url?: string } = {}) {
      if (url || name === 'Page.crash') done.push(url || name)
      if (url || name === 'Page.reload') tellRequest({ frameId: 'page', resourceType: 'Document', request: { url } })
      if (name === 'Page.stopLoading') stop?.()
      // Until then no page answers.
      if (url === 'slow') await new Promise<void>((resolve) => (stop = resolve))
      else if (name === 'Runtime.evaluate' && stop) await new Promise(() => {})
      stop = name === 'Page.reload' ? () => {} : undefined
      return {}
    },
  })
  await page.load('first')
  const arrive = vi.fn()
  const slow = page.load('slow', arrive)
  void slow.then(() => done.push('slow is there'))
  await vi.advanceTimersByTimeAsync(20_000)
  await page.reload()
  await vi.advanceTimersByTimeAsync(0)
  expect([done, arrive.mock.calls]).toEqual([['first', 'slow', 'slow'], []])
  await page.load('next')
  await page.reload()
  void page.load('last')
  await vi.advanceTimersByTimeAsync(5_000)
  expect(done.filter((one) => one !== 'slow is there')).toEqual(['first', 'slow', 'slow', 'next', 'last'])
})

test('a page whose server was away is asked for until it comes, and no more once somebody goes elsewhere', async () => {
  const asked: string[] = []
  /** What the audience may read of it. */
  let excuses = 0
  let address = ''
  const listeners = new Map<string, (news: object) => void>()
  const request = { frameId: 'page', resourceType: 'Document' }
  const refusals = [{ responseErrorReason: 'ConnectionRefused' }, { responseStatusCode: 502 }]
  function answer(): void {
    excuses += Number(address === 'away')
    const frame = address === 'away' ? { url: 'chrome-error:', unreachableUrl: address } : { url: address }
    listeners.get('Page.frameNavigated')?.({ frame })
  }
  const page = await openPage({
    on(name, listen) {
      listeners.set(name, listen)
      return () => {}
    },
    async send(name, { url = address, interceptResponse }: { url?: string; interceptResponse?: boolean } = {}) {
      if (name === 'Page.navigate' || name === 'Page.reload') {
        asked.push((address = url))
        listeners.get('Fetch.requestPaused')?.({ ...request, request: { url } })
      }
      if (name === 'Fetch.continueRequest') {
        if (interceptResponse) listeners.get('Fetch.requestPaused')?.({ ...request, request: { url }, ...refusals.shift() })
        else answer()
      }
      return name === 'Runtime.evaluate' ? { result: { value: true } } : {}
    },
  })
  await page.load('away')
  await vi.advanceTimersByTimeAsync(25_000)
  expect([asked, excuses]).toEqual([['away', 'away', 'away'], 1])
  await page.reload()
  expect(excuses).toBe(2)
  await page.load('there')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(asked).toEqual(['away', 'away', 'away', 'away', 'there'])
})

test('a mistyped address leaves the browser as it was', async () => {
  const page = await openPage({
    on: () => () => {},
    async send(_name, { url = '' }: { url?: string } = {}) {
      if (url === 'http://192.168.1.300') throw new Error('Cannot navigate to invalid URL')
      return {}
    },
  })
  await page.load('first')
  await expect(page.load('http://192.168.1.300')).rejects.toThrow('invalid')
})
