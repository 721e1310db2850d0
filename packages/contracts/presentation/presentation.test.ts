import { expect, test } from 'vitest'
import {
  createMaterialSurfaceStates,
  isLiveMaterialSurface,
  isPreviewMaterialSurface,
  MATERIAL_SURFACES,
} from './material-surfaces.ts'
import { pageTransition } from './page-transition.ts'
import { validateFitMode, validateSurfaceId, validateViewport } from './presentation-surface.ts'

test('every place is either live or a preview', () => {
  const live = ['program', 'stream-program', 'physical-1', 'physical-2', 'physical-3', 'physical-4']
  expect(MATERIAL_SURFACES).toHaveLength(12)
  expect(MATERIAL_SURFACES.filter(isLiveMaterialSurface)).toEqual(live)
  expect(MATERIAL_SURFACES.filter((name) => !isPreviewMaterialSurface(name))).toEqual(live)
  for (const other of ['physical-5', 'physical-5-preview', 'Program', '', null, ['program']])
    expect([isLiveMaterialSurface(other), isPreviewMaterialSurface(other)]).toEqual([false, false])
  expect(Object.entries(createMaterialSurfaceStates((name) => name))).toEqual(MATERIAL_SURFACES.map((name) => [name, name]))
})

test('a viewport keeps its size only', () => {
  expect(validateViewport({ width: 1280, height: 720, dpr: 2 })).toStrictEqual({ width: 1280, height: 720 })
})

const viewportRefusal = (viewport: unknown) => ({
  name: 'PresentationSurfaceContractError',
  code: 'SURFACE_VIEWPORT_INVALID',
  message: 'Размер области отображения должен быть положительным.',
  details: { viewport },
})

test.each<[(value: unknown) => unknown, unknown, object]>([
  [
    validateSurfaceId,
    'program',
    { code: 'SURFACE_ID_INVALID', message: 'Неизвестная область отображения.', details: { surfaceId: 'program' } },
  ],
  [validateFitMode, 'fill', { code: 'SURFACE_FIT_INVALID', message: 'Неизвестный режим отображения.', details: { fit: 'fill' } }],
  ...[undefined, null, {}, { width: 0, height: 720 }, { width: 1280, height: Infinity }, { width: '1280', height: 720 }].map(
    (viewport): [typeof validateViewport, unknown, object] => [validateViewport, viewport, viewportRefusal(viewport)],
  ),
])('%o refuses %j', (validate, value, refusal) => {
  expect(() => validate(value)).toThrow(expect.objectContaining(refusal))
})

test.each([
  [undefined, 'cut', 0],
  [{ transitionType: 'wipe' }, 'wipe-left', 500],
  [{ transitionType: 'slide', transitionDurationMs: null }, 'wipe-left', 500],
  [{ transitionType: 'fade', transitionDurationMs: 'abc' }, 'fade-black', 500],
  [{ transitionType: 'dissolve', transitionDurationMs: 20_000 }, 'dissolve', 10_000],
  [{ transitionType: 'zoom', transitionDurationMs: '-1' }, 'zoom', 0],
  [{ transitionType: 'cut', transitionDurationMs: 900 }, 'cut', 0],
  [{ transitionType: 'iris', transitionDurationMs: 900 }, 'cut', 0],
  [{ transitionType: 'toString' }, 'cut', 0],
])('%j turns pages by %s in %s ms', (settings, type, durationMs) => {
  expect(pageTransition(settings)).toEqual({ type, durationMs })
})
