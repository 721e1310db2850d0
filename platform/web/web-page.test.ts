import { expect, test, vi } from 'vitest'
import type { HostedWindow } from '../browser/browser-host.ts'
import { createWebPage } from './web-page.ts'

vi.mock('node:timers/promises', () => ({
  setTimeout: (limit: number, value: unknown) => new Promise((resolve) => setTimeout(resolve, limit, value)),
}))

test('a slow page stays away once another one was asked for, also if the page before them hung meanwhile', async () => {
  vi.useFakeTimers()
  const asked: string[] = []
  let hangs = false
  const session = {
    on: () => () => {},
    async send(method: string, { url = '' } = {}) {
      if (url) asked.push(url)
      return url === 'slow' || (hangs && method === 'Runtime.evaluate') ? new Promise(() => {}) : {}
    },
  }
  const window = { session, browser: session, gone: new Promise(() => {}) } as unknown as HostedWindow
  const page = await createWebPage({ window, news: { changed() {}, fullScreen() {}, closed() {} }, windowRefused() {} })
  await page.load('first')
  void page.load('slow')
  await vi.advanceTimersByTimeAsync(1_000)
  hangs = true
  await vi.advanceTimersByTimeAsync(2_000)
  hangs = false
  await page.load('next')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(asked).toEqual(['first', 'slow', 'next'])
  vi.useRealTimers()
})
