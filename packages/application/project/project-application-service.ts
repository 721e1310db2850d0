import { normalizeStreamAudioMix } from '#contracts/audio/stream-audio-mix.ts'
import { codedError, errorMessage, failureOf } from '#contracts/core/coded-error.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { normalizeStoredShowQueue } from '#contracts/queue/show-queue.ts'
import {
  bindOutputPage,
  ensureOutputPage,
  moveCatalog,
  normalizeCatalog,
  type CatalogMove,
} from '#domain/catalog/catalog-rules.ts'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import { hasNewWork } from '#domain/project/has-new-work.ts'
import { isSameWork } from '#domain/project/is-same-work.ts'
import { createOperationBoundary, type OperationBoundary } from '../core/operation-boundary.ts'
import { createPacedTask } from '../core/paced-task.ts'
import { createPublisher } from '../core/publisher.ts'
import {
  addPage,
  removeOutputPage,
  reorderPages,
  requirePage,
  requirePageName,
  selectPage,
  setCompact,
  unlinkPageMaterial,
  updatePage,
  type PageUpdate,
} from './catalog-edits.ts'
import type { MissingProjectFile, ProjectStateCoordinator } from './project-state-coordinator.ts'
import type { RestoreContext, RestoreFailure } from './restore-project-runtime.ts'

type RuntimeStatus = 'restoring' | 'ready' | 'degraded' | 'cancelled'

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
  readonly restoreRuntime?: (
    project: ProjectDocument,
    context: RestoreContext,
  ) => Promise<{ readonly failures: readonly RestoreFailure[] } | void>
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

function missingFilesWarning(missing: readonly MissingProjectFile[]): string {
  const named = missing
    .slice(0, 4)
    .map(({ name }) => name)
    .join(', ')
  return missing.length > 4
    ? `Проект сохранён. Недоступные файлы не скопированы: ${named} и ещё ${missing.length - 4}.`
    : `Проект сохранён. Недоступные файлы не скопированы: ${named}.`
}

interface SavedEvent {
  readonly location: string
  readonly missingFiles: readonly MissingProjectFile[]
  readonly madeFolder: boolean
  readonly madeFile: boolean
  readonly keptVersion?: string
}

