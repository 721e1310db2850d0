import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { BrowserPage } from '#contracts/capture/capture-source.ts'
import { createBrowserPages } from './browser-pages.ts'
import { createManagedBrowsers } from './managed-browsers.ts'

type Listeners = { [name: string]: ((value: never) => void)[] }

/** Browser processes that say that they are ready unless they are mute, and end when asked unless they are deaf. */
function playBrowsers({ mute = false, blind = false, deaf = [] as readonly string[] } = {}) {
  const shown: BrowserPage[] = []
  const told: string[] = []
  const children: { emit: (name: string, value?: unknown) => void; ended: boolean }[] = []
  const browsers = createManagedBrowsers({
    start({ url, slotId }) {
      told.push(`${slotId} start ${url}`)
      const listeners: Listeners = {}
      const emit = (name: string, value?: unknown) => [...(listeners[name] ?? [])].forEach((listen) => listen(value as never))
      const child = { emit, ended: false }
      children.push(child)
      function end(why: string): void {
        told.push(`${slotId} ${why}`)
        if (deaf.includes(why) || child.ended) return
        child.ended = true
        setTimeout(() => emit('exit'), 10)
      }
      return {
        pid: 100 + slotId,
        isConnected: () => !child.ended,
        hasEnded: () => child.ended,
        send(message) {
          if (message.type === 'shutdown') return end('shutdown')
          told.push(`${slotId} ${message.type}${'url' in message ? ` ${message.url}` : ''}`)
          if (message.type !== 'initial-navigation' || mute) return
          emit('message', { type: 'ready', sourceId: 'desktop' })
          setTimeout(() => emit('message', { type: 'ready', sourceId: `window:${slotId}:0` }), 500)
        },
        signal: end,
        on(name: string, listen: (value: never) => void) {
          const own = (listeners[name] ??= [])
          own.push(listen)
          return () => void own.splice(own.indexOf(listen), 1)
        },
      }
    },
    shownPages: () => shown,
    listWindows: async () =>
      blind
        ? new Promise<never>(() => {})
        : [1, 2].map((id) => ({ id: `window:${id}:0`, name: '', displayId: '', thumbnailUrl: '' })),
    report: () => {},
  })
  return { browsers, told, children, shown }
}

beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] }))
afterEach(() => void vi.useRealTimers())

async function later<Value>(promise: Promise<Value>, milliseconds = 1000): Promise<Value> {
  promise.catch(() => undefined)
  await vi.advanceTimersByTimeAsync(milliseconds)
  return promise
}

test('each page gets a free browser, a running one is sent elsewhere, and one that shows the page is left alone', async () => {
  const { browsers, told } = playBrowsers()
  const [first, second] = await later(Promise.all([browsers.open({ url: 'a.org' }), browsers.open({ url: 'b.org' })]))
  expect([first.source.browserSlot, second.source.browserSlot]).toEqual([1, 2])
  expect(first.source).toMatchObject({ id: 'window:1:0', kind: 'browser', name: 'Браузер 1', browserUrl: 'https://a.org/' })
  told.length = 0
  expect(await browsers.open({ url: 'a.org', slotId: 1, reuse: true })).toMatchObject({ reused: true })
  await browsers.open({ url: 'c.org' })
  await browsers.open({ url: 'd.org', slotId: 2, addAsTab: true })
  expect(told).toEqual(['1 navigate https://c.org/', '2 tab-add https://d.org/'])
  expect(browsers.source(1)?.browserUrl).toBe('https://c.org/')
})

test('a page that somebody sees stays: others open in the other browser, or not at all', async () => {
  const { browsers, told, shown } = playBrowsers()
  await later(browsers.open({ url: 'a.org' }))
  await later(browsers.open({ url: 'b.org' }))
  const [first, second] = [1, 2].map((browserSlot) => ({ browserSlot, browserUrl: browsers.source(browserSlot)!.browserUrl }))
  shown.push(first!)
  told.length = 0
  await browsers.open({ url: 'c.org' })
  // It was added with the first browser, which is on air with another page.
  const moved = { browserSlot: 1, browserUrl: 'https://d.org/' }
  await browsers.open({ url: moved.browserUrl, slotId: 1, reuse: true })
  expect([told, browsers.slotOf(moved)]).toEqual([['2 navigate https://c.org/', '2 navigate https://d.org/'], 2])
  // It stays there, also when its own browser is free again.
  shown.length = 0
  expect(await browsers.open({ url: moved.browserUrl, slotId: 1, reuse: true })).toMatchObject({ source: { browserSlot: 2 } })

  shown.push(first!, moved)
  for (const wish of [{ url: 'e.org' }, { url: 'a.org' }, { url: second!.browserUrl, slotId: 2, reuse: true }])
    await expect(browsers.open(wish)).rejects.toMatchObject({ code: 'MANAGED_BROWSERS_SHOWN' })
  expect(told).toHaveLength(2)
})

