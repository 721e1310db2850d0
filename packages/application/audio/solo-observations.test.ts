import { expect, test } from 'vitest'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createSoloObservations } from './solo-observations.ts'

test('what a page listened to is let go when the page is gone, also what was only just beginning', async () => {
  const material = { id: 'm', kind: 'capture', source: { captureKind: 'browser', browserSlot: 1 } }
  const held = new Set<number>()
  let last = 0
  const observations = createSoloObservations({
    audio: {
      async acquireObservation() {
        const id = ++last
        held.add(id)
        return { sourceId: `source ${id}`, audioObservationId: '', resourceLease: { release: () => void held.delete(id) } }
      },
    },
    project: { snapshot: () => ({ workspace: { materials: [material] } }) as unknown as ProjectDocument, sessionToken: () => 1 },
    findWindow: async () => 5,
    windowOwner: async () => ({ pid: 7, bundleId: '', name: 'Browser' }),
  })
  const listen = () => observations.handle({ action: 'start', requestId: crypto.randomUUID(), materialId: 'm' })
  expect(await listen()).toEqual({ sourceId: 'source 1' })
  const beginning = listen()
  observations.letAllGo()
  await expect(beginning).rejects.toThrow()
  expect(held.size).toBe(0)
})
