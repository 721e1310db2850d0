import { expect, test, vi } from 'vitest'
import type { SceneRemovalEvent } from '#contracts/scene/scene-event.ts'
import { createCoordinatedMaterialRemoval } from './coordinated-material-removal.ts'

function create() {
  let stream = { revision: 1, shows: 'a' as string | null }
  let session = 1
  const restore = vi.fn(async (scene: typeof stream) => void (stream = { ...scene, revision: stream.revision + 1 }))
  const removeMaterials = vi.fn(async (_ids: readonly string[]) => ({ type: 'scene.catalog.changed.v1' }) as SceneRemovalEvent)
  const removal = createCoordinatedMaterialRemoval({
    streamScene: {
      snapshot: () => stream,
      async removeMaterials(ids) {
        if (stream.shows && ids.includes(stream.shows)) stream = { revision: stream.revision + 1, shows: null }
      },
      restore,
    },
    studioScene: { removeMaterials },
    getProjectSession: () => session,
  })
  return {
    removal,
    restore,
    studio: removeMaterials,
    openAnother: () => (session += 1),
    changeStream: () => (stream = { revision: stream.revision + 1, shows: 'b' }),
  }
}

test('what the studio refuses comes back to the stream, in the project too', async () => {
  const { removal, studio, restore } = create()
  studio.mockRejectedValueOnce(new Error('refused'))
  await expect(removal.removeMaterial('a')).rejects.toThrow('refused')
  expect(restore).toHaveBeenCalledExactlyOnceWith({ revision: 1, shows: 'a' }, { store: true })
})

test.each([
  ['the stream did not show it', 'x', () => {}],
  ['the stream has moved on', 'a', ({ changeStream }: ReturnType<typeof create>) => void changeStream()],
  ['another project is open', 'a', ({ openAnother }: ReturnType<typeof create>) => void openAnother()],
])('nothing comes back when %s', async (_case, materialId, meanwhile) => {
  const all = create()
  all.studio.mockImplementationOnce(async () => {
    meanwhile(all)
    throw new Error('refused')
  })
  await expect(all.removal.removeMaterial(materialId)).rejects.toThrow('refused')
  expect(all.restore).not.toHaveBeenCalled()
})

test('removals take turns, and none reaches another project', async () => {
  const { removal, studio, openAnother } = create()
  studio.mockImplementationOnce(async () => {
    openAnother()
    throw new Error('refused')
  })
  const first = removal.removeMaterial('x')
  const second = removal.removeMaterial('y')
  await expect(first).rejects.toThrow('refused')
  await expect(second).rejects.toThrow('MATERIAL_REMOVAL_PROJECT_REPLACED')
  expect(studio).toHaveBeenCalledOnce()
})
