import { createHash } from 'node:crypto'
import { mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { expect, onTestFinished, test } from 'vitest'
import { createOverlayAssetStore } from './overlay-asset-store.ts'

const drawPicture = (width = 4) =>
  sharp({ create: { width, height: 4, channels: 3, background: 'red' } })
    .png()
    .toBuffer()
const dataUrl = (bytes: Buffer, type = 'png') => `data:image/${type};base64,${bytes.toString('base64')}`

async function openStore() {
  const folder = await mkdtemp(join(tmpdir(), 'overlay-assets-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const directory = join(folder, 'assets')
  const page = join(folder, 'page.png')
  await writeFile(page, await drawPicture())
  const store = createOverlayAssetStore({
    directory,
    readPhoto: async (path) => (path === '/phone.HEIC' ? readFile(page) : undefined),
    getPdfFrame: async (materialId, number) => (materialId === 'a b' && number === 1 ? { runtimeLocation: page } : {}),
  })
  return { ...store, directory }
}

test('a picture given by value, of a document or by a phone becomes one private file named by its content', async () => {
  const { prepare, directory } = await openStore()
  const bytes = await drawPicture()
  const id = createHash('sha256').update(bytes).digest('hex')
  const overlay = { kind: 'image', name: 'a', sourceUrl: dataUrl(bytes) }
  const prepared = await prepare(overlay)
  const location = join(directory, `${id}.png`)
  const source = { uri: `external-file:overlay-asset-${id}`, lastKnownPath: location, assetId: id, assetExtension: '.png' }
  expect(prepared).toEqual({ kind: 'image', name: 'a', sourceUrl: '', source })
  expect((await stat(location)).mode & 0o777).toBe(0o600)

  // A damaged file is written anew.
  await writeFile(location, 'x'.repeat(bytes.length))
  expect(await prepare({ sourceUrl: 'lyr-pdf://frame/a%20b/1' })).toMatchObject({ source })
  expect(await prepare({ sourceUrl: '', source: '/phone.HEIC' })).toMatchObject({ source })
  expect(await readFile(location)).toEqual(bytes)
  expect(await readdir(directory)).toEqual([`${id}.png`])
  expect(await prepare({ sourceUrl: '', source: '/a.png' })).toEqual({ sourceUrl: '', source: '/a.png' })
})

test.each([
  ['data:image/bmp;base64,AAAA', 'OVERLAY_DATA_IMAGE_INVALID'],
  ['data:image/png;base64,<svg>', 'OVERLAY_DATA_IMAGE_INVALID'],
  ['lyr-pdf://frame/a', 'OVERLAY_PDF_REFERENCE_INVALID'],
  ['lyr-pdf://else/a/1', 'OVERLAY_PDF_REFERENCE_INVALID'],
  ['lyr-pdf://frame/a/2', 'OVERLAY_PDF_NOT_READY'],
])('%s is refused', async (sourceUrl, code) => {
  const { prepare } = await openStore()
  await expect(prepare({ sourceUrl })).rejects.toMatchObject({ code })
})

test('a link in the place of a picture is not followed', async () => {
  const { prepare, directory } = await openStore()
  const [first, second] = [await drawPicture(), await drawPicture(5)]
  await prepare({ sourceUrl: dataUrl(first) })
  await symlink('/etc/hostname', join(directory, `${createHash('sha256').update(second).digest('hex')}.png`))
  await expect(prepare({ sourceUrl: dataUrl(second) })).rejects.toMatchObject({ code: 'OVERLAY_ASSET_SYMLINK_FORBIDDEN' })
})
