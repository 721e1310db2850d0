import { codedError, failureOf, type Failure } from '#contracts/core/coded-error.ts'
import { FILE_SILENCE, isFileSilence } from '#contracts/material/file-silence.ts'
import type { MaterialLibraryEvent, MaterialReadyEvent, MaterialRemovedEvent } from '#contracts/material/material-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { createMaterialOperationScope } from '../core/material-operation-scope.ts'
import { patiently } from '../core/patiently.ts'
import type { ProjectStateCoordinator } from '../project/project-state-coordinator.ts'
import { appendMaterialToCatalogue, captureMaterialImportTarget } from './material-import-target.ts'
import { restoreMaterials } from './restore-materials.ts'

/** What a library of materials needs of the open project. */
export type MaterialProject = Pick<
  ProjectStateCoordinator,
  'read' | 'snapshot' | 'updateActive' | 'sessionToken' | 'subscribe' | 'findMissing'
>

export interface MaterialLibraryOptions<Domain extends string, Loaded, Ready extends MaterialReadyEvent<Domain>> {
  readonly kind: string
  /** What the types of its events begin with. */
  readonly domain: Domain
  readonly projectCoordinator: MaterialProject
  readonly idFactory: () => string
  readonly publish: (event: Ready | MaterialLibraryEvent<Domain>) => void
  /** Makes ready what can be shown of a material: one of the project, or one that is to join it. */
  readonly load: (
    material: Pick<Material, 'id' | 'source' | 'positions' | 'metadata'> & { readonly settings?: Material['settings'] },
  ) => Promise<Loaded>
  /** Those whose loading takes no time: they need not wait for the others when a project is opened. */
  readonly comesAtOnce?: (material: Material) => boolean
  /** Those whose loading takes so long that it comes last when a project is opened. */
  readonly takesLong?: (material: Material) => boolean
  /** Whether something has to be made for it first that takes minutes: neither the opening nor another material waits for that. */
  readonly takesMinutes?: (material: Material) => Promise<boolean>
  /** The files of a loaded material lie where it says now. Mostly they did before. */
  readonly relocate: (loaded: Loaded, material: Material) => void
  /** Lets go of what was loaded. */
  readonly close: (loaded: Loaded) => unknown
  readonly createMaterial: (id: string, loaded: Loaded, location: string) => Material
  readonly readyEvent: (loaded: Loaded, material: Material) => Ready
  /** For failures that have no code of their own. */
  readonly failureCode: string
  /** Whether the machine may only have been too busy: then a material of the project is tried once more. */
  readonly isOverload?: (error: unknown) => boolean
}

/**
 * The materials of one kind in the open project, and what is loaded of them: from the import or the opening of the project
 * until they are removed or another project is opened. One that can't be loaded stays in the project and says why.
 */
