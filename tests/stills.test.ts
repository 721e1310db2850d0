import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { loadOutputView } from '#native/output-view/index.ts'
import { createProcesses } from '#platform/processes/processes.ts'
import { createPictureReader, type PictureReader } from '../apps/desktop/adapters/frame/picture-reader.ts'
import { createStillPictures, type StillPictures } from '../apps/desktop/adapters/frame/still-pictures.ts'
import { pictureOf } from '#native/tests/pictures.ts'

const view = loadOutputView()
const processes = createProcesses()
let folder = ''
let reader: PictureReader
let stills: StillPictures
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'stills-'))
  const script = join(process.cwd(), 'build/main/still-worker.js')
  reader = createPictureReader(() => processes.processes.fork(script, { displayName: 'stills' }))
  stills = createStillPictures({ view, reader })
})
afterAll(async () => {
  await stills.dispose()
  reader.dispose()
  processes.dispose()
  await rm(folder, { recursive: true, force: true })
})

test('a photo comes upright and no larger than needed, a logo with what shines through it', async () => {
  const photo = join(folder, 'photo.jpg')
  const sky = { create: { width: 400, height: 200, channels: 3, background: '#0000ff' } } as const
  // A camera that was held upright says so.
  await sharp(sky).withMetadata({ orientation: 6 }).jpeg().toFile(photo)
  const logo = join(folder, 'logo.png')
  const glass = { create: { width: 100, height: 50, channels: 4, background: { r: 255, g: 0, b: 0, alpha: 0.5 } } } as const
  await sharp(glass).png().toFile(logo)

  const look = async (path: string) => {
    const { provider, close } = await stills.open({ path, width: 160, height: 90, fills: false })
    const texture = view.acquireFrameProviderSharedTexture(provider)!
    const { codedSize } = texture.textureInfo
    const colour = pictureOf(texture.textureInfo).at(10, 10)
    texture.release()
    await close()
    return { ...codedSize, colour }
  }
  expect(await look(photo)).toMatchObject({ width: 45, height: 90, colour: [0, 0, 254, 255] })
  expect(await look(logo)).toMatchObject({ width: 100, height: 50, colour: [128, 0, 0, 128] })
})

test('a file that is no picture is refused, and the next one is read', async () => {
  const wish = { width: 160, height: 90, fills: false }
  await expect(stills.open({ ...wish, path: join(process.cwd(), 'package.json') })).rejects.toThrow()
  const { close } = await stills.open({ ...wish, path: join(folder, 'logo.png') })
  await close()
})

test('a stage gets a small copy of a large photo, and small pictures as they are', async () => {
  const photo = join(folder, 'large.jpg')
  const sky = { create: { width: 4000, height: 3000, channels: 3, background: '#0000ff' } } as const
  await sharp(sky).withMetadata({ orientation: 6 }).jpeg().toFile(photo)
  const copy = await reader.read('copy', { path: photo })
  expect(await sharp(copy!).metadata()).toMatchObject({ format: 'jpeg', width: 1600, height: 2133 })
  expect(await reader.read('copy', { path: join(folder, 'logo.png') })).toBeNull()
})
