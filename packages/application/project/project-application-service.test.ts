import { expect, test, vi } from 'vitest'
import { errorCode } from '#contracts/core/coded-error.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import {
  createProjectApplicationService,
  type ProjectApplicationServiceOptions,
  type UnsavedWork,
} from './project-application-service.ts'
import { createProjectStateCoordinator } from './project-state-coordinator.ts'
import { createUnsavedWorkKeeper } from './unsaved-work.ts'

const now = () => '2026-05-01T10:00:00.000Z'
const pause = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

function studio(options: Partial<ProjectApplicationServiceOptions> = {}) {
  const files = new Map<string, ProjectDocument>()
  const missingFiles: { id: string; name: string; uri: string }[] = []
  const disk = { ms: 0 }
  const coordinator = createProjectStateCoordinator({
    now,
    migrate: (document) => document as ProjectDocument,
    repository: {
      async read(location) {
        if (disk.ms > 0) await pause(disk.ms)
        const file = files.get(location)
        if (!file) throw new Error('ENOENT')
        return structuredClone(file)
      },
      async writeAtomic(location, document) {
        if (disk.ms > 0) await pause(disk.ms)
        files.set(location, document)
        return { location, bytes: 0, revision: document.revision, missingFiles }
      },
    },
  })
  let ids = 0
  const service = createProjectApplicationService({
    coordinator,
    repository: { recoverPrevious: async () => {} },
    idFactory: () => `project-${(ids += 1)}`,
    now,
    ...options,
  })
  const events: DomainEvent[] = []
  service.subscribe((event) => void events.push(event))
  const told = () => events.map(({ type, reason, runtimeStatus }) => [type, reason ?? runtimeStatus].join(' '))
  const place = (location: string) => files.set(location, createEmptyProject({ projectId: location, now, title: location }))
  return { service, coordinator, files, disk, missingFiles, events, told, place }
}

test('a project opened while another is still restoring takes over, and the first ends quietly', async () => {
  const restored: string[] = []
  const { service, events, place, coordinator } = studio({
    restoreRuntime: async (project, { signal }) => {
      if (project.projectId === '/slow') await new Promise((resolve) => signal.addEventListener('abort', resolve))
      restored.push(project.projectId)
    },
  })
  place('/slow')
  place('/next')
  const slow = service.open({ location: '/slow' })
  await vi.waitFor(() => expect(coordinator.snapshot()?.projectId).toBe('/slow'))
  const next = await service.open({ location: '/next' })
  await slow
  expect(next.projectId).toBe('/next')
  const opened = events.filter(({ type }) => type === 'project-shell.opened.v1')
  expect(opened.map(({ location }) => location)).toEqual(['/next'])
  expect(events.some(({ type }) => type === 'project-shell.runtime.failed.v1')).toBe(false)
})

test('a project that can not be opened does not keep the open one from coming back', async () => {
  const restored: boolean[] = []
  const { service, told, place } = studio({
    async restoreRuntime(_project, { isCurrent }) {
      await pause(20)
      restored.push(isCurrent())
    },
  })
  place('/slow')
  const slow = service.open({ location: '/slow' })
  await pause(1)
  await expect(service.open({ location: '/gone' })).rejects.toThrow('ENOENT')
  await slow
  expect(restored).toEqual([true])
  expect(told().at(-1)).toBe('project-shell.opened.v1 ready')
})

test('sources that fail to come back are told, and the project is open all the same', async () => {
  const failures = [{ block: 'PDF', code: 'BUSY', message: 'Занято.' }]
  const { service, events, told } = studio({ restoreRuntime: async () => ({ failures }) })
  await service.create()
  expect(told()).toEqual([
    'project-shell.activated.v1 created',
    'project-shell.runtime.failed.v1 degraded',
    'project-shell.profile-warning.v1 ',
    'project-shell.created.v1 degraded',
  ])
  expect(events[2]?.warning).toMatchObject({ message: 'Проект открыт. Ошибки восстановления: PDF: Занято.' })
})

