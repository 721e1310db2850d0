import { expect, test, vi } from 'vitest'
import type { Page, StudioWindow } from '../shell.ts'
import { createWindowSurfaces } from './window-surfaces.ts'

const page = { id: 1, zoomFactor: () => 1, send: () => {}, on: () => () => {} } as Partial<Page> as Page
const place = { x: 0, y: 0, width: 640, height: 360 }
const window = { page, nativeHandle: () => 7n, contentBounds: () => place } as Partial<StudioWindow> as StudioWindow

test('a surface shows its provider at once when its file is there already', () => {
  const show = vi.fn()
  const surfaces = createWindowSurfaces({
    channels: { on: () => () => {} },
    files: {
      follow(_page, _road, opened) {
        opened('/left/by/an/earlier/surface')
        return () => {}
      },
    },
    frames: { openSurface: () => ({ show, painted: () => 0, close: () => {} }) },
    windows: () => [window],
  })
  const bound = surfaces.bindFrameProviderSurface('program', 7n, place, 'provider')
  expect(bound.ok).toBe(true)
  expect(show).toHaveBeenCalledWith('provider', expect.objectContaining({ framesPerSecond: 60 }))
})
