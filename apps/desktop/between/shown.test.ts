import { expect, test, vi } from 'vitest'
import { createPlayedDesk } from './played-desk.ts'

/** Lets time go by until the work is done. */
async function settled<Result>(work: Promise<Result>): Promise<Result> {
  let isOver = false
  void work.finally(() => (isOver = true)).catch(() => {})
  while (!isOver) await vi.advanceTimersByTimeAsync(10)
  return work
}

test('what is taken is on air', async () => {
  vi.useFakeTimers()
  const { bridge, root, screens, close } = await settled(createPlayedDesk())
  bridge.sceneAudio.subscribe((transaction: object) => bridge.sceneAudio.acknowledge({ ...transaction, ok: true }))
  await settled(bridge.lifecycle.rendererReady())
  const { material } = await settled(root.need('pdfs').importPdf({ location: '/doc5.pdf', catalogScope: 'studio' }))
  await settled(root.need('mainScene').assignPreview(material.id))
  await settled(root.need('mainScene').take())
  expect(screens.get('main')?.picture()).toMatchObject({ kind: 'pdf', page: 1, pageCount: 5 })
  await settled(close())
  vi.useRealTimers()
})
