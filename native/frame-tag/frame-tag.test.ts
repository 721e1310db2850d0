import { expect, test } from 'vitest'
import { compositionTagPixels } from '#contracts/frame/composition-tag.ts'
import { loadOutputView } from '../output-view/index.ts'
import { pngOf, type Colour } from '../tests/pictures.ts'
import { loadFrameTagReader } from './index.ts'

const view = loadOutputView()
const { readTag } = loadFrameTagReader()

function surfaceWith(strip: (x: number) => Colour) {
  const png = pngOf(140, 4, (x, y) => (y === 2 ? strip(x) : [90, 90, 90, 255]))
  return view.acquireFrameProviderSharedTexture(view.createStaticImageFrameProvider(png, 140, 4))!.textureInfo.handle
}

test.each([0n, 1n, 17n, 2n ** 53n + 1n, 2n ** 64n - 1n])('reads the tag %s back', async (tag) => {
  const pixels = compositionTagPixels(tag)
  const surface = surfaceWith((x) => [pixels[x * 4] ?? 0, pixels[x * 4 + 1] ?? 0, pixels[x * 4 + 2] ?? 0, 255])
  expect(await readTag(surface, 0, 2)).toEqual({ token: String(tag) })
  for (const [x, y] of [
    [0, 1],
    [100, 2],
    [0, 4],
  ] as const)
    await expect(readTag(surface, x, y)).rejects.toMatchObject({ code: 'GPU_FRAME_TAG_INVALID' })
})

test.each<Colour>([
  [0, 0, 0, 0],
  [255, 255, 255, 255],
])('a row of one colour is no tag', async (...colour) => {
  await expect(
    readTag(
      surfaceWith(() => colour),
      0,
      2,
    ),
  ).rejects.toMatchObject({ code: 'GPU_FRAME_TAG_INVALID' })
})
