import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { deepEqual } from '#contracts/core/deep-equal.ts'
import { ownField } from '#contracts/core/shape.ts'
import { PROJECT_FORMAT, type Material, type ProjectDocument } from '#contracts/project/project-document.ts'
import { projectFileReferences } from '#contracts/project/project-file-references.ts'
import { cloneProjectDocument, validateProjectDocument } from '#contracts/project/validate-project-document.ts'
import { recoverLegacyUnpagedMaterials } from '#domain/catalog/catalog-rules.ts'
import { assertProjectRepository } from '#ports/core/port-checks.ts'
import { createPublisher } from '../core/publisher.ts'

/** A file that a save copied beside the project, and the source that now names it. */
export interface ProjectFileBinding {
  readonly key: string
  readonly source: Readonly<Record<string, unknown>>
  readonly sourceUrl?: string
}

export interface MissingProjectFile {
  readonly id: string
  readonly name: string
  readonly uri: string
}

export interface ProjectWriteResult {
  readonly location: string
  readonly bytes: number
  readonly revision: number
  readonly fileBindings?: readonly ProjectFileBinding[]
  readonly missingFiles?: readonly MissingProjectFile[]
  /** The project's folder was gone and has been made anew. */
  readonly madeFolder?: boolean
  /** Nothing lay where the project was saved to. */
  readonly madeFile?: boolean
  /** Where a version lies that somebody else had saved over the one that was open here. */
  readonly keptVersion?: string
}

/** Tells one saved version of a project from every other. */
export type ProjectVersion = Pick<ProjectDocument, 'projectId' | 'revision' | 'updatedAt'>

export interface ProjectRepository {
  read(location: string, options: { readonly raw: true }): Promise<unknown>
  /** `replaces` is the version that the document was made from. */
  writeAtomic(location: string, document: ProjectDocument, replaces: ProjectVersion): Promise<ProjectWriteResult>
}

export interface UnresolvedFile {
  readonly materialId: string
  readonly uri: string
  readonly name: string
}

export interface ResolvedProject {
  readonly project: ProjectDocument
  readonly bindings?: readonly { readonly materialId: string; readonly resolvedPath: string }[]
  readonly unresolved?: readonly UnresolvedFile[]
}

export interface ProjectStateCoordinatorOptions {
  readonly repository: ProjectRepository
  /** Any stored document, of any supported generation, as one of today. */
  readonly migrate: (document: unknown) => Promise<ProjectDocument> | ProjectDocument
  readonly resolvePaths?: (
    document: ProjectDocument,
    place: { readonly location: string },
  ) => Promise<ResolvedProject | ProjectDocument> | ResolvedProject | ProjectDocument
  readonly now: () => string
}

interface OpenCandidate {
  readonly generation: number
  readonly location: string
  /** Made from a file of the previous generation, which it must never be written over. */
  readonly isConverted: boolean
  readonly project: ProjectDocument
  readonly bindings: NonNullable<ResolvedProject['bindings']>
  readonly unresolved: readonly UnresolvedFile[]
}