export function createMaterialLibrary<Domain extends string, Loaded, Ready extends MaterialReadyEvent<Domain>>({
  kind,
  domain,
  projectCoordinator,
  idFactory,
  publish,
  load,
  comesAtOnce,
  takesLong,
  takesMinutes,
  relocate,
  close,
  createMaterial,
  readyEvent,
  failureCode,
  isOverload = () => false,
}: MaterialLibraryOptions<Domain, Loaded, Ready>) {
  const loaded = new Map<string, Loaded>()
  const failures = new Map<string, Failure>()
  /** Materials that are being made ready, each with those who wait for the end of that. */
  const preparing = new Map<string, (() => void)[]>()
  const scope = createMaterialOperationScope(projectCoordinator)
  /** Looks again for a material that the open project names and that could not be loaded. */
  let restoreLost = async (_material: Material): Promise<void> => {}

  const find = (materialId: string): Material | undefined =>
    projectCoordinator.read((project) =>
      project?.workspace.materials.find((material) => material.id === materialId && material.kind === kind),
    )

  const ownMaterials = (): readonly Material[] =>
    projectCoordinator.read((project) => project?.workspace.materials.filter((material) => material.kind === kind)) ?? []

  // A save copies files beside the project: the place where they were before may be gone the next minute.
  const stopFollowing = projectCoordinator.subscribe(({ type }) => {
    if (type !== 'project.saved.v1' || loaded.size === 0) return
    for (const material of ownMaterials()) {
      const one = loaded.get(material.id)
      if (one !== undefined) relocate(one, material)
    }
  })

  const preparingEvent = (materialId: string, location: string) =>
    ({ type: `${domain}.preparing.v1`, materialId, location }) as const
  function beginPreparation(event: ReturnType<typeof preparingEvent>): void {
    failures.delete(event.materialId)
    preparing.set(event.materialId, preparing.get(event.materialId) ?? [])
    publish(event)
  }

  function endPreparation(materialId: string): void {
    const waiting = preparing.get(materialId) ?? []
    preparing.delete(materialId)
    for (const tell of waiting) tell()
  }

  /** A file that is gone has no place any more, but the operator knows it by its name. */
  const restoringEvent = ({ id, name, source }: Material) => preparingEvent(id, source.lastKnownPath ?? name)

  const failedEvent = (materialId: string, error: Failure) => ({ type: `${domain}.failed.v1`, materialId, error }) as const

  function publishReady(material: Material, one: Loaded): Ready {
    // The project may have been saved while it was loaded.
    relocate(one, material)
    loaded.set(material.id, one)
    failures.delete(material.id)
    const event = readyEvent(one, material)
    publish(event)
    endPreparation(material.id)
    return event
  }

  function publishFailure(materialId: string, error: unknown): void {
    const failure = failureOf(error, failureCode)
    failures.set(materialId, failure)
    publish(failedEvent(materialId, failure))
    endPreparation(materialId)
  }

  /** Decides where an import lands: work on it may take as long as it likes. */
  function beginImport({ location, catalogScope, pageId }: MaterialImportPayload) {
    const token = scope.begin()
    const target = projectCoordinator.read((project) => captureMaterialImportTarget(project, catalogScope, pageId))
    const id = idFactory()
    beginPreparation(preparingEvent(id, location))

    /** A part of the import: when it fails, the import has failed. */
    async function attempt<Result>(work: () => Promise<Result>): Promise<Result> {
      try {
        const result = await patiently(work)
        scope.assertCurrent(token)
        return result
      } catch (error) {
        if (scope.current(token)) publishFailure(id, error)
        throw error
      }
    }

    const complete = (loadImported: () => Promise<Loaded>): Promise<Ready> =>
      attempt(async () => {
        const one = await loadImported()
        try {
          scope.assertCurrent(token)
          const material = createMaterial(id, one, location)
          projectCoordinator.updateActive((document) => appendMaterialToCatalogue(document, material, target))
          return publishReady(material, one)
        } catch (error) {
          await close(one)
          throw error
        }
      })

    return { id, attempt, complete }
  }

  async function importMaterial(payload: MaterialImportPayload): Promise<Ready> {
    const { id, complete } = beginImport(payload)
    return complete(() => load({ id, source: { uri: '', lastKnownPath: payload.location } }))
  }

  /** Follows the project that was opened. */
  async function synchronizeProject(project: ProjectDocument, { signal }: { readonly signal?: AbortSignal } = {}): Promise<void> {
    if (signal?.aborted) return
    scope.invalidate()
    const token = scope.begin()
    const isCurrent = () => scope.current(token)
    closeAll()
    publish({ type: `${domain}.library.reset.v1` })

    /** A share that wakes up late still brings its materials, one after another. */
    let returning = Promise.resolve()
    function tryAgain(stored: Material, isLast = false): void {
      returning = returning.then(async () => {
        if (!isCurrent() || !find(stored.id)) return
        beginPreparation(restoringEvent(stored))
        await restore(stored, isLast)
      })
    }

    /** What has to be made first, one after another and beside everything else. */
    let making = Promise.resolve()
    async function restore(stored: Material, isLast = false): Promise<void> {
      if (!takesMinutes || !(await takesMinutes(stored))) return finish(stored, isLast)
      making = making.then(async () => {
        if (isCurrent() && find(stored.id)) await finish(stored, isLast)
      })
    }

    async function finish(stored: Material, isLast: boolean): Promise<void> {
      try {
        // Whoever opened the project has looked for the file already.
        if (!stored.source.lastKnownPath) throw codedError('ENOENT', 'Файл не найден.')
        const one = await load(stored)
        // The operator may have removed the material or edited it since the project was opened.
        const material = isCurrent() ? find(stored.id) : undefined
        if (material) publishReady(material, one)
        else await close(one)
      } catch (error) {
        if (!isCurrent() || !find(stored.id)) return
        publishFailure(stored.id, error)
        if (isFileSilence(error)) void error.heard.then(() => tryAgain(stored))
        else if (!isLast && isOverload(error)) tryAgain(stored, true)
      }
    }

    restoreLost = async (stored) => {
      await projectCoordinator.findMissing().catch(() => undefined)
      const material = isCurrent() ? find(stored.id) : undefined
      if (material) await restore(material)
    }

    await restoreMaterials(project, {
      kind,
      ...(comesAtOnce && { comesAtOnce }),
      ...(takesLong && { takesLong }),
      isAwaited: ({ id }) => (preparing.get(id)?.length ?? 0) > 0,
      isCurrent,
      // The operator may be quicker than the opening.
      announce: (material) => find(material.id) && beginPreparation(restoringEvent(material)),
      restore: (material) => restore(material),
    })
  }

  /** Has the material taken out of the project, and then lets go of it. */
  async function remove(
    materialId: string,
    removeMaterial: (materialId: string) => Promise<unknown>,
  ): Promise<MaterialRemovedEvent<Domain>> {
    await removeMaterial(materialId)
    return forget(materialId)
  }

  /** Lets go of a material that left the project by other ways. */
  function releaseMaterial(materialId: string): void {
    if (loaded.has(materialId)) forget(materialId)
    else endPreparation(materialId)
  }

  /** Lets go of what was loaded; the material stays. */
  function unload(materialId: string): void {
    const one = loaded.get(materialId)
    loaded.delete(materialId)
    if (one !== undefined) void close(one)
  }

  function forget(materialId: string): MaterialRemovedEvent<Domain> {
    const event = { type: `${domain}.removed.v1`, materialId } as const
    // The project may have been opened again meanwhile, as it was saved before.
    if (find(materialId)) return event
    unload(materialId)
    endPreparation(materialId)
    publish(event)
    return event
  }

  function closeAll(): void {
    const all = [...loaded.values()]
    loaded.clear()
    failures.clear()
    for (const materialId of preparing.keys()) endPreparation(materialId)
    for (const one of all) void close(one)
  }

  /** For whoever has chosen it. One whose file was missing or only half there is tried again: it may have come by now. */
  const whenPrepared = (materialId: string): Promise<void> | undefined => {
    const failure = failures.get(materialId)
    // A place that is silent is asked again as soon as it is heard.
    const lost = failure && failure.code !== FILE_SILENCE ? find(materialId) : undefined
    if (lost) {
      beginPreparation(restoringEvent(lost))
      void restoreLost(lost)
    }
    const waiting = preparing.get(materialId)
    return waiting && new Promise((resolve) => waiting.push(resolve))
  }

  /** What somebody has to hear who was not there before. */
  function currentEvents(): (Ready | MaterialLibraryEvent<Domain>)[] {
    return ownMaterials().map((material) => {
      const one = loaded.get(material.id)
      const failure = failures.get(material.id)
      if (one !== undefined) return readyEvent(one, material)
      return failure ? failedEvent(material.id, failure) : restoringEvent(material)
    })
  }

  return Object.freeze({
    loaded: loaded as ReadonlyMap<string, Loaded>,
    find,
    /** A material that has joined the project by other ways than an import. */
    adopt: publishReady,
    beginImport,
    importMaterial,
    synchronizeProject,
    remove,
    releaseMaterial,
    unload,
    whenPrepared,
    currentEvents,
    dispose(): void {
      scope.dispose()
      stopFollowing()
      closeAll()
    },
  })
}
