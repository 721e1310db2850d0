import { existsSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { pictureOf, pngOf } from '../tests/pictures.ts'
import { loadOutputView, type StillPixels } from './index.ts'

const view = loadOutputView()
const isThere = (handle: string) => existsSync(`/dev/shm/${process.env['LYR_FRAME_RUN']}/${handle}`)

test.each<[string, StillPixels]>([
  ['raw pixels', { pixels: new Uint8Array([200, 100, 0, 255, 200, 100, 0, 51]), width: 2, height: 1 }],
  ['a PNG', { png: pngOf(2, 1, (x) => [200, 100, 0, x ? 51 : 255]), width: 2, height: 1 }],
])('makes a still of %s, and frees its memory once it is released', async (_what, pixels) => {
  const still = await view.createStill(pixels)
  const texture = view.acquireFrameProviderSharedTexture(still.handle)!
  const picture = pictureOf(texture.textureInfo)
  expect([picture.at(0, 0), picture.at(1, 0)]).toEqual([
    [200, 100, 0, 255],
    [40, 20, 0, 51],
  ])
  texture.release()
  expect(isThere(still.handle)).toBe(true)
  still.release()
  still.release()
  // The thread that made it may hold it for a moment longer.
  await vi.waitFor(() => expect(isThere(still.handle)).toBe(false))
})

test('refuses pixels that are fewer than they should be', async () => {
  await expect(async () => view.createStill({ pixels: new Uint8Array(4), width: 2, height: 1 })).rejects.toThrow(TypeError)
})
