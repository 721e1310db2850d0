import { mkdir, writeFile, type readdir } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { codedError } from '#contracts/core/coded-error.ts'
import type { StudioBundle } from '#contracts/bundle/studio-bundle.ts'
import { resolvePlayerFileSelections } from '../audio/player-file-selections.ts'
import { collectBundleContents } from '../bundle/bundle-contents.ts'
import { imageFolderLister } from '../image/image-folder-lister.ts'
import { withTemporaryFolder } from './temporary-folder.ts'

// Closed to everybody: whoever runs the tests may be the system's own user.
vi.mock('node:fs/promises', async (original) => {
  const real = await original<{ readonly readdir: typeof readdir }>()
  const look = (folder: string, options: { withFileTypes: true }) =>
    basename(folder) === 'lost+found' ? Promise.reject(codedError('EACCES', folder)) : real.readdir(folder, options)
  return { ...real, readdir: look }
})

const pack = (disk: string) => {
  const materials = [{ id: 'm', kind: 'image-folder', source: { uri: '', lastKnownPath: disk } }]
  return { parts: { materials: { workspace: { materials } } } } as unknown as StudioBundle
}

test.each<[string, (disk: string) => Promise<readonly unknown[]>]>([
  ['pictures', async (disk) => (await imageFolderLister.list(disk)).items],
  ['songs', async (disk) => (await resolvePlayerFileSelections([disk])).filter(({ kind }) => kind === 'folder')],
  ['the files of a set', async (disk) => (await collectBundleContents(pack(disk), new AbortController().signal)).files],
])('%s come from a whole disk, although some of its folders are only for the system', async (_, look) => {
  await withTemporaryFolder('disk-', async (disk) => {
    for (const name of ['Abba', 'lost+found', 'Queen']) {
      await mkdir(join(disk, name))
      for (const file of ['1.jpg', '1.mp3']) await writeFile(join(disk, name, file), '')
    }
    expect(await look(disk)).toHaveLength(2)
  })
})

test('what was deleted from a disk comes neither with its pictures nor with its songs', async () => {
  await withTemporaryFolder('disk-', async (disk) => {
    for (const folder of ['$RECYCLE.BIN/S-1-5-21', '.Trash-1000/files', 'Party']) {
      await mkdir(join(disk, folder), { recursive: true })
      for (const file of ['1.jpg', '1.mp3', '._1.mp3']) await writeFile(join(disk, folder, file), '')
    }
    expect((await imageFolderLister.list(disk)).items).toMatchObject([{ location: join(disk, 'Party/1.jpg') }])
    expect(await resolvePlayerFileSelections([disk])).toMatchObject([{ files: [join(disk, 'Party/1.mp3')] }])
  })
})
