import { createHash } from 'node:crypto'
import { appendFile, mkdir, mkdtemp, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { Material, ProjectDocument, StoredOverlay } from '#contracts/project/project-document.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import type { ImageFolderLister } from './asset-batch.ts'
import { createProjectRepository } from './project-repository.ts'
import { testImageFolders } from './test-image-folders.ts'

const { writeAtomic, read } = createProjectRepository({ imageFolders: testImageFolders })

let folder: string
let file: string
let assets: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'assets-'))
  file = join(folder, 'show', 'show.lyrstudio2')
  assets = join(folder, 'show', 'show.assets')
})
afterEach(() => rm(folder, { recursive: true }))

async function media(name: string, content = name): Promise<string> {
  const path = join(folder, 'media', name)
  await mkdir(dirname(path), { recursive: true })
  await writeFile(path, content)
  return path
}

const external = (lastKnownPath: string, fields: object = {}) => ({ uri: 'external-file:1', lastKnownPath, ...fields })
const film = (id: string, path: string) => testMaterial(id, 'video', { source: external(path, { fingerprint: 'f' }) })

function project(materials: Material[], overlays: StoredOverlay[] = []): ProjectDocument {
  const document = testProject(materials)
  document.workspace.overlays = overlays
  return document
}

/** What the open project looks like after a save has told it where its files are. */
function bound(document: ProjectDocument, { fileBindings = [] }: Awaited<ReturnType<typeof writeAtomic>>): ProjectDocument {
  const open = structuredClone(document)
  for (const material of open.workspace.materials) {
    const binding = fileBindings.find(({ key }) => key === `material:${material.id}`)
    if (binding) material.source = binding.source as Material['source']
  }
  return open
}

test('media are copied once, beside the project, and found there from then on', async () => {
  const path = await media('film: 1.mp4')
  const document = project([film('a', path), film('b', path)])
  const first = await writeAtomic(file, document)

  const [batch = ''] = await readdir(assets)
  const copy = join(assets, batch, '1', 'film_ 1.mp4')
  const uri = `project-file:show.assets/${batch}/1/film_%201.mp4`
  expect(await readFile(copy, 'utf8')).toBe('film: 1.mp4')
  expect(await readdir(join(assets, batch))).toEqual(['1'])
  expect((await read(file)).workspace.materials.map(({ source }) => source)).toEqual(Array(2).fill({ uri, fingerprint: 'f' }))
  expect(first.fileBindings).toEqual(
    ['a', 'b'].map((id) => ({ key: `material:${id}`, source: { uri, fingerprint: 'f', lastKnownPath: copy } })),
  )
  expect(document.workspace.materials[0]?.source.lastKnownPath).toBe(path)

  await rm(path)
  const second = await writeAtomic(file, bound(document, first))
  expect(second.fileBindings).toEqual(first.fileBindings)
  expect(await readdir(assets)).toEqual([batch])
})

test('a film that is still being rendered is not copied half, but whole by a later save', async () => {
  const path = await media('a.mp4')
  const document = project([film('a', path)])
  let isRendering = true
  const rendering = (async () => {
    while (isRendering) await appendFile(path, 'more')
  })()
  const { missingFiles } = await writeAtomic(file, document)
  isRendering = false
  await rendering
  expect(missingFiles).toMatchObject([{ id: 'a' }])
  const [copy] = (await writeAtomic(file, document)).fileBindings ?? []
  expect(await readFile(String(copy?.source['lastKnownPath']))).toEqual(await readFile(path))
})

test('a photo that is just coming into its folder keeps none of the others out of the project', async () => {
  const paths = [await media('photos/a.png'), await media('photos/b.png')]
  const source = { uri: 'external-folder:1', lastKnownPath: dirname(paths[0] ?? ''), itemPaths: paths }
  const document = project([testMaterial('photos', 'image-folder', { source })])
  const arrival = (async () => {
    for (const end = performance.now() + 500; performance.now() < end;) await appendFile(paths[1] ?? '', 'more')
  })()
  const saved = await writeAtomic(file, document)
  await arrival
  expect(saved.missingFiles).toEqual([])
  const [, copy = ''] = bound(document, saved).workspace.materials[0]?.source.itemPaths ?? []
  expect(await readFile(copy)).toEqual(await readFile(paths[1] ?? ''))
})

