import { expect, test } from 'vitest'
import { calculateOutputGeometry, outputPresentationTransform, type OutputPlacement } from './output-geometry.ts'

const FULL_HD = { width: 1920, height: 1080 }

test.each<[object, OutputPlacement, object]>([
  [FULL_HD, {}, { width: 1920, height: 1080, left: 0, top: 0, scaleX: 1, scaleY: 1, rotate: 0, aspect: 16 / 9 }],
  [FULL_HD, { sceneAspect: '4:3' }, { width: 1440, height: 1080, left: 240, top: 0 }],
  [FULL_HD, { sceneAspect: '4:3', fit: 'cover' }, { width: 1920, height: 1440, left: 0, top: -180 }],
  [FULL_HD, { sceneAspect: '4:3', fit: 'stretch' }, { width: 1920, height: 1080, aspect: 4 / 3 }],
  [{ width: 1000, height: 1000 }, { sceneAspect: 'auto' }, { width: 1000, height: 1000, aspect: 1 }],
  [{ width: 1600, height: 1600 }, {}, { width: 1600, height: 900, left: 0, top: 350 }],
  [
    FULL_HD,
    { offsetX: 10, offsetY: -50, scale: 50, stretchX: 200, stretchY: 10, rotate: 90 },
    { translateX: 192, translateY: -540, scaleX: 1, scaleY: 0.05, rotate: 90 },
  ],
  [
    { width: 0, height: NaN },
    { sceneAspect: 'auto', scale: NaN, offsetX: Infinity },
    { width: 1, height: 1, scaleX: 1, translateX: 0 },
  ],
])('an output of %j with %j', (size, settings, expected) => {
  expect(calculateOutputGeometry({ ...size, settings })).toMatchObject(expected)
})

test.each(['', '4', '4:3:2', '0:3', '4:-3', 'a:b', ':', 'Infinity:1'])('the scene aspect "%s" reads as 16:9', (sceneAspect) => {
  expect(calculateOutputGeometry({ ...FULL_HD, settings: { sceneAspect } }).aspect).toBe(16 / 9)
})

test.each<[OutputPlacement, boolean, object]>([
  [{ sceneAspect: '4:3' }, false, { scale: 75, stretchX: 100, fit: 'contain', sceneAspectRatio: 16 / 9 }],
  [{ sceneAspect: '4:3', fit: 'cover' }, false, { scale: 100 }],
  [{ sceneAspect: '4:3', fit: 'stretch', scale: 80, offsetX: 5 }, false, { scale: 80, offsetX: 5 }],
  [{ scale: 80, rotate: 90, showCalibration: false }, false, { scale: 80, rotate: 90 }],
  [{ scale: 80, rotate: 90 }, true, { scale: 80, rotate: 90 }],
  [{ scale: 80, rotate: 90, showCalibration: false }, true, { scale: 100, rotate: 0 }],
])('a native presenter draws %j, for the operator: %s', (settings, operator, expected) => {
  expect(outputPresentationTransform({ ...FULL_HD, settings, operator })).toMatchObject(expected)
})