/** What an operator would not expect of a save that he did not have to choose a place for. */
const changedPlace = ({ location, madeFolder, madeFile, keptVersion }: SavedEvent): readonly string[] => [
  // It was moved or renamed, or the disk that it lies on is gone.
  ...(madeFile && !madeFolder ? [`Файла проекта не было на прежнем месте. Проект сохранён заново: ${location}.`] : []),
  ...(madeFolder ? [`Папка проекта исчезла и создана заново. Проект сохранён здесь: ${location}.`] : []),
  ...(keptVersion === undefined ? [] : [`Файл проекта был изменён не в этом окне. Та версия осталась рядом: ${keptVersion}.`]),
]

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
  let restorations: Promise<unknown> = Promise.resolve()
  let restoring: OperationBoundary | undefined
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

  function warnOfSave(saved: SavedEvent): void {
    const { missingFiles: missing } = saved
    const changes = saved.location === location ? changedPlace(saved) : []
    const messages = [...changes, ...(missing.length > 0 ? [missingFilesWarning(missing)] : [])]
    const code = changes.length > 0 ? 'PROJECT_PLACE_CHANGED' : 'PROJECT_FILES_NOT_COPIED'
    if (messages.length > 0) warn(code, messages.join(' '), missing)
  }

  const stopListening = coordinator.subscribe((event) => {
    if (event.type === 'project.saved.v1') warnOfSave(event as unknown as SavedEvent)
    if (event.type === 'project.updated.v1') updates.ask()
  })

  async function remember(place: string, title: string, isCurrent: () => boolean): Promise<void> {
    try {
      await recentProjects?.remember({ location: place, title })
    } catch (error) {
      if (isCurrent()) warn('RECENT_PROJECTS_UPDATE_FAILED', errorMessage(error))
    }
  }

  async function runRestoration(
    project: ProjectDocument,
    boundary: OperationBoundary,
    isCurrent: () => boolean,
  ): Promise<RuntimeStatus> {
    if (!isCurrent()) return 'cancelled'
    const failures: RestoreFailure[] = []
    try {
      const outcome = await boundary.run(({ signal }) => restoreRuntime(project, { isCurrent, signal }), {
        code: 'PROJECT_RUNTIME_RESTORE_TIMEOUT',
        message: 'Истекло время восстановления источников проекта.',
      })
      failures.push(...(outcome?.failures ?? []))
    } catch (error) {
      failures.push({ block: 'Восстановление источников', ...failureOf(error, 'PROJECT_RUNTIME_RESTORE_FAILED') })
    }
    if (!isCurrent()) return 'cancelled'
    const unresolved = coordinator.unresolvedPaths()
    if (unresolved.length > 0)
      failures.push({
        block: 'Файлы проекта',
        code: 'PROJECT_FILES_UNAVAILABLE',
        message: `Недоступные материалы: ${unresolved.length}.`,
        details: unresolved,
      })
    if (failures.length === 0) return 'ready'
    const told = failures.map(({ block, message }) => `${block}: ${message}`).join('; ')
    const error = { code: 'PROJECT_RUNTIME_RESTORE_FAILED', message: `Проект открыт. Ошибки восстановления: ${told}` }
    publishProject('project-shell.runtime.failed.v1', { runtimeStatus: 'degraded', error, failures })
    warn(error.code, error.message, { failures })
    return 'degraded'
  }

  /** One restoration at a time; a newer project cuts the one in progress short. */
  async function restore(project: ProjectDocument, isCurrent: () => boolean): Promise<RuntimeStatus> {
    restoring?.dispose(codedError('PROJECT_RUNTIME_REPLACED', 'Открыт другой проект.'))
    const boundary = createOperationBoundary({ timeoutMs: runtimeRestoreTimeoutMs })
    restoring = boundary
    const result = restorations.then(() => runRestoration(project, boundary, isCurrent))
    restorations = result.catch(() => {})
    try {
      return await result
    } finally {
      boundary.dispose()
      if (restoring === boundary) restoring = undefined
    }
  }

  /** Tells of the project that has just become the open one, and brings back its sources. */
  async function activate(reason: string, project: ProjectDocument) {
    const isCurrent = whileOpen()
    publishActivation('project-shell.activated.v1', { reason, runtimeStatus: 'restoring' })
    return { isCurrent, runtimeStatus: await restore(project, isCurrent) }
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

  /** The page hears of the operator's own change before it gets the answer. */
  function edit(change: (document: ProjectDocument) => unknown): ProjectDocument {
    const project = coordinator.updateActive((document) => void change(document))
    updates.hurry()
    return project
  }

  function updateShowQueue(update: {
    readonly projectId: string
    readonly sessionGeneration: number
    readonly queue: unknown
  }): ProjectDocument {
    const stale = () => codedError('PROJECT_SHOW_QUEUE_STALE', 'Открыт другой проект.')
    if (update.sessionGeneration !== coordinator.sessionToken()) throw stale()
    return edit((document) => {
      if (document.projectId !== update.projectId) throw stale()
      const next = normalizeStoredShowQueue(update.queue)
      const stored = document.workspace.showQueue
      // An older page knows one queue only: its steps belong to the selected one.
      document.workspace.showQueue =
        stored?.version === 2 && next.version === 1
          ? {
              ...stored,
              queues: stored.queues.map((queue) =>
                queue.id === stored.selectedQueueId ? { ...queue, steps: next.steps } : queue,
              ),
            }
          : next
    })
  }

  async function removePage({ pageId }: { readonly pageId: string }): Promise<ProjectDocument> {
    if (pageId === 'compositions') throw new Error('PROJECT_PAGE_AUTOMATIC')
    const document = snapshot()
    requirePage(document, pageId)
    if (removeOutputPage(document, pageId)) return edit((current) => removeOutputPage(current, pageId))
    if (document.workspace.catalog.pages.length === 1) throw codedError('PROJECT_LAST_PAGE', 'Последнюю страницу удалить нельзя.')
    if (!removeCatalogPage) throw new Error('PROJECT_CATALOG_REMOVE_OWNER_REQUIRED')
    await removeCatalogPage(pageId)
    updates.hurry()
    return snapshot()
  }

  async function dispose(): Promise<void> {
    disposed = true
    useCase += 1
    restoring?.dispose()
    stopListening()
    updates.dispose()
    events.dispose()
    await restorations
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
    updateShowQueue,
    updateStreamAudioMix: ({ mix }: { readonly mix: unknown }) =>
      edit(({ workspace }) => {
        workspace.streamScene.audioMix = normalizeStreamAudioMix(mix, normalizeStreamAudioMix(workspace.streamScene.audioMix))
      }),
    createCatalogOutputPage: ({ outputId, name }: { readonly outputId: string; readonly name?: string | undefined }) =>
      edit((document) => ensureOutputPage(document, outputId, name, { replace: true })),
    ensureCatalogOutputPage: ({ outputId, name }: { readonly outputId: string; readonly name?: string | undefined }) =>
      edit((document) => ensureOutputPage(document, outputId, name)),
    bindCatalogOutputPage: ({ outputId, pageId }: { readonly outputId: string; readonly pageId: string | null }) =>
      edit((document) => bindOutputPage(document, outputId, pageId)),
    selectCatalogPage: ({ pageId }: { readonly pageId: string }) => edit((document) => selectPage(document, pageId)),
    addCatalogPage: () => edit(addPage),
    renameCatalogPage({ pageId, name }: { readonly pageId: string; readonly name: string }) {
      const trimmed = requirePageName(name)
      return edit((document) => (requirePage(document, pageId).name = trimmed))
    },
    reorderCatalogPages: (move: { readonly pageId: string; readonly targetId: string; readonly after?: boolean | undefined }) =>
      edit((document) => reorderPages(document, move.pageId, move.targetId, move.after === true)),
    moveCatalogMaterial: (move: CatalogMove) => edit((document) => moveCatalog(document, move)),
    updateCatalogPage: (update: PageUpdate) => edit((document) => updatePage(document, update)),
    removePageMaterial: ({ pageId, materialId }: { readonly pageId: string; readonly materialId: string }) =>
      edit((document) => unlinkPageMaterial(document, pageId, materialId)),
    setMaterialCompact: ({ materialId, compact }: { readonly materialId: string; readonly compact: boolean }) =>
      edit((document) => setCompact(document, materialId, compact)),
    removeCatalogPage: removePage,
    getCurrentLocation: () => location,
    subscribe: events.subscribe,
    /** Tells the operator what he has to know of his work. */
    warn,
    dispose,
  })
}

export type ProjectApplicationService = ReturnType<typeof createProjectApplicationService>
