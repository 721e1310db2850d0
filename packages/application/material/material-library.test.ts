import { expect, test, vi } from 'vitest'
import { projectFileReferences } from '#contracts/project/project-file-references.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import { createProjectStateCoordinator } from '../project/project-state-coordinator.ts'
import { createMaterialLibrary } from './material-library.ts'

test('after a save the files lie where it copied them, also those that were still being loaded', async () => {
  const projectCoordinator = createProjectStateCoordinator({
    repository: {
      read: () => Promise.reject(new Error()),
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
    migrate: () => testProject(),
    now: () => '2026-01-01T00:00:00.000Z',
  })
  const materials = ['ready', 'late'].map((id) =>
    testMaterial(id, 'audio', { source: { uri: `external-file:${id}`, lastKnownPath: `/stick/${id}` } }),
  )
  const project = projectCoordinator.activateNew(testProject(materials))
  let finish = () => {}
  const library = createMaterialLibrary({
    kind: 'audio',
    domain: 'test',
    projectCoordinator,
    idFactory: () => 'new',
    publish: () => {},
    async load({ id, source }) {
      if (id === 'late') await new Promise<void>((resolve) => (finish = resolve))
      return { place: source.lastKnownPath }
    },
    relocate: (one, { source }) => void (one.place = source.lastKnownPath),
    close: () => {},
    createMaterial: (id) => testMaterial(id, 'audio'),
    readyEvent: (_, material) => ({ type: 'test.ready.v1', material }),
    failureCode: 'TEST_FAILED',
  })
  await library.synchronizeProject(project)
  await vi.waitFor(() => expect(library.loaded.has('ready')).toBe(true))
  await projectCoordinator.save('/show/show.lyrstudio2')
  expect(library.loaded.get('ready')).toEqual({ place: '/show/ready' })
  finish()
  await vi.waitFor(() => expect(library.loaded.get('late')).toEqual({ place: '/show/late' }))
})