test('two pages that began at the same address keep a browser each, also when one comes back alone', async () => {
  const { browsers, children } = playBrowsers()
  const slotsOf = async (...slotIds: readonly number[]) => {
    const opened = await later(Promise.all(slotIds.map((slotId) => browsers.open({ url: 'a.org', slotId, reuse: true }))))
    return opened.map(({ source }) => source.browserSlot)
  }
  expect(await slotsOf(1, 2)).toEqual([1, 2])
  children[1]!.ended = true
  children[1]!.emit('exit')
  expect(await slotsOf(2)).toEqual([2])
})

test('the picture of a page is taken once it is there, and none of the page that took its place', async () => {
  const { browsers, children } = playBrowsers()
  await later(browsers.open({ url: 'a.org' }))
  const load = (url: string) => children[0]!.emit('message', { type: 'loaded', url })
  load('https://a.org/')
  let seen = 'a'
  const pages = createBrowserPages({
    browsers: () => browsers,
    catalog: { list: vi.fn(), thumbnail: vi.fn() },
    snapshot: async () => seen,
  })
  const look = (browserUrl: string, live = false) => pages.thumbnail({ browserSlot: 1, browserUrl, live })
  expect(await look('https://a.org/')).toBe('a')

  const late = look('https://a.org/')
  await browsers.open({ url: 'b.org', slotId: 1 })
  const next = look('https://b.org/')
  expect([await late, await look('https://b.org/', true)]).toEqual(['', ''])
  seen = 'b'
  load('https://b.org/')
  expect([await next, await look('https://b.org/', true), await look('https://a.org/')]).toEqual(['b', 'b', ''])
})

test('the audience waits until a page has arrived, but not for all that it goes on loading', async () => {
  const { browsers, children } = playBrowsers()
  await later(browsers.open({ url: 'a.org' }))
  const seen = vi.fn()
  void browsers.arriving(1)?.then(seen)
  await vi.advanceTimersByTimeAsync(3000)
  children[0]!.emit('message', { type: 'arrived', url: 'https://a.org/' })
  await vi.advanceTimersByTimeAsync(1400)
  expect(seen).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(100)
  expect(seen).toHaveBeenCalled()
})

test('other layers wait for no server that says nothing, unless the page before would be seen beside them', async () => {
  const { browsers } = playBrowsers()
  await later(browsers.open({ url: 'a.org' }))
  expect(browsers.arriving(1, true)).toBeUndefined()
  await browsers.open({ url: 'b.org', slotId: 1 })
  expect(browsers.arriving(1, true)).toBeInstanceOf(Promise)
})

test('a closed browser starts anew, also when it is wanted while it closes', async () => {
  const { browsers, children } = playBrowsers()
  await later(browsers.open({ url: 'a.org' }))
  const closing = browsers.close(1)
  await later(browsers.open({ url: 'a.org', slotId: 1, reuse: true }))
  expect([await closing, children.length]).toEqual([{ ok: true, closed: true }, 2])
  children[1]!.ended = true
  children[1]!.emit('exit')
  expect([browsers.source(1), browsers.openSlots(), browsers.tell(1, { type: 'reload' })]).toEqual([undefined, [], false])
  expect(await browsers.close(1)).toEqual({ ok: true, closed: false })
})

test.each([
  [{ mute: true }, 15_100, 'Браузер не запустился.'],
  [{ blind: true }, 12_600, 'Окно браузера не появилось в списке источников.'],
])('a browser whose window nobody sees is given up, and nothing of it stays: %j', async (played, limit, message) => {
  const { browsers } = playBrowsers(played)
  await expect(later(browsers.open({ url: 'a.org' }), limit)).rejects.toThrow(message)
  expect(browsers.openSlots()).toEqual([])
})

test.each([
  [['shutdown'], 3_100, 'closed'],
  [['shutdown', 'SIGTERM'], 3_900, 'closed'],
  [['shutdown', 'SIGTERM', 'SIGKILL'], 4_500, 'MANAGED_BROWSER_SHUTDOWN_TIMEOUT'],
])('one that ignores %j is done with after %i ms: %s', async (deaf, limit, outcome) => {
  const { browsers } = playBrowsers({ deaf })
  await later(browsers.open({ url: 'a.org' }))
  let now = 'still open'
  browsers.close(1).then(
    () => (now = 'closed'),
    (error: Error) => (now = error.message),
  )
  await vi.advanceTimersByTimeAsync(limit)
  expect(now).toBe(outcome)
})
