import { expect, test, vi } from 'vitest'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { cloneProjectDocument } from '#contracts/project/validate-project-document.ts'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import { createProjectStateCoordinator, type ProjectWriteResult } from './project-state-coordinator.ts'

const now = () => '2026-05-01T10:00:00.000Z'

const image = (id: string) => ({ id, kind: 'image', name: id, source: { uri: `external-file:${id}` }, settings: {} })

function desk() {
  const files = new Map<string, ProjectDocument>()
  const writes: { readonly document: ProjectDocument; readonly finish: (result?: Partial<ProjectWriteResult>) => void }[] = []
  let slow = false
  const coordinator = createProjectStateCoordinator({
    now,
    migrate: (document) => document as ProjectDocument,
    repository: {
      read: async (location) => structuredClone(files.get(location)),
      writeAtomic: (location, document) =>
        new Promise((resolve) => {
          const finish = (result: Partial<ProjectWriteResult> = {}) => {
            files.set(location, document)
            resolve({ location, bytes: 0, revision: document.revision, ...result })
          }
          if (slow) writes.push({ document, finish })
          else finish()
        }),
    },
  })
  const events: DomainEvent[] = []
  coordinator.subscribe((event) => void events.push(event))
  return { coordinator, files, writes, events, slowDown: () => (slow = true) }
}

const project = (projectId: string) => createEmptyProject({ projectId, now })

test('an edit made while the file is written survives, counts as unsaved, and takes no copied source from before it', async () => {
  const { coordinator, writes, slowDown } = desk()
  coordinator.activateNew(project('a'))
  coordinator.updateActive(({ workspace }) => void workspace.materials.push(image('kept'), image('moved')))
  slowDown()
  const saving = coordinator.save('/show.lyrstudio2')
  await vi.waitFor(() => expect(writes).toHaveLength(1))
  coordinator.updateActive(({ title: _title, workspace }) => {
    const moved = workspace.materials[1]
    if (moved) moved.source = { uri: 'external-file:elsewhere' }
  })
  writes[0]?.finish({
    fileBindings: ['kept', 'moved'].map((id) => ({ key: `material:${id}`, source: { uri: `project-file:show.assets/${id}` } })),
  })
  const saved = await saving
  expect(saved.revision).toBe(1)
  expect(saved.workspace.materials.map(({ source }) => source.uri)).toEqual([
    'project-file:show.assets/kept',
    'external-file:elsewhere',
  ])
  expect(coordinator.hasUnsavedChanges()).toBe(true)
})

test('a save whose only change is its own copies leaves nothing unsaved', async () => {
  const { coordinator, writes, slowDown } = desk()
  coordinator.activateNew(project('a'))
  coordinator.updateActive(({ workspace }) => void workspace.materials.push(image('one')))
  slowDown()
  const saving = coordinator.save('/show.lyrstudio2')
  await vi.waitFor(() => expect(writes).toHaveLength(1))
  writes[0]?.finish({ fileBindings: [{ key: 'material:one', source: { uri: 'project-file:show.assets/one' } }] })
  await saving
  expect(coordinator.hasUnsavedChanges()).toBe(false)
})

test('work that belongs to another project never reaches the open one', async () => {
  const { coordinator, files, writes, events, slowDown } = desk()
  files.set('/b', project('b'))
  coordinator.activateNew(project('a'))
  const candidate = await coordinator.prepareOpen('/b')
  coordinator.updateActive((document) => void (document.title = 'Изменён'))
  expect(() => coordinator.commitPrepared(candidate)).toThrow('PROJECT_CANDIDATE_STALE')
  expect(coordinator.snapshot()?.title).toBe('Изменён')

  slowDown()
  const saving = coordinator.save('/a')
  const second = coordinator.save('/a')
  await vi.waitFor(() => expect(writes).toHaveLength(1))
  await coordinator.open('/b')
  events.length = 0
  writes[0]?.finish()
  await expect(saving).rejects.toMatchObject({ code: 'PROJECT_SAVE_SUPERSEDED' })
  await expect(second).rejects.toMatchObject({ code: 'PROJECT_SAVE_SUPERSEDED' })
  expect(events).toEqual([])
  expect(coordinator.snapshot()).toEqual(cloneProjectDocument(project('b')))
  expect(coordinator.hasUnsavedChanges()).toBe(false)
})

test('a change that would break the project changes nothing', () => {
  const { coordinator, events } = desk()
  coordinator.activateNew(project('a'))
  const before = coordinator.snapshot()
  events.length = 0
  expect(() => coordinator.updateActive(({ workspace }) => void (workspace.scene.previewMaterialId = 'nobody'))).toThrow()
  expect(coordinator.snapshot()).toEqual(before)
  expect(events).toEqual([])
})
