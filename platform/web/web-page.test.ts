import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HostedWindow } from '../browser/browser-host.ts'
import { PAGE_REPORT } from './watch-page.ts'
import { createWebPage } from './web-page.ts'

vi.mock('node:timers/promises', () => ({
  setTimeout: (limit: number, value: unknown) => new Promise((resolve) => setTimeout(resolve, limit, value)),
}))

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A page in a played browser. What its servers do stands in their addresses. */
async function openPage() {
  const listeners = new Map<string, ((news: object) => void)[]>()
  const tell = (name: string, news: object = {}) => listeners.get(name)?.forEach((listen) => listen(news))
  const tellRequest = (url: string, answer?: object) =>
    tell('Fetch.requestPaused', { frameId: 'page', resourceType: 'Document', request: { url }, ...answer })
  /** All addresses that were asked for, and whether a page was ended. */
  const done: string[] = []
  /** How often the audience read that a server is away. */
  let excuses = 0
  let seen = ''
  let hangs = false
  /** What the studio wants with a request: it may pass, its answer is looked at first, or the page stays as it is. */
  let order: 'pass' | 'look' | 'stay' = 'pass'
  /** Until then no page answers. */
  let stop: (() => void) | undefined
  const refusals = [{ responseErrorReason: 'ConnectionRefused' }, { responseStatusCode: 502 }]

  async function ask(url: string): Promise<object> {
    done.push(url)
    if (url === 'wrong') throw new Error('Cannot navigate to invalid URL')
    if (hangs) return new Promise(() => {})
    tellRequest(url)
    if (url === 'slow' || (url === 'silent' && seen === url)) {
      await new Promise<void>((resolve) => (stop = resolve))
      return { loaderId: url, errorText: 'net::ERR_ABORTED' }
    }
    if (url === 'away' && order === 'look') tellRequest(url, refusals.shift())
    if (order === 'stay') return {}
    seen = url
    excuses += Number(url === 'away')
    tell('Page.frameNavigated', { frame: url === 'away' ? { url: 'chrome-error:', unreachableUrl: url } : { url } })
    return {}
  }
  const session = {
    on(name: string, listen: (news: object) => void) {
      listeners.set(name, [...(listeners.get(name) ?? []), listen])
      return () => {}
    },
    async send(name: string, { url = '', interceptResponse = false } = {}) {
      if (name === 'Page.navigate') return ask(url)
      if (name === 'Page.reload') void ask(seen)
      if (name === 'Fetch.continueRequest') order = interceptResponse ? 'look' : 'pass'
      if (name === 'Fetch.failRequest') order = 'stay'
      if (name === 'Runtime.evaluate' && (hangs || stop)) return new Promise(() => {})
      if (name === 'Page.stopLoading') {
        stop?.()
        stop = undefined
      }
      if (name === 'Page.crash') {
        done.push('the end')
        hangs = false
        tell('Inspector.targetCrashed')
      }
      return { result: { value: seen === 'away' } }
    },
  }
  const window = { session, browser: session, targetId: 'page', gone: new Promise(() => {}) } as unknown as HostedWindow
  const page = await createWebPage({ window, news: { changed() {}, fullScreen() {}, closed() {} }, windowRefused() {} })
  return { page, tell, done, excuses: () => excuses, hang: () => void (hangs = true) }
}

test('a slow page stays away once another one was asked for, also where the page before them hangs', async () => {
  const { page, done, hang } = await openPage()
  await page.load('first')
  void page.load('slow')
  await vi.advanceTimersByTimeAsync(1)
  hang()
  void page.load('slower')
  await vi.advanceTimersByTimeAsync(1_000)
  void page.load('next')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(done).toEqual(['first', 'slow', 'the end', 'next'])
})

test('the empty window before the first page never passes for it', async () => {
  const { page, tell } = await openPage()
  const end = vi.fn()
  void page.load('slow').then(end)
  tell('Runtime.bindingCalled', { name: PAGE_REPORT.name, payload: '{"title":"Browser 1"}' })
  await vi.advanceTimersByTimeAsync(20_000)
  expect([page.title(), end.mock.calls]).toEqual(['', []])
})

test('a page is left alone until the server of the next one answers, and at once when somebody goes elsewhere', async () => {
  const { page, done } = await openPage()
  await page.load('first')
  const arrive = vi.fn()
  void page.load('slow', arrive).catch(() => undefined)
  await vi.advanceTimersByTimeAsync(20_000)
  // The page that he waits for, and not the one that is seen.
  void page.reload()
  await vi.advanceTimersByTimeAsync(0)
  expect([done, arrive.mock.calls]).toEqual([['first', 'slow', 'slow'], []])
  await page.load('silent')
  await page.reload()
  void page.load('last')
  await vi.advanceTimersByTimeAsync(5_000)
  expect(done).toEqual(['first', 'slow', 'slow', 'silent', 'silent', 'last'])
})

test('a page whose server was away is asked for until it comes, and no more once somebody goes elsewhere', async () => {
  const { page, done, excuses } = await openPage()
  await page.load('away')
  await vi.advanceTimersByTimeAsync(25_000)
  expect([done, excuses()]).toEqual([['away', 'away', 'away'], 1])
  await page.reload()
  expect(excuses()).toBe(2)
  await page.load('there')
  await vi.advanceTimersByTimeAsync(60_000)
  expect(done).toEqual(['away', 'away', 'away', 'away', 'there'])
})

test('nobody waits for ever for a page that gave way to a mistyped address', async () => {
  const { page } = await openPage()
  await page.load('first')
  const slow = page.load('slow')
  await vi.advanceTimersByTimeAsync(1)
  await expect(page.load('wrong')).rejects.toThrow('invalid')
  await slow
})
