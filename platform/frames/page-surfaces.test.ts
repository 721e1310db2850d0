import { expect, test } from 'vitest'
import { shapeWithHoles } from './page-surfaces.ts'

const bounds = { x: 100, y: 50, width: 320, height: 180 }

test('only what lies over a live picture is cut out of it', () => {
  const notice = { x: 10, y: 600, width: 400, height: 90 }
  const menu = { x: 300, y: 0, width: 200, height: 80 }
  expect(shapeWithHoles({ bounds, occlusions: [notice] })).toBe('')
  const shape = 'path(evenodd, "M-1 -1H321V181H-1zM200 -1H321V30H200z")'
  expect(shapeWithHoles({ bounds, occlusions: [notice, menu] })).toBe(shape)
})
