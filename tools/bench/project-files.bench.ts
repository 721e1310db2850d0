import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createProjectRepository } from '#adapters/project/project-repository.ts'
import type { ImageFolderLister } from '#adapters/project/asset-batch.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'

const MATERIALS = 1000
const ROUNDS = 15
const FILM_BYTES = 512 * 1024 * 1024

const imageFolders: ImageFolderLister = { list: () => Promise.reject(new Error('There are no image folders here.')) }

async function time(work: () => unknown): Promise<number> {
  const started = performance.now()
  await work()
  return performance.now() - started
}

async function median(work: () => unknown): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ROUNDS; round++) times.push(await time(work))
  return times.sort((a, b) => a - b)[Math.floor(ROUNDS / 2)] ?? NaN
}

/** Measured in memory, where a flush costs nothing: what remains is the studio's own share. */
export const rows = async () => {
  const folder = await mkdtemp(join(existsSync('/dev/shm') ? '/dev/shm' : tmpdir(), 'project-files-'))
  try {
    const { read, writeAtomic } = createProjectRepository({ imageFolders })
    const film = async (name: string, bytes: number) => {
      const lastKnownPath = join(folder, name)
      await writeFile(lastKnownPath, Buffer.alloc(bytes, 7))
      return testMaterial(name, 'video', { source: { uri: 'external-file:1', lastKnownPath } })
    }
    const file = join(folder, 'show.lyrstudio2')
    const films = await Promise.all(Array.from({ length: MATERIALS }, (_, index) => film(`${index}.mp4`, 10)))
    await writeAtomic(file, testProject(films))
    const project = await read(file)
    const save = await median(() => writeAtomic(file, project))
    const open = await median(() => read(file))

    const large = await film('large.mp4', FILM_BYTES)
    const copy = await time(() => writeAtomic(join(folder, 'large'), testProject([large])))
    const plain = await time(() => execFileSync('cp', ['--reflink=auto', join(folder, 'large.mp4'), join(folder, 'copy.mp4')]))
    return [
      { name: `save of ${MATERIALS} materials whose media are copied, flushes aside`, value: save, unit: 'ms', goal: '< 60' },
      { name: `reading of ${MATERIALS} materials`, value: open, unit: 'ms', goal: '< 150' },
      { name: 'copying of a film beside the project, against cp', value: copy / plain, unit: 'times', goal: '< 1.1' },
    ]
  } finally {
    await rm(folder, { recursive: true })
  }
}
