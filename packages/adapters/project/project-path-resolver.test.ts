import { expect, test } from 'vitest'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import { createProjectPathResolver } from './project-path-resolver.ts'

const resolve = (present: readonly string[], source: { uri: string; lastKnownPath?: string; itemFiles?: string[] }) =>
  createProjectPathResolver({
    fileReferenceIndex: { resolve: (_id, _fingerprint, lastKnownPath) => lastKnownPath ?? undefined },
    exists: async (path) => present.includes(path),
  })(testProject([testMaterial('a', 'video', { source })]), { location: '/show/show.lyrstudio2' })

const own = 'project-file:show.assets/1/a.mp4'

test.each([
  ['in the project folder, wherever it was before', own, '/old/a.mp4', '/show/show.assets/1/a.mp4'],
  ['where it was when a save could not reach it', own, '/share/a.mp4', '/share/a.mp4'],
  ['outside of the project folder, where it was last seen', 'external-file:1', '/films/a.mp4', '/films/a.mp4'],
])('a file is found %s', async (_, uri, lastKnownPath, path) => {
  const { project, bindings, unresolved } = await resolve([path], { uri, lastKnownPath })
  expect(project.workspace.materials[0]?.source).toEqual({ uri, lastKnownPath: path })
  expect(bindings).toEqual([{ materialId: 'a', resolvedPath: path }])
  expect(unresolved).toEqual([])
})

test('the media of a project are found when it was renamed together with their folder', async () => {
  const source = { uri: 'project-file:old.assets/1', itemFiles: ['project-file:old.assets/1/1/a.png'] }
  const { project } = await resolve(['/show/show.assets/1'], source)
  expect(project.workspace.materials[0]?.source).toEqual({
    uri: 'project-file:show.assets/1',
    itemFiles: ['project-file:show.assets/1/1/a.png'],
    itemPaths: ['/show/show.assets/1/1/a.png'],
    lastKnownPath: '/show/show.assets/1',
  })
})

test('a missing file stays in the project and is told; a path out of the project folder is refused', async () => {
  const { project, unresolved } = await resolve([], { uri: own })
  expect(project.workspace.materials[0]?.source).toEqual({ uri: own })
  expect(unresolved).toEqual([{ materialId: 'a', uri: own, name: 'a' }])
  await expect(resolve([], { uri: own, itemFiles: ['project-file:../a.png'] })).rejects.toThrow(
    'Ссылка выходит за каталог проекта.',
  )
})
