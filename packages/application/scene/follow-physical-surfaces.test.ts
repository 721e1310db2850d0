import { expect, test } from 'vitest'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import { followPhysicalSurfaces } from './follow-physical-surfaces.ts'

test('a service hears what arrives on an output, and before that what leaves', () => {
  const heard: unknown[] = []
  const follow = followPhysicalSurfaces({
    commitPhysicalSurface: (surface, materialId, _, isAnew) => heard.push([isAnew ? 'shows anew' : 'shows', surface, materialId]),
    releasePhysicalSurface: (surface, materialId) => heard.push(['leaves', surface, materialId]),
  })
  const shows = (materialId: string) => ({ materialId }) as ScenePresentation
  const tell = (event: object, preview: ScenePresentation | null, program: ScenePresentation | null) =>
    follow('physical-1', event as SceneEvent, { preview, program, previewRevision: 1, programRevision: 1 })

  tell({ type: 'scene.preview.changed.v1' }, shows('a'), null)
  tell({ type: 'scene.program.committed.v1' }, null, shows('a'))
  tell({ type: 'scene.surface.refreshed.v1', surface: 'program' }, null, shows('a'))
  tell({ type: 'scene.program.committed.v1', stages: ['program'], refreshedMaterialId: 'a' }, null, shows('a'))
  tell({ type: 'scene.surface.refreshed.v1', surface: 'preview' }, shows('b'), shows('a'))
  expect(heard).toEqual([
    ['shows', 'physical-1-preview', 'a'],
    ['leaves', 'physical-1-preview', 'a'],
    ['shows', 'physical-1-preview', null],
    ['shows', 'physical-1', 'a'],
    ['shows anew', 'physical-1', 'a'],
    ['shows anew', 'physical-1', 'a'],
    ['shows', 'physical-1-preview', 'b'],
  ])
})
