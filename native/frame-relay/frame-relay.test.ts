import { expect, test } from 'vitest'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import { loadOutputView } from '../output-view/index.ts'
import { pictureOf, pngOf } from '../tests/pictures.ts'
import { loadFrameRelay } from './index.ts'

const view = loadOutputView()
const relays = loadFrameRelay()

/** Red tells the column, green the row. */
const still = (width: number, height: number, blue = 0) =>
  view.createStaticImageFrameProvider(
    pngOf(width, height, (x, y) => [x, y, blue, 255]),
    width,
    height,
  )
const texture = (handle: string): FrameTexture => view.acquireFrameProviderSharedTexture(handle)!

test('a relay copies the visible part, the right way up', async () => {
  const source = texture(still(200, 102))
  const relay = relays.create()
  const textureInfo = { ...source.textureInfo, visibleRect: { x: 10, y: 20, width: 100, height: 80 } }
  await relay.copy({ textureInfo, topDown: true })
  const upright = texture(relay.handle)
  expect(upright.textureInfo.codedSize).toEqual({ width: 100, height: 80 })
  expect([pictureOf(upright.textureInfo).at(0, 0), pictureOf(upright.textureInfo).at(99, 79)]).toEqual([
    [10, 20, 0, 255],
    [109, 99, 0, 255],
  ])

  // The same picture again is a new frame, without a new copy.
  await relay.copy({ textureInfo, topDown: true })
  const again = texture(relay.handle)
  expect(again.generation).toBe(upright.generation + 1)
  expect(again.textureInfo.handle).toEqual(upright.textureInfo.handle)

  await relay.copy({ textureInfo, topDown: false })
  expect(pictureOf(texture(relay.handle).textureInfo).at(0, 0)).toEqual([10, 99, 0, 255])
  relay.dispose()
  await expect(relay.copy({ textureInfo })).rejects.toMatchObject({ code: 'FRAME_RELAY_CLOSED' })
})

test('a relay whose readers hold every slot is busy until one lets go', async () => {
  const relay = relays.create()
  const held: FrameTexture[] = []
  let failure: unknown
  for (let blue = 0; !failure && blue < 50; blue++) {
    const source = texture(still(16, 16, blue))
    failure = await relay.copy({ textureInfo: source.textureInfo }).then(
      () => void held.push(texture(relay.handle)),
      (error: unknown) => error,
    )
    source.release()
  }
  expect(String(failure)).toContain('FRAME_RELAY_READERS_BUSY')
  expect(held.length).toBeGreaterThanOrEqual(5)
  const { textureInfo } = texture(still(16, 16, 99))
  await expect(relay.copy({ textureInfo })).rejects.toThrow('FRAME_RELAY_READERS_BUSY')
  held[0]?.release()
  held[0]?.release()
  await relay.copy({ textureInfo })
  expect(pictureOf(held[1]!.textureInfo).at(0, 0)).toEqual([0, 0, 1, 255])
})

test('a thumbnail keeps the proportions, a borrowed relay lends the source itself', async () => {
  const source = texture(still(1280, 800))
  const thumbnail = relays.createThumbnail()
  await thumbnail.copy(source)
  expect(texture(thumbnail.handle).textureInfo.codedSize).toEqual({ width: 576, height: 360 })

  const borrowed = relays.createBorrowed()
  await borrowed.copy(source)
  expect(texture(borrowed.handle).textureInfo.handle).toEqual(source.textureInfo.handle)
})

test('textures that name nothing are refused', async () => {
  const { textureInfo } = texture(still(32, 32))
  const relay = relays.create()
  const refused = [
    { ...textureInfo, handle: { ...textureInfo.handle, content: 77 } },
    { ...textureInfo, handle: { ...textureInfo.handle, slot: 400 } },
    { ...textureInfo, handle: { ...textureInfo.handle, provider: '../../etc/passwd' } },
    { ...textureInfo, visibleRect: { x: 20, y: 0, width: 20, height: 10 } },
  ]
  for (const info of refused) await expect(relay.copy({ textureInfo: info })).rejects.toThrow()
})