test('a project saved elsewhere takes its media along, one that was moved still finds them', async () => {
  const document = project([film('a', await media('a.mp4'))])
  const open = bound(document, await writeAtomic(file, document))
  for (const other of [join(folder, 'show', 'copy.lyrstudio2'), join(folder, 'far', 'copy.lyrstudio2')]) {
    await writeAtomic(other, open)
    const own = join(dirname(other), 'copy.assets')
    expect(await readdir(join(own, (await readdir(own))[0] ?? '', '1'))).toEqual(['a.mp4'])
  }
  await rename(join(folder, 'far'), join(folder, 'moved'))
  const moved = join(folder, 'moved', 'copy.lyrstudio2')
  expect((await writeAtomic(moved, await read(moved))).missingFiles).toEqual([])
  expect(await readdir(join(folder, 'moved', 'copy.assets'))).toHaveLength(1)
})

test('a project whose stick was pulled out takes its media from where they were before', async () => {
  const picture = await media('photos/a.png')
  const source = { uri: 'external-folder:1', lastKnownPath: dirname(picture), itemPaths: [picture] }
  const document = project([film('film', await media('a.mp4')), testMaterial('photos', 'image-folder', { source })])
  let open = document
  for (const stick of ['one', 'two']) {
    open = bound(open, await writeAtomic(join(folder, stick, 'show'), open))
    await media('photos/unwanted.png')
  }
  for (const stick of ['one', 'two']) await rm(join(folder, stick), { recursive: true })
  expect((await writeAtomic(file, open)).missingFiles).toEqual([])
  const [batch = ''] = await readdir(assets)
  const copies = await readdir(join(assets, batch), { recursive: true })
  expect(copies.filter((name) => name.includes('.')).toSorted()).toEqual(['1/a.mp4', '2/1/a.png'])
})

test('of an image folder the chosen pictures are copied, in their order', async () => {
  const paths = [await media('photos/c.png'), await media('photos/a.png'), await media('photos/con.png')]
  await media('photos/unwanted.png')
  const source = { uri: 'external-folder:1', lastKnownPath: dirname(paths[0] ?? ''), itemPaths: paths }
  const document = project([testMaterial('a', 'image-folder', { source })])
  const first = await writeAtomic(file, document)
  const [batch = ''] = await readdir(assets)
  const names = ['1/c.png', '2/a.png', '3/_con.png']
  const stored = {
    uri: `project-file:show.assets/${batch}/1`,
    itemFiles: names.map((name) => `project-file:show.assets/${batch}/1/${name}`),
  }
  expect((await read(file)).workspace.materials[0]?.source).toEqual(stored)
  const location = join(assets, batch, '1')
  const itemPaths = names.map((name) => join(location, name))
  expect(first.fileBindings).toEqual([{ key: 'material:a', source: { ...stored, lastKnownPath: location, itemPaths } }])

  const second = await writeAtomic(file, bound(document, first))
  expect(second.fileBindings).toEqual(first.fileBindings)
  expect(await readdir(assets)).toEqual([batch])
})

test('a picture that was deleted leaves its place empty, and the others of its folder are copied', async () => {
  const paths = [await media('photos/a.png'), join(folder, 'media/photos/deleted.png'), await media('photos/c.png')]
  const source = { uri: 'external-folder:1', lastKnownPath: dirname(paths[0] ?? ''), itemPaths: paths }
  const document = project([testMaterial('photos', 'image-folder', { source })])
  const first = await writeAtomic(file, document)
  expect(first.missingFiles).toEqual([{ id: 'photos', name: 'deleted.png', uri: 'external-folder:1' }])
  const open = bound(document, first)
  const copies = open.workspace.materials[0]?.source.itemPaths ?? []
  const contents = await Promise.all(copies.map((path) => readFile(path, 'utf8').catch(() => null)))
  expect(contents).toEqual(['photos/a.png', null, 'photos/c.png'])
  expect((await writeAtomic(file, open)).missingFiles).toEqual([])
})

test('what is missing is told and keeps its reference', async () => {
  const gone = film('gone', join(folder, 'gone.mp4'))
  const empty = { uri: 'external-folder:2', lastKnownPath: join(folder, 'empty') }
  await mkdir(empty.lastKnownPath)
  const document = project(
    [gone, testMaterial('b', 'image-folder', { name: '', source: empty })],
    [{ slot: 3, kind: 'image', source: external(folder) }],
  )
  expect((await writeAtomic(file, document)).missingFiles).toEqual([
    { id: 'gone', name: 'gone', uri: 'external-file:1' },
    { id: 'b', name: 'material:b', uri: 'external-folder:2' },
    { id: '3', name: 'studio-overlay:3', uri: 'external-file:1' },
  ])
  expect((await read(file)).workspace.materials[0]?.source).toEqual(gone.source)
  await expect(readdir(assets)).rejects.toMatchObject({ code: 'ENOENT' })
})

