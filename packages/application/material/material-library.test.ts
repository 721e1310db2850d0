import { expect, test, vi } from 'vitest'
import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { FILE_SILENCE } from '#contracts/material/file-silence.ts'
import { projectFileReferences } from '#contracts/project/project-file-references.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import { removeMaterialsFromProject } from '#domain/scene/remove-materials.ts'
import { createProjectStateCoordinator } from '../project/project-state-coordinator.ts'
import { createMaterialLibrary } from './material-library.ts'

const stored = (id: string) =>
  testMaterial(id, 'audio', { source: { uri: `external-file:${id}`, lastKnownPath: `/stick/${id}` } })

/** The project file on its disk names one material, "late"; whether that is found there is for `findFile` to say. */
function desk(load: (id: string) => Promise<void>, findFile = () => '') {
  const projectCoordinator = createProjectStateCoordinator({
    repository: {
      read: async () => null,
      writeAtomic: async (location, document) => ({
        location,
        bytes: 1,
        revision: document.revision,
        fileBindings: projectFileReferences(document).map(({ key, entry }) => ({
          key,
          source: { uri: `project-file:${entry.id}`, lastKnownPath: `/show/${entry.id}` },
        })),
      }),
    },
    migrate: () => testProject([testMaterial('late', 'audio', { source: { uri: 'project-file:late' } })]),
    resolvePaths(project) {
      const [{ source } = stored('late')] = project.workspace.materials
      const lastKnownPath = findFile()
      if (lastKnownPath) source.lastKnownPath = lastKnownPath
      return { project, unresolved: lastKnownPath ? [] : [{ materialId: 'late', uri: source.uri, name: 'late' }] }
    },
    now: () => '2026-01-01T00:00:00.000Z',
  })
  const told: string[] = []
  const library = createMaterialLibrary({
    kind: 'audio',
    domain: 'test',
    projectCoordinator,
    idFactory: () => 'new',
    publish: ({ type }) => void told.push(type),
    async load({ id, source }) {
      await load(id)
      return { place: source.lastKnownPath }
    },
    relocate: (one, { source }) => void (one.place = source.lastKnownPath),
    close: () => {},
    createMaterial: (id) => testMaterial(id, 'audio'),
    readyEvent: (_, material) => ({ type: 'test.ready.v1', material }),
    failureCode: 'TEST_FAILED',
    isOverload: (error) => errorCode(error) === 'BUSY',
  })
  const open = (...ids: string[]) => library.synchronizeProject(projectCoordinator.activateNew(testProject(ids.map(stored))))
  return { projectCoordinator, library, told, open }
}

test('after a save the files lie where it copied them, also those that were still being loaded', async () => {
  let finish = () => {}
  const { projectCoordinator, library, open } = desk(async (id) => {
    if (id === 'late') await new Promise<void>((resolve) => (finish = resolve))
  })
  await open('ready', 'late')
  await vi.waitFor(() => expect(library.loaded.has('ready')).toBe(true))
  await projectCoordinator.save('/show/show.lyrstudio2')
  expect(library.loaded.get('ready')).toEqual({ place: '/show/ready' })
  finish()
  await vi.waitFor(() => expect(library.loaded.get('late')).toEqual({ place: '/show/late' }))
})

test('what a silent share held back comes when the share is heard, unless another project is open by then', async () => {
  let answer = () => {}
  const heard = new Promise<void>((resolve) => (answer = resolve))
  let isSilent = true
  const { library, told, open } = desk(async () => {
    if (isSilent) throw Object.assign(codedError(FILE_SILENCE, 'Silent'), { heard, since: 0 })
  })
  await open('from before')
  await open('on the share')
  await vi.waitFor(() => expect(told.at(-1)).toBe('test.failed.v1'))
  isSilent = false
  told.length = 0
  answer()
  await vi.waitFor(() => expect([...library.loaded.keys()]).toEqual(['on the share']))
  expect(told).toEqual(['test.preparing.v1', 'test.ready.v1'])
})

test('a material that is removed before its project is prepared gets no card', async () => {
  const { projectCoordinator, library, told } = desk(async () => {})
  const project = projectCoordinator.activateNew(testProject([stored('gone')]))
  projectCoordinator.updateActive((document) => removeMaterialsFromProject(document, new Set(['gone'])))
  await library.synchronizeProject(project)
  expect(told).toEqual(['test.library.reset.v1'])
})

test('a material keeps its card when its project is opened as it was before the material was removed', async () => {
  const { library, open } = desk(async () => {})
  await open('song')
  await library.remove('song', () => open('song'))
  await vi.waitFor(() => expect(library.loaded.has('song')).toBe(true))
})

test('a file that is added waits until its disk has woken up', async () => {
  let tries = 0
  const { library, told, open } = desk(async () => {
    tries += 1
    const silence = { heard: Promise.resolve(), since: performance.now() }
    if (tries === 1) throw Object.assign(codedError(FILE_SILENCE, 'Silent'), silence)
  })
  await open()
  await library.importMaterial({ location: '/nas/song' })
  expect(told.slice(-2)).toEqual(['test.preparing.v1', 'test.ready.v1'])
})

test('what failed because the machine was busy is tried once more', async () => {
  const tries: string[] = []
  const { library, open } = desk(async (id) => {
    tries.push(id)
    if (tries.length === 1 || id === 'never') throw codedError('BUSY', 'Busy')
  })
  await open('late', 'never')
  await vi.waitFor(() => expect(library.loaded.has('late')).toBe(true))
  await vi.waitFor(() => expect(tries.filter((id) => id === 'never')).toHaveLength(2))
})

test('a material whose file the opening did not find says so, whatever its kind makes of a path that is empty', async () => {
  const { projectCoordinator, library } = desk(async () => {
    throw codedError('UNSUPPORTED', 'Not a file')
  })
  const lost = testMaterial('lost', 'audio', { source: { uri: 'project-file:lost' } })
  await library.synchronizeProject(projectCoordinator.activateNew(testProject([lost, stored('damaged')])))
  await vi.waitFor(() =>
    expect(library.currentEvents()).toMatchObject([{ error: { code: 'ENOENT' } }, { error: { code: 'UNSUPPORTED' } }]),
  )
})

test('a file that a cloud brings after its project is there as soon as somebody chooses its card', async () => {
  let place = ''
  const { projectCoordinator, library, told } = desk(
    async () => {},
    () => place,
  )
  await library.synchronizeProject(await projectCoordinator.open('/show/show.lyrstudio2'))
  await vi.waitFor(() => expect(told.at(-1)).toBe('test.failed.v1'))
  await library.whenPrepared('late')
  expect(told.at(-1)).toBe('test.failed.v1')
  place = '/show/late'
  await library.whenPrepared('late')
  expect(library.loaded.get('late')).toEqual({ place })
})
