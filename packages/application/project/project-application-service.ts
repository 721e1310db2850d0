import { codedError, errorMessage } from '#contracts/core/coded-error.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { normalizeCatalog } from '#domain/catalog/catalog-rules.ts'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import { hasNewWork } from '#domain/project/has-new-work.ts'
import { isSameWork } from '#domain/project/is-same-work.ts'
import { createPacedTask } from '../core/paced-task.ts'
import { createPublisher } from '../core/publisher.ts'
import { createProjectEdits } from './project-edits.ts'
import { createProjectRestorations, type ProjectRestorationsOptions } from './project-restorations.ts'
import type { ProjectStateCoordinator } from './project-state-coordinator.ts'
import { saveWarning, type SavedProject } from './save-warning.ts'

export interface ProjectApplicationServiceOptions {
  readonly coordinator: ProjectStateCoordinator
  readonly repository: {
    /** Keeps the file that it replaces, and work that was never saved, under names of their own. */
    recoverPrevious(location: string, unsaved: ProjectDocument | null): Promise<unknown>
  }
  readonly recentProjects?: { remember(project: { location: string; title: string }): Promise<unknown> } | null
  readonly idFactory: () => string
  readonly now: () => string
  /** Removes an ordinary page together with its materials from the project and from every service. */
  readonly removeCatalogPage?: (pageId: string) => Promise<unknown>
  readonly restoreRuntime?: ProjectRestorationsOptions['restoreRuntime']
  /** Writes where every material stands into the document, before each save. */
  readonly captureRuntimeState?: ((document: ProjectDocument) => ProjectDocument) | null
  /** Resolves when nobody writes the project in the background any more. */
  readonly beforeSave?: () => unknown
  readonly runtimeRestoreTimeoutMs?: number
}

export interface UnsavedWork {
  /** The project's file, if it was ever saved. */
  readonly location: string | null
  readonly project: ProjectDocument
  /** What belongs to it and has no place in a project yet. */
  readonly unfinished?: Readonly<Record<string, unknown>>
}

const OPENING_ATTEMPTS = 5
const STALE = 'PROJECT_CANDIDATE_STALE'
/** Between the changes that others make, as the page is told of them. */
const UPDATE_PAUSE = 100

