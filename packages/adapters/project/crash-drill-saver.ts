// The victim of the crash drill: saves a project with a new film each time, as fast as it can, until it is killed.
import { writeSync } from 'node:fs'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorCode } from '#contracts/core/coded-error.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import { createProjectRepository } from './project-repository.ts'
import { testImageFolders } from './test-image-folders.ts'

const FILM_BYTES = 64 * 1024
const FILMS = 4

const [folder = ''] = process.argv.slice(2)
const file = join(folder, 'show.lyrstudio2')
const repository = createProjectRepository({ imageFolders: testImageFolders })

for (;;) {
  const project = await repository.read(file).catch((error: unknown) => {
    if (errorCode(error) === 'ENOENT') return testProject()
    throw error
  })
  project.revision++
  const path = join(folder, 'new film.mp4')
  await writeFile(path, Buffer.alloc(FILM_BYTES, project.revision))
  const film = testMaterial(String(project.revision), 'video', { source: { uri: 'external-file:new', lastKnownPath: path } })
  project.workspace.materials = [...project.workspace.materials, film].slice(-FILMS)
  for (const page of project.workspace.catalog.pages) page.materialIds = []
  await repository.writeAtomic(file, project)
  await rm(path)
  writeSync(1, `${project.revision}\n`)
}
