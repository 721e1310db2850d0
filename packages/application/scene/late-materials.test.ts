import { expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import { createDirectionSceneRouter } from './direction-scene-router.ts'
import { createLateMaterials } from './late-materials.ts'
import { createPlayedStudio } from './played-studio.ts'

test('a camera whose first picture came too late on a busy machine is shown all the same', async () => {
  const { scene, project, sources, sourceResolver } = createPlayedStudio()
  sources.set('a', { ms: 0, fails: true })
  await scene.restore({ previewMaterialId: null, programMaterialId: 'a' })
  sources.delete('a')
  const { resolve } = sourceResolver
  vi.spyOn(sourceResolver, 'resolve')
    .mockRejectedValueOnce(codedError('NATIVE_CAPTURE_FIRST_FRAME_TIMEOUT', 'late'))
    .mockImplementation(resolve)
  const directions = createDirectionSceneRouter({ primary: scene, createDirection: () => scene })
  createLateMaterials({ project, scenes: () => [directions] }).bringBack('a')
  await expect.poll(scene.snapshot).toMatchObject({ programMaterialId: 'a' })
})