/** What the operator does with a project: create, open, save, recover, and edit its material pages. */
export function createProjectApplicationService({
  coordinator,
  repository,
  recentProjects = null,
  idFactory,
  now,
  removeCatalogPage,
  restoreRuntime = async () => {},
  captureRuntimeState = null,
  beforeSave = () => {},
  runtimeRestoreTimeoutMs = 60_000,
}: ProjectApplicationServiceOptions) {
  if ([coordinator?.activateNew, coordinator?.open, coordinator?.save].some((method) => typeof method !== 'function'))
    throw new TypeError('Нужен ProjectStateCoordinator.')
  if (typeof repository?.recoverPrevious !== 'function')
    throw new TypeError('ProjectRepository должен поддерживать recoverPrevious().')
  if (typeof idFactory !== 'function' || typeof now !== 'function') throw new TypeError('Нужны idFactory() и now().')

  let location: string | null = null
  /** Rises with every project that is about to replace the open one; older work then ends quietly. */
  let useCase = 0
  let disposed = false
  const events = createPublisher()

  const startUseCase = () => {
    useCase += 1
    const own = useCase
    return () => !disposed && useCase === own
  }
  /** For whatever brings the open project back: the next one may still fail to open, and this one then stays. */
  const whileOpen = () => {
    const session = coordinator.sessionToken()
    return () => !disposed && coordinator.sessionToken() === session
  }
  /** For work on the open project: it ends with that project, also when its successor was already on the way. */
  const currentProject = () => {
    const own = useCase
    const isOpen = whileOpen()
    return () => useCase === own && isOpen()
  }

  function snapshot(): ProjectDocument {
    const project = coordinator.snapshot()
    if (!project) throw new Error('PROJECT_NOT_OPEN')
    return project
  }

  function publish(type: string, fields: object): void {
    if (!disposed) events.publish({ type, ...fields })
  }

  function publishProject(type: string, fields: object = {}): void {
    updates.forget()
    publish(type, { project: snapshot(), location, ...fields })
  }

  // Each tells the whole project: an import of hundreds into thousands would keep the page busy with nothing else.
  const updates = createPacedTask(() => publishProject('project-shell.updated.v1'), UPDATE_PAUSE)

  const publishActivation = (type: string, fields: object) =>
    publishProject(type, { sessionGeneration: coordinator.sessionToken?.() ?? null, ...fields })

  const warn = (code: string, message: string, details?: unknown) =>
    publish('project-shell.profile-warning.v1', { warning: { code, message, ...(details === undefined ? {} : { details }) } })

  const stopListening = coordinator.subscribe((event) => {
    if (event.type === 'project.updated.v1') updates.ask()
    if (event.type !== 'project.saved.v1') return
    const warning = saveWarning(event as unknown as SavedProject, location)
    if (warning) warn(warning.code, warning.message, warning.details)
  })

  const restorations = createProjectRestorations({
    coordinator,
    restoreRuntime,
    timeoutMs: runtimeRestoreTimeoutMs,
    onFailed(error, failures) {
      publishProject('project-shell.runtime.failed.v1', { runtimeStatus: 'degraded', error, failures })
      warn(error.code, error.message, { failures })
    },
  })

  const edits = createProjectEdits({ coordinator, snapshot, tellChanges: updates.hurry, removeCatalogPage })

  async function remember(place: string, title: string, isCurrent: () => boolean): Promise<void> {
    try {
      await recentProjects?.remember({ location: place, title })
    } catch (error) {
      if (isCurrent()) warn('RECENT_PROJECTS_UPDATE_FAILED', errorMessage(error))
    }
  }

  /** Tells of the project that has just become the open one, and brings back its sources. */
  async function activate(reason: string, project: ProjectDocument) {
    const isCurrent = whileOpen()
    publishActivation('project-shell.activated.v1', { reason, runtimeStatus: 'restoring' })
    return { isCurrent, runtimeStatus: await restorations.restore(project, isCurrent) }
  }

  async function create({ title = 'Новый проект' }: { readonly title?: string | undefined } = {}): Promise<ProjectDocument> {
    startUseCase()
    location = null
    const project = coordinator.activateNew(createEmptyProject({ projectId: idFactory(), now, title }))
    const { isCurrent, runtimeStatus } = await activate('created', project)
    if (!isCurrent()) return project
    publishActivation('project-shell.created.v1', { runtimeStatus })
    return snapshot()
  }

  /**
   * Reads a project and puts it in the place of the open one, unless somebody wants yet another by then. Services still
   * write the old project while the file is read: that is no reason to keep it, but an operator's work is.
   */
  async function openUndisturbed(
    place: string,
    isCurrent: () => boolean,
    before = coordinator.snapshot(),
  ): Promise<ProjectDocument> {
    for (let attempt = 1; ; attempt++) {
      const candidate = await coordinator.prepareOpen(place)
      if (!isCurrent()) return candidate.project
      if (before && coordinator.hasUnsavedChanges() && hasNewWork(before, snapshot())) throw new Error(STALE)
      try {
        const project = coordinator.commitPrepared(candidate)
        // In the same moment: a save must never find one project with the other's file.
        location = candidate.isConverted ? null : place
        return project
      } catch (error) {
        if (errorMessage(error) !== STALE || attempt === OPENING_ATTEMPTS) throw error
      }
    }
  }

  async function open({ location: place }: { readonly location: string }): Promise<ProjectDocument> {
    const isWanted = startUseCase()
    const project = await openUndisturbed(place, isWanted)
    if (!isWanted()) return project
    const isConverted = location === null
    if (project.workspace.catalog) coordinator.updateActive(normalizeCatalog)
    const { isCurrent, runtimeStatus } = await activate('opened', snapshot())
    if (!isCurrent()) return project
    if (!isConverted) await remember(place, project.title, isCurrent)
    if (!isCurrent()) return project
    publishActivation('project-shell.opened.v1', { runtimeStatus })
    if (isConverted)
      warn(
        'LEGACY_PROJECT_IMPORTED',
        'Проект Студии 1 открыт как копия. Сохраните его в формате Студии 2. Исходный файл не изменён.',
        project.migrationReport,
      )
    return snapshot()
  }

  async function saveTo(place: string, isCurrent: () => boolean): Promise<ProjectDocument> {
    await beforeSave()
    if (!isCurrent()) throw codedError('PROJECT_SAVE_SUPERSEDED', 'Проект изменился до сохранения.')
    if (captureRuntimeState) coordinator.updateActive(captureRuntimeState)
    return coordinator.save(place)
  }

  async function save(): Promise<ProjectDocument> {
    if (location === null) throw new Error('PROJECT_LOCATION_REQUIRED')
    const isCurrent = currentProject()
    const place = location
    const saved = await saveTo(place, isCurrent)
    await remember(place, saved.title, isCurrent)
    if (isCurrent()) publishProject('project-shell.saved.v1')
    return saved
  }

  async function saveAs({ location: place }: { readonly location: string }): Promise<ProjectDocument> {
    const isCurrent = currentProject()
    const saved = await saveTo(place, isCurrent)
    if (!isCurrent()) return saved
    location = place
    await remember(place, saved.title, isCurrent)
    if (isCurrent()) publishProject('project-shell.saved-as.v1')
    return saved
  }

  async function recoverPrevious({ location: place }: { readonly location: string }): Promise<ProjectDocument> {
    const isWanted = startUseCase()
    // A save that is still being written would put its version over the recovered one.
    await coordinator.whenIdle()
    if (!isWanted()) return snapshot()
    const before = coordinator.snapshot()
    const session = coordinator.sessionToken()
    await repository.recoverPrevious(place, place === location && coordinator.hasUnsavedChanges() ? before : null)
    if (!isWanted()) return snapshot()
    try {
      const project = await openUndisturbed(place, isWanted, before)
      if (!isWanted()) return project
      const { isCurrent, runtimeStatus } = await activate('recovered', project)
      if (!isCurrent()) return project
      await remember(place, project.title, isCurrent)
      if (!isCurrent()) return project
      publishActivation('project-shell.recovered.v1', { runtimeStatus })
      return snapshot()
    } catch (error) {
      if (isWanted() && before && coordinator.sessionToken() !== session) {
        // Without a location: its next save must not land on the file that could not be recovered.
        location = null
        coordinator.activateNew(before)
        await activate('recovery-rollback', before)
      }
      throw error
    }
  }

  /** Whoever asks has heard of every change by the time he gets the answer. */
  function hasUnsavedChanges(): boolean {
    updates.hurry()
    return location === null || coordinator.hasUnsavedChanges()
  }

  /**
   * What would be lost if the studio ended now. A new project that nobody has touched is no work, unless more belongs to it
   * than it holds.
   */
  function unsavedWork({ hasMore = false } = {}): UnsavedWork | null {
    if (!hasMore && location !== null && !coordinator.hasUnsavedChanges()) return null
    const project = snapshot()
    const fresh = createEmptyProject({ projectId: project.projectId, now, title: project.title })
    if (!hasMore && location === null && isSameWork(project, fresh)) return null
    return { location, project: captureRuntimeState?.(project) ?? project }
  }

  /**
   * Opens what `unsavedWork` gave in an earlier run: still unsaved, and still bound to its file. Nobody waits for its sources,
   * which may take a minute: after a crash in a show the operator has to get at his outputs.
   */
  function resume({ location: place, project }: UnsavedWork): void {
    startUseCase()
    const active = coordinator.activateNew(project)
    location = place
    void activate('recovered', active).then(({ isCurrent, runtimeStatus }) => {
      if (!isCurrent()) return
      publishActivation('project-shell.recovered.v1', { runtimeStatus })
      warn('PROJECT_UNSAVED_WORK_RESUMED', 'Несохранённое возвращено.')
    })
  }

  async function dispose(): Promise<void> {
    disposed = true
    useCase += 1
    restorations.cancel()
    stopListening()
    updates.dispose()
    events.dispose()
    await restorations.whenIdle()
    await coordinator.whenIdle()
  }

  return Object.freeze({
    create,
    open,
    save,
    saveAs,
    recoverPrevious,
    hasUnsavedChanges,
    unsavedWork,
    resume,
    ...edits,
    getCurrentLocation: () => location,
    subscribe: events.subscribe,
    /** Tells the operator what he has to know of his work. */
    warn,
    dispose,
  })
}

export type ProjectApplicationService = ReturnType<typeof createProjectApplicationService>