/** The one owner of the open project. Everybody else works on copies and changes it through `updateActive`. */
export function createProjectStateCoordinator({
  repository,
  migrate,
  resolvePaths = (document) => document,
  now,
}: ProjectStateCoordinatorOptions) {
  assertProjectRepository(repository)
  if (typeof migrate !== 'function' || typeof now !== 'function') throw new TypeError('Нужны migrate() и now().')

  /** Always valid and in normal form, and never changed in place: a plain copy of it is as good as a validated one. */
  let active: ProjectDocument | undefined
  /** The project as it stands on disk; the same record as `active` until the first change. */
  let baseline: ProjectDocument | undefined
  let unresolved: readonly UnresolvedFile[] = []
  /** The project file that `unresolved` was looked for beside. */
  let openedFrom = ''
  /** Rises with every change of the document. */
  let generation = 0
  /** Rises whenever another project becomes the open one. */
  let session = 0
  let saves: Promise<unknown> = Promise.resolve()
  const events = createPublisher()

  function requireActive(): ProjectDocument {
    if (!active) throw new Error('PROJECT_NOT_OPEN')
    return active
  }

  function tell(type: string, fields: object = {}): void {
    const { projectId, revision } = requireActive()
    events.publish({ type, projectId, revision, generation, ...fields })
  }

  function publish(type: string, fields?: object): ProjectDocument {
    tell(type, fields)
    return deepCopy(requireActive())
  }

  async function findFiles(document: ProjectDocument, location: string): Promise<ResolvedProject> {
    const resolved = await resolvePaths(document, { location })
    return 'workspace' in resolved ? { project: resolved } : resolved
  }

  async function prepareOpen(location: string): Promise<OpenCandidate> {
    generation += 1
    const own = generation
    const stored = await repository.read(location, { raw: true })
    const current = cloneProjectDocument(await migrate(stored))
    const result = await findFiles(recoverLegacyUnpagedMaterials(current), location)
    return Object.freeze({
      generation: own,
      location,
      isConverted: ownField(stored, 'format') !== PROJECT_FORMAT,
      project: cloneProjectDocument(result.project),
      bindings: structuredClone(result.bindings ?? []),
      unresolved: structuredClone(result.unresolved ?? []),
    })
  }

  function commitPrepared(candidate: OpenCandidate): ProjectDocument {
    if (candidate?.generation !== generation) throw new Error('PROJECT_CANDIDATE_STALE')
    active = baseline = cloneProjectDocument(candidate.project)
    unresolved = candidate.unresolved
    openedFrom = candidate.location
    session += 1
    return publish('project.committed.v1')
  }

  function activateNew(document: ProjectDocument): ProjectDocument {
    const copy = cloneProjectDocument(document)
    generation += 1
    session += 1
    active = copy
    baseline = undefined
    unresolved = []
    return publish('project.created.v1')
  }

  /** Points entries at the copies beside the project, but leaves alone what was changed while the file was written. */
  function applyBindings(target: ProjectDocument, written: ProjectDocument, bindings: readonly ProjectFileBinding[]): void {
    const byKey = new Map(bindings.map((binding) => [binding.key, binding]))
    const writtenEntries = new Map(projectFileReferences(written).map(({ key, entry }) => [key, entry]))
    for (const { key, entry } of projectFileReferences(target)) {
      const binding = byKey.get(key)
      const before = writtenEntries.get(key)
      if (!binding || !before) continue
      if (!deepEqual(entry.source, before.source) || entry.sourceUrl !== before.sourceUrl) continue
      entry.source = structuredClone(binding.source) as typeof entry.source
      if (binding.sourceUrl !== undefined) entry.sourceUrl = binding.sourceUrl
    }
  }

  async function write(location: string, ownSession: number, ownProject: string): Promise<ProjectDocument> {
    const requireCurrent = (): ProjectDocument => {
      if (session !== ownSession || active?.projectId !== ownProject)
        throw codedError('PROJECT_SAVE_SUPERSEDED', 'Сохранённый проект уже не является текущим.')
      return active
    }
    const written = deepCopy(requireCurrent())
    const { projectId, revision, updatedAt } = written
    written.revision += 1
    written.updatedAt = now()
    const result = await repository.writeAtomic(location, deepCopy(written), { projectId, revision, updatedAt })
    const { fileBindings = [], missingFiles = [], madeFolder = false, madeFile = false, keptVersion } = result
    // Edits made while the file was written are in the active document: only what the save itself decides is set.
    const next = deepCopy(requireCurrent())
    next.revision = written.revision
    next.updatedAt = written.updatedAt
    if (fileBindings.length > 0) {
      applyBindings(next, written, fileBindings)
      applyBindings(written, structuredClone(written), fileBindings)
    }
    baseline = validateProjectDocument(written)
    active = validateProjectDocument(next)
    return publish('project.saved.v1', { location, missingFiles, madeFolder, madeFile, keptVersion })
  }

  /** Looks again for files that the opening did not find: a cloud brings a project before its films, and sticks are plugged in. */
  async function findMissing(): Promise<void> {
    if (unresolved.length === 0) return
    const own = session
    const { project } = await findFiles(deepCopy(requireActive()), openedFrom)
    const found = new Map(project.workspace.materials.map(({ id, source }) => [id, source]))
    const isFound = ({ id, source }: Material) => !source.lastKnownPath && found.get(id)?.lastKnownPath !== undefined
    // A change of nothing would still end the opening of another project.
    if (session !== own || !active?.workspace.materials.some(isFound)) return
    updateActive(({ workspace }) => {
      for (const material of workspace.materials.filter(isFound)) material.source = found.get(material.id) ?? material.source
    })
  }

  async function save(location: string): Promise<ProjectDocument> {
    const { projectId } = requireActive()
    const ownSession = session
    const result = saves.then(() => write(location, ownSession, projectId))
    saves = result.catch(() => {})
    return result
  }

  function updateActive(mutator: (document: ProjectDocument) => ProjectDocument | void): ProjectDocument {
    const current = requireActive()
    if (typeof mutator !== 'function') throw new TypeError('Нужен mutator проекта.')
    const copy = deepCopy(current)
    const next = validateProjectDocument(mutator(copy) ?? copy)
    // The mutator may have kept parts of its document: that one goes to the caller.
    active = deepCopy(next)
    generation += 1
    tell('project.updated.v1')
    return next
  }

  function hasUnsavedChanges(): boolean {
    if (!active || active === baseline) return false
    if (!baseline) return true
    const content = ({ revision: _revision, updatedAt: _updatedAt, ...rest }: ProjectDocument) => rest
    return !deepEqual(content(active), content(baseline))
  }

  return Object.freeze({
    prepareOpen,
    commitPrepared,
    open: async (location: string) => commitPrepared(await prepareOpen(location)),
    activateNew,
    findMissing,
    save,
    updateActive,
    snapshot: () => (active ? deepCopy(active) : null),
    /** A copy of what is picked from the open project: in a large one far quicker than a copy of everything. */
    read: <Part>(pick: (document: ProjectDocument | null) => Part): Part => deepCopy(pick(active ?? null)),
    hasUnsavedChanges,
    subscribe: events.subscribe,
    async whenIdle(): Promise<void> {
      await saves
    },
    sessionToken: () => session,
    unresolvedPaths: () => structuredClone(unresolved),
  })
}

export type ProjectStateCoordinator = ReturnType<typeof createProjectStateCoordinator>
