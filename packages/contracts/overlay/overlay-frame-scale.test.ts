import { expect, test } from 'vitest'
import { normalizeOverlayDefinition } from './overlay-definition.ts'
import { overlayFrameScale, overlayFrameScalePatch } from './overlay-frame-scale.ts'

test.each([
  [{ kind: 'image', width: 56, height: 20 }, 40, { width: 100, height: 4000 / 112, scale: 112, imageFit: 'contain' }, 40],
  [{ kind: 'image', width: 50, height: 20 }, 40, { width: 100, height: 40, scale: 100 }, 40],
  [{ kind: 'video', width: 50, height: 20, x: 10 }, 80, { x: 10, width: 100, height: 40, scale: 200 }, 80],
  [{ kind: 'image', imageFit: 'fill', x: 10 }, 100, { x: 50, width: 100, height: 100, scale: 100, imageFit: 'fill' }, 100],
  [{ kind: 'capture', imageFit: 'contain' }, 100, { imageFit: 'cover' }, 100],
  [{ kind: 'image', width: 50, height: 50 }, NaN, { width: 50, height: 50, scale: 100 }, 50],
  [{ kind: 'image', width: 50, height: 50 }, '80', { width: 80, height: 80 }, 80],
  [{ kind: 'text' }, 150, { scale: 150 }, 150],
])('%j at frame scale %s', (stored, value, expected, shown) => {
  const overlay = normalizeOverlayDefinition(stored)
  const patch = overlayFrameScalePatch(overlay, value)
  expect(patch).toMatchObject(expected)
  expect(overlayFrameScale(normalizeOverlayDefinition({ ...overlay, ...patch }))).toBeCloseTo(shown)
})
