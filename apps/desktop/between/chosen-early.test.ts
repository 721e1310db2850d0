import { expect, test } from 'vitest'
import { COMPOSITION_SAVE } from '#contracts/composition/composition-command.ts'
import { createPlayedDesk } from './played-desk.ts'

test('what is chosen while it is still being prepared comes to its stage as soon as it is ready', async () => {
  let disk: Promise<unknown> = Promise.resolve()
  const { bridge, root, close } = await createPlayedDesk({ lag: () => disk })
  bridge.sceneAudio.subscribe((transaction: object) => bridge.sceneAudio.acknowledge({ ...transaction, ok: true }))
  await bridge.lifecycle.rendererReady()
  const add = async (service: 'images' | 'videos', location: string) => {
    const payload = { location, catalogScope: 'studio' } as const
    const ready = service === 'images' ? root.need('images').importImage(payload) : root.need('videos').importMaterial(payload)
    return (await ready).material.id
  }
  const [photo, film, logo] = [
    await add('images', '/photo.png'),
    await add('videos', '/film.mp4'),
    await add('images', '/logo.png'),
  ]
  const composition = { backgroundId: photo, frameId: null, windows: [] }
  const saved = await root
    .need('compositions')
    .handle({ commandId: 'save', type: COMPOSITION_SAVE, payload: { label: 'Both', composition } })
  const both = (saved as { readonly materialId: string }).materialId
  await root.need('projectService').saveAs({ location: '/show' })

  let wakeUp = () => {}
  disk = new Promise<void>((resolve) => (wakeUp = resolve))
  const opening = root.need('projectService').open({ location: '/show' })
  await expect.poll(() => root.need('images').whenPrepared(photo) !== undefined).toBe(true)
  const directions = root.need('directionScenes')
  const chosen = [
    directions.assignPreview(photo, 'main'),
    directions.assignPreview(film, 'main'),
    directions.assignPreview(photo, 'physical-1'),
    root.need('streamScene').assignPreview({ materialId: both }),
  ]
  const removed = expect(directions.assignPreview(logo, 'physical-2')).rejects.toThrow()
  await root.need('images').removeImage({ materialId: logo })
  await removed
  wakeUp()
  expect((await Promise.allSettled(chosen)).map(({ status }) => status)).toEqual([
    'rejected',
    'fulfilled',
    'fulfilled',
    'fulfilled',
  ])
  await opening
  const shown = [directions.owner('main'), directions.owner('physical-1'), root.need('streamScene')]
  expect(shown.map((scene) => scene.snapshot().previewMaterialId)).toEqual([film, photo, both])
  await close()
})
