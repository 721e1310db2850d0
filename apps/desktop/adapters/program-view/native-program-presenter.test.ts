/*
 * Drives a real presenter over fake surfaces that record which provider is visible, and follows it
 * through a change of program.
 */
import { expect, test } from 'vitest'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { StudioWindow, WindowSurfaces } from '#platform/shell.ts'
import { createNativeProgramPresenter } from './native-program-presenter.ts'

test('the picture of one program never stands for another that has shown nothing yet', () => {
  let shown = 'nothing'
  let provider = ''
  const ok = { ok: true }
  const surfaces = {
    // Binding alone shows nothing; the provider noted here counts as seen once the surface is made
    // visible.
    bindFrameProviderSurface: (_id: string, _window: bigint, _place: object, given: string) => ((provider = given), ok),
    setFrameProviderSurfaceTransform: () => ok,
    setKeyedNativeSurfaceOcclusions: () => ok,
    setKeyedNativeSurfaceVisible: (_id: string, visible: boolean) => ((shown = visible ? provider : 'nothing'), ok),
  }
  const window = { isDestroyed: () => false, nativeHandle: () => 1n, page: { send() {} } }
  const view = createNativeProgramPresenter({
    window: window as unknown as StudioWindow,
    surfaces: surfaces as unknown as WindowSurfaces,
    frameProvider: 'main',
  })
  const frame = { metadata: { sceneRevision: 1, token: 1 } as unknown as FinalFrameMetadata }
  view.setLayout({ visible: true, bounds: { x: 0, y: 0, width: 160, height: 90 }, transform: {}, occlusions: [] })
  view.consume(frame)
  const seen = [shown]
  // Setting 'main' again keeps its picture, while 'physical-1' clears the remembered frame and so
  // hides the surface.
  for (const next of ['main', 'physical-1']) {
    view.setFrameProvider(next)
    seen.push(shown)
  }
  // The metadata is the same as before, yet it counts as the first frame of the new provider and
  // brings the surface back.
  view.consume(frame)
  expect([...seen, shown]).toEqual(['main', 'main', 'nothing', 'physical-1'])
})