test('a project has a place only once it was saved, and five missing files are named by four', async () => {
  const { service, missingFiles, events } = studio()
  await service.create()
  await expect(service.save()).rejects.toThrow('PROJECT_LOCATION_REQUIRED')
  missingFiles.push(...['a', 'b', 'c', 'd', 'e'].map((name) => ({ id: name, name, uri: '' })))
  await service.saveAs({ location: '/show' })
  expect(service.getCurrentLocation()).toBe('/show')
  expect((await service.save()).revision).toBe(2)
  expect(events.find(({ warning }) => warning)?.warning).toMatchObject({
    message: 'Проект сохранён. Недоступные файлы не скопированы: a, b, c, d и ещё 1.',
  })
})

test('when the recovered copy fails halfway, the project from before is back, without a file it could overwrite', async () => {
  const { service, coordinator, place } = studio()
  await service.create({ title: 'Сегодня' })
  await service.saveAs({ location: '/show' })
  place('/show')
  const broken = createProjectApplicationService({
    coordinator: {
      ...coordinator,
      commitPrepared(candidate) {
        coordinator.commitPrepared(candidate)
        throw new Error('half open')
      },
    },
    repository: { recoverPrevious: async () => {} },
    idFactory: () => 'id',
    now,
  })
  await expect(broken.recoverPrevious({ location: '/show' })).rejects.toThrow('half open')
  expect(coordinator.snapshot()?.title).toBe('Сегодня')
  expect(broken.getCurrentLocation()).toBeNull()
})

test('a save that was still waiting never writes the project that has taken the place of its own', async () => {
  const { service, files, place, disk } = studio({ beforeSave: () => pause(60) })
  place('/one')
  place('/two')
  await service.open({ location: '/one' })
  disk.ms = 20
  const opening = service.open({ location: '/two' })
  const saves = [service.save(), service.saveAs({ location: '/copy' })].map((save) => save.catch(errorCode))
  expect(await Promise.all(saves)).toEqual(['PROJECT_SAVE_SUPERSEDED', 'PROJECT_SAVE_SUPERSEDED'])
  await opening
  expect(service.getCurrentLocation()).toBe('/two')
  expect([...files].map(([location, { projectId }]) => [location, projectId])).toEqual([
    ['/one', '/one'],
    ['/two', '/two'],
  ])
})

test('a project that is still being read never takes the file of the one that stays open', async () => {
  const { service, files, disk, place } = studio({ repository: { recoverPrevious: () => Promise.reject(new Error('ENOENT')) } })
  place('/one')
  place('/slow')
  await service.open({ location: '/one' })
  disk.ms = 20
  const opening = service.open({ location: '/slow' })
  await expect(service.recoverPrevious({ location: '/one' })).rejects.toThrow('ENOENT')
  await opening
  await service.save()
  expect(files.get('/one')?.projectId).toBe('/one')
})

test('work done while another project is read keeps the open one; files that an import still brings do not', async () => {
  const { service, coordinator, disk, place } = studio()
  place('/one')
  place('/two')
  await service.open({ location: '/one' })
  disk.ms = 20
  const opening = service.open({ location: '/two' })
  service.renameCatalogPage({ pageId: 'page-1', name: 'Гости' })
  await expect(opening).rejects.toThrow('PROJECT_CANDIDATE_STALE')
  expect(coordinator.snapshot()?.workspace.catalog.pages[0]?.name).toBe('Гости')

  const again = service.open({ location: '/two' })
  coordinator.updateActive(({ workspace }) => {
    workspace.materials.push({ id: 'a', kind: 'image', name: 'a', source: { uri: 'external-file:a' }, settings: {} })
    workspace.catalog.pages[0]?.materialIds.push('a')
  })
  expect((await again).projectId).toBe('/two')
})

test('a recovery waits for the save that is being written, and is not put off by services that go on writing', async () => {
  const recoverPrevious = async (location: string) => place(location)
  const { service, coordinator, files, disk, place } = studio({ repository: { recoverPrevious } })
  await service.create({ title: 'Сегодня' })
  await service.saveAs({ location: '/show' })

  disk.ms = 20
  const saving = service.save()
  await pause(1)
  const recovering = service.recoverPrevious({ location: '/show' })
  await saving
  await pause(1)
  coordinator.updateActive(() => {})
  expect((await recovering).title).toBe('/show')
  expect(files.get('/show')?.title).toBe('/show')
})

