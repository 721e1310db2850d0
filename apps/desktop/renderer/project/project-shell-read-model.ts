import { COMPOSITIONS_PAGE_ID } from '#contracts/composition/composition.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { DomainEvent } from '#contracts/core/envelopes.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { ALL_MATERIALS, type Catalog, type ProjectDocument } from '#contracts/project/project-document.ts'
import { defaultWorkingPage } from '#domain/catalog/catalog-rules.ts'
import { isSameWork } from '#domain/project/is-same-work.ts'
import { failureCode } from '../toolkit/user-facing-error.ts'

export interface RecentProject {
  readonly location: string
  readonly title: string
  readonly openedAt: string
}

export interface ProjectShellSnapshot {
  readonly status: 'empty' | 'busy' | 'ready'
  /** Rises with every project that becomes the open one. */
  readonly generation: number
  readonly projectId: string | null
  readonly title: string
  readonly revision: number | null
  readonly location: string | null
  readonly canSave: boolean
  readonly catalog: Partial<Catalog> & { readonly compactMaterialIds?: readonly string[] }
  readonly recentProjects: readonly RecentProject[]
  readonly error: { readonly code: string; readonly message: string } | null
  readonly warning: { readonly code: string; readonly message: string; readonly details?: unknown } | null
  readonly runtimeStatus?: string
}

interface ProjectShellEvent extends DomainEvent {
  readonly project?: ProjectDocument
  readonly location?: string | null
  readonly sessionGeneration?: number | null
  readonly reason?: string
  readonly runtimeStatus?: string
  readonly warning?: ProjectShellSnapshot['warning']
}

export interface ProjectShellReadModelOptions {
  readonly service: { subscribe(listener: (event: DomainEvent) => void): () => void }
  readonly recentProjects: { subscribe(listener: (list: readonly RecentProject[]) => void): () => void }
}

const READY_EVENTS = new Set(['project-shell.created.v1', 'project-shell.opened.v1', 'project-shell.recovered.v1'])

const SAVED_EVENTS = new Set(['project-shell.saved.v1', 'project-shell.saved-as.v1'])
const SAVE_WARNINGS = new Set(['PROJECT_FILES_NOT_COPIED', 'PROJECT_PLACE_CHANGED', 'RECENT_PROJECTS_UPDATE_FAILED'])

/** Saved, the work is as safe as any other. */
const UNSAVED_WORK_WARNINGS = new Set([
  'PROJECT_UNSAVED_WORK_RESUMED',
  'UNSAVED_WORK_NOT_KEPT',
  'UNSAVED_WORK_UNREADABLE',
  'LEGACY_PROJECT_IMPORTED',
])

const EMPTY: ProjectShellSnapshot = {
  status: 'empty',
  generation: 0,
  projectId: null,
  title: 'Нет открытого проекта',
  revision: null,
  location: null,
  canSave: false,
  catalog: { activePageId: 'page-1', pages: [] },
  recentProjects: [],
  error: null,
  warning: null,
}

/** What the operator page knows of the open project: the only state that its controllers share. */
export function createProjectShellReadModel({ service, recentProjects }: ProjectShellReadModelOptions) {
  let state = EMPTY
  let lastActivation: number | null | undefined
  /** A new project as it was made, and the open one as it is. */
  let created: ProjectDocument | null = null
  let current: ProjectDocument | null = null
  /** What the last save warned of is over with the next one. */
  let warnedBySave: ProjectShellSnapshot['warning'] = null
  const listeners = new Set<(snapshot: ProjectShellSnapshot) => void>()

  const snapshot = () => deepCopy(state)

  function change(fields: Partial<ProjectShellSnapshot>): void {
    state = { ...state, ...fields }
    for (const listener of [...listeners]) listener(snapshot())
  }

  /** An activation, or the first event of a project whose activation this page missed. */
  function opensAnother({ type, sessionGeneration }: ProjectShellEvent): boolean {
    if (type === 'project-shell.activated.v1') return true
    return READY_EVENTS.has(type) && (sessionGeneration === undefined || sessionGeneration !== lastActivation)
  }

  function endsWarning({ type }: ProjectShellEvent): boolean {
    const { warning } = state
    if (!SAVED_EVENTS.has(type) || !warning) return false
    if (UNSAVED_WORK_WARNINGS.has(warning.code)) return true
    if (!SAVE_WARNINGS.has(warning.code)) return false
    const isOld = warning === warnedBySave
    warnedBySave = warning
    return isOld
  }

  function onProjectEvent(event: ProjectShellEvent): void {
    if (event.type === 'project-shell.profile-warning.v1') {
      change({ warning: event.warning ?? null })
      return
    }
    const { project } = event
    if (!project) return
    const generation = state.generation + (opensAnother(event) ? 1 : 0)
    const activated = event.type === 'project-shell.activated.v1'
    if (activated) {
      lastActivation = event.sessionGeneration
      created = event.reason === 'created' ? project : null
    }
    current = project
    const { catalog, materials } = project.workspace
    const compactMaterialIds = materials.filter(({ settings }) => settings.compact === true).map(({ id }) => id)
    change({
      status: 'ready',
      generation,
      projectId: project.projectId,
      title: project.title,
      revision: project.revision,
      location: event.location ?? null,
      canSave: Boolean(project.projectId),
      catalog: catalog ? { ...deepCopy(catalog), compactMaterialIds } : state.catalog,
      error: null,
      ...(activated || endsWarning(event) ? { warning: null } : {}),
      ...(event.runtimeStatus === undefined ? {} : { runtimeStatus: event.runtimeStatus }),
    })
  }

  const subscriptions = [
    service.subscribe((event) => onProjectEvent(event as ProjectShellEvent)),
    recentProjects.subscribe((list) => change({ recentProjects: list })),
  ]

  return Object.freeze({
    snapshot,
    /** Names the open project, and each opening of it. */
    session: () => `${state.projectId}:${state.generation}`,
    /** The number of this opening in this run of the studio: the same for a page that comes back. */
    opening: () => lastActivation ?? 0,
    subscribe(listener: (snapshot: ProjectShellSnapshot) => void) {
      listeners.add(listener)
      listener(snapshot())
      return () => void listeners.delete(listener)
    },
    /** As the open project has it, whether its file is there or not. */
    material: (materialId: string) => current?.workspace.materials.find(({ id }) => id === materialId),
    /** The page that takes files now. That of the compositions takes none. */
    receivingPage(): string | undefined {
      const { activePageId } = state.catalog
      if (activePageId && activePageId !== ALL_MATERIALS && activePageId !== COMPOSITIONS_PAGE_ID) return activePageId
      return current ? defaultWorkingPage(current)?.id : undefined
    },
    /** Whether a material of the open project was made from this file. */
    hasFile: (location: string) => current?.workspace.materials.some(({ source }) => source.lastKnownPath === location) === true,
    /** Whether a new project is still as empty as it was made: nobody has to be asked about it. */
    isUntouched: () => created !== null && current !== null && isSameWork(created, current),
    setBusy: () => change({ status: 'busy', error: null }),
    /** The operator has read it. */
    clearError: () => change({ error: null }),
    setError(error: unknown) {
      const message = errorMessage(error)
      change({
        status: state.projectId ? 'ready' : 'empty',
        error: { code: failureCode(error) ?? (message || 'PROJECT_OPERATION_FAILED'), message },
      })
    },
    dispose() {
      for (const unsubscribe of subscriptions) unsubscribe()
      listeners.clear()
    },
  })
}

export type ProjectShellReadModel = ReturnType<typeof createProjectShellReadModel>
