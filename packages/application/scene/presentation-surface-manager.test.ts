import { expect, test } from 'vitest'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { createPresentationSurfaceManager } from './presentation-surface-manager.ts'

const { prepare } = createPresentationSurfaceManager()
const source = (presentation: MaterialPresentation) => ({ materialId: 'm', presentation })

test.each<[MaterialPresentation, string]>([
  [{ kind: 'image', url: 'u', settings: { fit: 'cover' } }, 'cover'],
  [{ kind: 'image', url: 'u' }, 'contain'],
  [{ kind: 'pptx', url: '', captureId: 'c' }, 'contain'],
  [{ kind: 'composition' }, 'contain'],
])('%j is shown with fit %s', (presentation, fit) => {
  expect(prepare(source(presentation), 3, 'program')).toStrictEqual({
    revision: 3,
    materialId: 'm',
    presentation: { settings: {}, ...presentation, materialId: 'm', surfaceId: 'studio-program', fit, clip: true },
  })
})

test.each<[MaterialPresentation, 'program' | 'physical-1', string]>([
  [{ kind: 'capture', captureId: '' }, 'program', 'SCENE_SURFACE_PREPARE_FAILED'],
  [{ kind: 'image', url: 'u', settings: { fit: 'fill' } }, 'program', 'SURFACE_FIT_INVALID'],
  [{ kind: 'image', url: 'u' }, 'physical-1', 'SURFACE_ID_INVALID'],
])('%j on %s is refused: %s', (presentation, surface, code) => {
  expect(() => prepare(source(presentation), 1, surface as 'program')).toThrow(expect.objectContaining({ code }))
})