test('unsaved work outlives a sudden end, still bound to its file, until it is saved', async () => {
  let kept: UnsavedWork | null = null
  const file = {
    load: async () => kept,
    save: async (work: UnsavedWork) => void (kept = structuredClone(work)),
    remove: async () => void (kept = null),
  }
  const evening = studio()
  createUnsavedWorkKeeper({ ...evening, file, pauseMs: 1 })
  await evening.service.create()
  evening.service.addCatalogPage()
  evening.disk.ms = 10
  await evening.service.saveAs({ location: '/show' })
  await vi.waitFor(() => expect(kept).toBeNull())
  evening.service.addCatalogPage()
  await vi.waitFor(() => expect(kept).not.toBeNull())

  const { service, coordinator, files } = studio()
  expect(await createUnsavedWorkKeeper({ service, coordinator, file }).resume()).toBe(true)
  expect(coordinator.snapshot()?.workspace.catalog.pages).toHaveLength(7)
  expect(coordinator.hasUnsavedChanges()).toBe(true)
  expect(kept).not.toBeNull()
  await service.save()
  expect([...files.keys()]).toEqual(['/show'])
  await vi.waitFor(() => expect(kept).toBeNull())
})

test('unsaved work is open before its sources are back, and does not come back once more when it is saved by then', async () => {
  const { service, coordinator, place, files, told } = studio({ restoreRuntime: () => new Promise(() => {}) })
  place('/show')
  const project = files.get('/show')
  const remove = vi.fn(async () => {})
  const file = { load: async () => (project ? { location: '/show', project } : null), save: async () => {}, remove }
  await createUnsavedWorkKeeper({ service, coordinator, file }).resume()
  expect(told()).toEqual(['project-shell.activated.v1 recovered'])
  expect(remove).not.toHaveBeenCalled()
  await service.save()
  expect(remove).toHaveBeenCalledOnce()
})

test('pages are added, ordered and removed as the operator asks; the last one stays', async () => {
  const removeCatalogPage = vi.fn(async (pageId: string) => {
    coordinator.updateActive(({ workspace: { catalog } }) => {
      catalog.pages = catalog.pages.filter(({ id }) => id !== pageId)
      catalog.activePageId = 'all-materials'
    })
  })
  const { service, coordinator } = studio({ removeCatalogPage })
  const pageIds = () => coordinator.snapshot()?.workspace.catalog.pages.map(({ id }) => id)
  await service.create()
  service.addCatalogPage()
  service.reorderCatalogPages({ pageId: 'page-6', targetId: 'page-2' })
  expect(pageIds()).toEqual(['page-1', 'page-6', 'page-2', 'page-3', 'page-4', 'page-5'])
  expect(() => service.renameCatalogPage({ pageId: 'page-6', name: '  ' })).toThrow('Введите название страницы.')
  service.ensureCatalogOutputPage({ outputId: 'physical-1', name: 'Зал' })
  await service.removeCatalogPage({ pageId: 'page-7' })
  expect(removeCatalogPage).not.toHaveBeenCalled()
  for (const pageId of ['page-6', 'page-2', 'page-3', 'page-4', 'page-5']) await service.removeCatalogPage({ pageId })
  await expect(service.removeCatalogPage({ pageId: 'page-1' })).rejects.toMatchObject({ code: 'PROJECT_LAST_PAGE' })
})

test('changes in quick succession reach the page as the first and what they came to; its own are told before the answer', async () => {
  vi.useFakeTimers()
  try {
    const { service, coordinator, events } = studio()
    await service.create()
    const titles = () => events.splice(0).map(({ type, project }) => [type, (project as ProjectDocument).title])
    const rename = (title: string) => coordinator.updateActive((document) => void (document.title = title))
    titles()
    for (const title of ['one', 'two', 'three']) rename(title)
    expect(titles()).toEqual([['project-shell.updated.v1', 'one']])
    vi.advanceTimersByTime(100)
    expect(titles()).toEqual([['project-shell.updated.v1', 'three']])
    service.addCatalogPage()
    expect(titles()).toHaveLength(1)
    rename('last')
    await service.create({ title: 'next' })
    vi.advanceTimersByTime(1000)
    expect(titles().map(([, title]) => title)).toEqual(['next', 'next'])
  } finally {
    vi.useRealTimers()
  }
})
