/*
 * Checks shaping, dragging and resizing of layers with worked numbers, percentages of the canvas
 * on one side and diagram pixels on the other.
 */
import { expect, test } from 'vitest'
import {
  COMPOSITION_WINDOW_FORMATS,
  compositionDragPosition,
  compositionResizeWindow,
  compositionWindowDimensions,
  hasCompositionWindowFormat,
  type CompositionWindowFormat,
} from './layer-geometry.ts'

const window = { x: 4, y: 8, width: 44, height: 40, panX: 0, panY: 0 }
/**
 * One percent is 9.6 pixels across and 5.4 down.
 */
const diagram = { width: 960, height: 540 }

// The longer side, 44 % of the width, is as long as 78.22 % of the height, so 9:16 gives 44 × 9 /
// 16 = 24.75 by 78.22.
test.each<[CompositionWindowFormat, object]>([
  ['full', { x: 0, y: 0, width: 100, height: 100 }],
  ['landscape', { width: 44, height: 44 }],
  ['portrait', { width: 24.75, height: 78.22 }],
  ['standard', { width: 44, height: 58.67 }],
  ['verticalStandard', { width: 33, height: 78.22 }],
  ['square', { width: 44, height: 78.22 }],
  ['ultrawide', { width: 44, height: 33.52 }],
])('the format "%s" keeps the longer side and is recognised', (format, expected) => {
  const shaped = compositionWindowDimensions(window, format)
  expect(shaped).toEqual(expected)
  const formats = Object.keys(COMPOSITION_WINDOW_FORMATS) as CompositionWindowFormat[]
  // Only "full" brings its own place; the others take the window's.
  expect(formats.filter((one) => hasCompositionWindowFormat({ ...window, ...shaped }, one))).toEqual([format])
})

// 480 of 960 pixels are 50 %, so 4 becomes 54. Windows stop at 0, pictures at -100.
test.each([
  ['window', { x: 480, y: 0 }, { x: 54, y: 8 }],
  ['window', { x: 1, y: 1 }, { x: 4.1, y: 8.2 }],
  ['window', { x: -480, y: 5400 }, { x: 0, y: 100 }],
  ['frame', { x: -480, y: 5400 }, { panX: -50, panY: 100 }],
  ['frame', { x: -9600, y: 0 }, { panX: -100, panY: 0 }],
] as const)('a %s dragged by %j lies at %j', (mode, delta, expected) => {
  expect(compositionDragPosition(mode, window, delta, diagram)).toEqual(expected)
})

// In the last case 60 + 44 passes the right edge, so the window shrinks to 40 although it is
// pulled outwards.
test.each([
  [window, { x: 100, y: 0 }, { width: 52.26, height: 47.51 }],
  [window, { x: 0, y: 0 }, { width: 44, height: 40 }],
  [window, { x: -9600, y: 0 }, { width: 1.1, height: 1 }],
  [
    { ...window, x: 60 },
    { x: 1, y: 0 },
    { width: 40, height: 36.36 },
  ],
])('the corner of %j pulled by %j gives %j', (origin, delta, expected) => {
  expect(compositionResizeWindow(origin, delta, diagram)).toEqual(expected)
})