test('a file that is no medium is never copied, whatever names it and whatever a link to it is called', async () => {
  const diary = await media('diary')
  await mkdir(dirname(file))
  await symlink(diary, join(dirname(file), 'link.png'))
  await symlink(await media('real.M2TS'), join(folder, 'own-link.m2ts'))
  const document = project(
    [film('diary', diary), testMaterial('link.png'), film('own', join(folder, 'own-link.m2ts'))],
    [{ slot: 1, kind: 'text', source: external(diary) }],
  )
  expect((await writeAtomic(file, document)).missingFiles?.map(({ id }) => id)).toEqual(['diary', 'link.png', '1'])
  const [batch = ''] = await readdir(assets)
  expect(await readdir(join(assets, batch), { recursive: true })).toEqual(['1', '1/own-link.m2ts'])
})

test('media that are refused or break off are told too, and the rest is saved without a trace of them', async () => {
  const good = film('good', await media('good.mp4'))
  const broken = film('broken', await media('broken.mp4'))
  // Reads well at first, like a file with a bad sector.
  const pictures = [await media('photos/1.png'), '/proc/self/mem']
  const source = { uri: 'external-folder:1', lastKnownPath: dirname(pictures[0] ?? ''), itemPaths: pictures }
  const refused = { uri: 'external-folder:2', lastKnownPath: join(folder, 'refused') }
  await mkdir(refused.lastKnownPath)
  const document = project([
    broken,
    testMaterial('half', 'image-folder', { source }),
    testMaterial('refused', 'image-folder', { source: refused }),
    good,
  ])
  const imageFolders: ImageFolderLister = {
    async list(...wanted) {
      // Found a moment ago, and gone when it is its turn to be copied.
      await rm(broken.source.lastKnownPath ?? '', { force: true })
      return testImageFolders.list(...wanted)
    },
  }
  const { missingFiles } = await createProjectRepository({ imageFolders }).writeAtomic(file, document)
  expect(missingFiles?.map(({ id }) => id)).toEqual(['broken', 'half', 'refused'])
  const [batch = ''] = await readdir(assets)
  expect(await readdir(join(assets, batch), { recursive: true })).toEqual(['3', '3/good.mp4'])
  const saved = (await read(file)).workspace.materials
  expect(saved.slice(0, 3)).toEqual(document.workspace.materials.slice(0, 3))
  expect(saved[3]?.source.uri).toContain(`${batch}/3/good.mp4`)
})

test("an overlay's own picture is checked, and a changed one is named, while the rest is saved", async () => {
  const path = await media('logo.png')
  const assetId = createHash('sha256').update('logo.png').digest('hex')
  const overlay = { id: 'o', kind: 'image', source: external(path, { assetId }), sourceUrl: 'data:' }
  const document = project([film('a', path)], [overlay])
  const saved = await writeAtomic(file, document)
  const [batch = ''] = await readdir(assets)
  const uri = `project-file:show.assets/${batch}/2/logo.png`
  expect((await read(file)).workspace.overlays).toEqual([{ ...overlay, source: { uri, assetId }, sourceUrl: '' }])
  expect(saved.fileBindings?.[1]).toMatchObject({ key: 'studio-overlay:o', source: { uri, assetId }, sourceUrl: '' })

  await media('logo.png', 'changed')
  const { missingFiles } = await writeAtomic(file, document)
  expect(missingFiles).toEqual([{ id: 'o', name: 'studio-overlay:o', uri: overlay.source.uri }])
  const { materials, overlays } = (await read(file)).workspace
  expect(overlays).toEqual([overlay])
  expect(materials[0]?.source.uri).toContain('logo.png')
})

test('media are never copied through a link in the place of the assets folder', async () => {
  await mkdir(dirname(file))
  await mkdir(join(folder, 'elsewhere'))
  await symlink(join(folder, 'elsewhere'), assets)
  await expect(writeAtomic(file, project([film('a', await media('a.mp4'))]))).rejects.toMatchObject({
    details: { cause: 'Каталог файлов проекта не может быть ссылкой.' },
  })
  expect(await readdir(join(folder, 'elsewhere'))).toEqual([])
})
