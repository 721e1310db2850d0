import { afterAll, beforeAll, expect, it } from 'vitest'
import type { PageLink } from '../page/page-link.ts'
import { type TestPages, startTestPages } from './test-pages.ts'

declare const link: PageLink

let pages: TestPages
beforeAll(async () => {
  pages = await startTestPages()
}, 30_000)
afterAll(() => pages.dispose())

it('answers requests with structured copies and the sender of the connection', async () => {
  const { channels } = pages.server
  channels.handle('echo', (sender, ...args) => [sender.page.id, sender.mainFrame, ...args])
  const page = await pages.openPage({ pageArguments: ['--a=1'], environment: { trace: true } })
  const result = await page.run(async () => {
    const [id, mainFrame, value, second] = (await link.invoke(
      'echo',
      { absent: undefined, nan: NaN, big: 2n ** 80n, bytes: new Float32Array([1, 2]) },
      'two',
    )) as [number, boolean, { absent: undefined; nan: number; big: bigint; bytes: Float32Array }, string]
    return [
      id,
      mainFrame,
      'absent' in value,
      String(value.nan),
      String(value.big),
      value.bytes instanceof Float32Array && value.bytes[1],
      second,
      link.pageArguments,
      link.environment,
      crossOriginIsolated,
      '__studioSecret' in window,
    ]
  })
  expect(result).toEqual([page.id, true, true, 'NaN', String(2n ** 80n), 2, 'two', ['--a=1'], { trace: true }, true, false])
})
