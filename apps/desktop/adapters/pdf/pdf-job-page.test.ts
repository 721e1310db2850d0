import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { PdfJobRequest } from '#contracts/pdf/pdf-job.ts'
import { createPdfJobPage } from './pdf-job-page.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('a page that takes over opens all documents again, but first the one that somebody waits for', async () => {
  const asked: string[] = []
  let answer: (sender: object, answer: object) => void = () => {}
  const on = () => () => {}
  function createWindow() {
    const page = {
      on,
      load: async () => {},
      send(_channel: string, { id, name, args: [documentId] }: PdfJobRequest) {
        asked.push(`${name} ${documentId}`)
        setTimeout(() => answer({ page, mainFrame: true }, { id, ok: true, result: {} }), 10)
      },
    }
    return { page, on, isDestroyed: () => false, destroy() {} } as never
  }
  const channels = { on: (_channel: string, listener: never) => ((answer = listener), on) }
  const jobs = createPdfJobPage({ channels, createWindow, serveDocuments: on })
  for (const documentId of ['a', 'b', 'c']) void jobs.open(documentId)
  for (let page = 1; page <= 24; page++) void jobs.render('a', page, 1, 1)
  await vi.advanceTimersByTimeAsync(27 * 10 + 1_005)

  const turned = jobs.render('c', 1, 1, 1)
  await vi.advanceTimersByTimeAsync(100)
  await turned
  expect(asked.slice(27)).toEqual(['open a', 'open c', 'render c', 'open b'])
})
