import { COMPOSITION_COPY, COMPOSITION_REMOVE, COMPOSITION_SAVE } from '#contracts/composition/composition-command.ts'
import { compositionLayers } from '#contracts/composition/composition-layers.ts'
import { validateCompositionReferences } from '#contracts/composition/composition-references.ts'
import { compositionInvalid, normalizeComposition, type Composition } from '#contracts/composition/composition.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import { isOneOf, isRecord, isText, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { isPreviewMaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import { clearCompositionReferences, copyCompositionLayers } from '#domain/composition/composition-edits.ts'
import type { SceneSourceOwner, SceneSourceResolver } from '#ports/scene/scene-sources.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { appendMaterialToCatalogue, captureMaterialImportTarget } from '../material/material-import-target.ts'
import type { ProjectStateCoordinator } from '../project/project-state-coordinator.ts'
import { isComposition, prepareComposition, type CompositionMaterial } from './prepare-composition.ts'

export interface CompositionServiceOptions {
  readonly projectCoordinator: Pick<ProjectStateCoordinator, 'snapshot' | 'updateActive' | 'sessionToken'>
  /** The sources of all other kinds of materials. */
  readonly materialSources: SceneSourceResolver
  /** Takes a material out of every scene and out of the project. */
  readonly removeMaterial: (materialId: string) => Promise<unknown>
  /** Shows a changed material anew wherever it stands. */
  readonly refreshMaterial: (materialId: string) => Promise<unknown>
  readonly idFactory: () => string
}

const MAX_NAME_LENGTH = 180
const COPY_ENDING = ' — копия'

const isCommandType = isOneOf([COMPOSITION_SAVE, COMPOSITION_COPY, COMPOSITION_REMOVE])
const notFound = (message: string) => codedError('COMPOSITION_NOT_FOUND', message)
const replaced = (message: string) => codedError('COMPOSITION_PROJECT_REPLACED', message)

function readLabel(label: unknown): string {
  const name = isText(label) ? label.trim() : ''
  if (name === '' || name.length > MAX_NAME_LENGTH) throw compositionInvalid('Введите название композиции до 180 символов.')
  return name
}

/** Scenes name what they could not make ready for a stage. */
const unreadyMaterialOf = (error: unknown) => ownField(ownField(error, 'details'), 'materialId')

const nameOfCopy = (name: string) => name.slice(0, MAX_NAME_LENGTH - COPY_ENDING.length).trimEnd() + COPY_ENDING

const materialsOf = (project: ProjectDocument | null): ReadonlyMap<string, Material> =>
  new Map(project?.workspace.materials.map((material) => [material.id, material]))

/** Puts an entry directly behind another, or at the end when that one is missing. */
function insertBehind<Entry>(list: Entry[], isSource: (entry: Entry) => boolean, entry: Entry): void {
  const index = list.findIndex(isSource)
  list.splice(index < 0 ? list.length : index + 1, 0, entry)
}

function insertCopy({ workspace }: ProjectDocument, sourceId: string, copy: CompositionMaterial): void {
  if (!workspace.materials.some(({ id }) => id === sourceId)) throw notFound('Композиция удалена.')
  insertBehind(workspace.materials, ({ id }) => id === sourceId, copy)
  const isSource = (id: string) => id === sourceId
  insertBehind((workspace.catalog.materialOrder ??= []), isSource, copy.id)
  for (const { materialIds } of workspace.catalog.pages)
    if (materialIds.includes(sourceId)) insertBehind(materialIds, isSource, copy.id)
}

/** Owns the materials that lay out other materials as layers of one picture. */
export function createCompositionService({
  projectCoordinator,
  materialSources,
  removeMaterial,
  refreshMaterial,
  idFactory,
}: CompositionServiceOptions) {
  const executor = createCommandExecutor()
  const commands = createSerialQueue()
  /** Which composition was taken to which surface, in which opening of a project. */
  const taken = new Set<string>()

  const findComposition = (materialId: unknown): CompositionMaterial | undefined => {
    const material = materialsOf(projectCoordinator.snapshot()).get(String(materialId))
    return isComposition(material) ? material : undefined
  }

  const createMaterial = (name: string, composition: Composition, settings = {}): CompositionMaterial => {
    const id = idFactory()
    const source = { uri: `composition:${id}` }
    return { id, kind: 'composition', name, source, settings: structuredClone(settings), composition }
  }

  function writeComposition(materialId: string, { name, composition }: Pick<CompositionMaterial, 'name' | 'composition'>): void {
    projectCoordinator.updateActive(({ workspace }) => {
      const material = workspace.materials.find(({ id }) => id === materialId)
      if (!isComposition(material)) throw notFound('Композиция удалена.')
      Object.assign(material, { name, composition: structuredClone(composition) })
      // One that comes back may name what has left the project meanwhile: it could never be shown again.
      const gone = new Set(compositionLayers(composition).flatMap(({ materialId }) => materialId ?? []))
      for (const { id } of workspace.materials) gone.delete(id)
      clearCompositionReferences(material.composition, gone)
    })
  }

  function append(materials: readonly CompositionMaterial[]): void {
    const target = captureMaterialImportTarget(projectCoordinator.snapshot())
    projectCoordinator.updateActive((document) => {
      for (const material of materials) appendMaterialToCatalogue(document, material, target)
    })
  }

  /** A composition that can't be shown as changed goes back to what it was. */
  async function saveExisting(before: CompositionMaterial, name: string, composition: Composition): Promise<void> {
    const session = projectCoordinator.sessionToken()
    const isCurrent = () => session === projectCoordinator.sessionToken()
    writeComposition(before.id, { name, composition })
    try {
      await refreshMaterial(before.id)
    } catch (failure) {
      if (!isCurrent() || !findComposition(before.id)) throw failure
      try {
        writeComposition(before.id, before)
        await refreshMaterial(before.id)
      } catch (error) {
        // Layers that are away keep both from being shown: the stages have never changed.
        const unready = unreadyMaterialOf(failure)
        if (unready !== undefined && unready === unreadyMaterialOf(error)) throw failure
        throw new AggregateError([failure, error], 'Не удалось восстановить композицию.', { cause: failure })
      }
      throw failure
    }
    if (!isCurrent()) throw replaced('Проект изменился во время обновления композиции.')
  }

  async function save(payload: PlainRecord, source: CompositionMaterial | undefined) {
    const composition = normalizeComposition(payload['composition'])
    validateCompositionReferences(composition, materialsOf(projectCoordinator.snapshot()), source?.id)
    const name = readLabel(payload['label'])
    if (source) {
      await saveExisting(source, name, composition)
      return { ok: true as const, materialId: source.id }
    }
    const material = createMaterial(name, composition)
    append([material])
    return { ok: true as const, materialId: material.id }
  }

  function copy(payload: PlainRecord, source: CompositionMaterial | undefined) {
    if (!source && payload['materialId'] !== null) throw notFound('Выберите композицию для копирования.')
    const original = normalizeComposition(payload['composition'] ?? source?.composition)
    const composition = copyCompositionLayers(original, idFactory)
    validateCompositionReferences(composition, materialsOf(projectCoordinator.snapshot()))
    const name = readLabel(payload['label'] ?? source?.name)
    const material = createMaterial(nameOfCopy(name), composition, source?.settings)
    const result = { ok: true as const, materialId: material.id, material }
    if (source) {
      projectCoordinator.updateActive((document) => insertCopy(document, source.id, material))
      return result
    }
    // A draft that was never saved is saved with its copy: otherwise only the copy would remain of it.
    const saved = createMaterial(name, original)
    append([saved, material])
    return { ...result, originalMaterialId: saved.id }
  }

  async function remove(source: CompositionMaterial | undefined) {
    if (!source) throw notFound('Выберите композицию для удаления.')
    await removeMaterial(source.id)
    return { ok: true as const, materialId: source.id }
  }

  function execute(type: string, payload: PlainRecord) {
    const project = projectCoordinator.snapshot()
    const { projectId, materialId } = payload
    if (!project || (projectId !== undefined && projectId !== project.projectId))
      throw replaced('Откройте проект, в котором редактируется композиция.')
    const source = materialId ? findComposition(materialId) : undefined
    if (materialId && !source) throw notFound('Композиция отсутствует в проекте.')
    if (type === COMPOSITION_REMOVE) return remove(source)
    return type === COMPOSITION_COPY ? copy(payload, source) : save(payload, source)
  }

  async function handle(command: unknown) {
    const type = ownField(command, 'type')
    const payload = ownField(command, 'payload')
    if (!isCommandType(type) || !isRecord(payload))
      throw codedError('COMPOSITION_COMMAND_INVALID', 'Неизвестная команда композиции.')
    const session = projectCoordinator.sessionToken()
    return executor.run(structuredClone({ ...(command as PlainRecord), type, payload }), (own) =>
      commands.run(() => {
        if (session !== projectCoordinator.sessionToken()) throw replaced('Проект изменился во время редактирования.')
        return execute(own.type, own.payload)
      }),
    )
  }

  /** All that a composition shows, also by way of others, and what of it has left the project; nothing for other materials. */
  function shownBy(materialId: string) {
    const materials = materialsOf(projectCoordinator.snapshot())
    if (!isComposition(materials.get(materialId))) return undefined
    const reached = new Set([materialId])
    for (const id of reached) {
      const material = materials.get(id)
      for (const layer of isComposition(material) ? compositionLayers(material.composition) : [])
        if (layer.materialId !== null) reached.add(layer.materialId)
    }
    return [...reached].filter((id) => !isComposition(materials.get(id))).map((id) => ({ id, isThere: materials.has(id) }))
  }

  const canRestore = (materialId: string): boolean | undefined =>
    shownBy(materialId)?.every(({ id, isThere }) => isThere && materialSources.canRestore?.(id) !== false)

  function whenPrepared(materialId: string): Promise<unknown> | undefined {
    const preparations = shownBy(materialId)?.flatMap(({ id }) => materialSources.whenPrepared?.(id) ?? []) ?? []
    return preparations.length > 0 ? Promise.all(preparations) : undefined
  }

  /** No song and no film begins to sound in the hall because a project is opened that had it on air. */
  function isHeard(materialId: string, { surface = 'preview', sourceSurface = surface }: SceneSourceRequest): boolean {
    const place = `${projectCoordinator.sessionToken()} ${surface} ${materialId}`
    if (isPreviewMaterialSurface(sourceSurface)) taken.add(place)
    return taken.has(place)
  }

  function resolveSceneSource(materialId: string, request: SceneSourceRequest = {}) {
    const materials = materialsOf(projectCoordinator.snapshot())
    const material = materials.get(materialId)
    if (!isComposition(material)) return null
    const areFilesHeard = isHeard(materialId, request)
    return prepareComposition(material, { materials, resolveMaterial: materialSources.resolve, request, areFilesHeard })
  }

  return Object.freeze({
    handle,
    canRestore,
    whenPrepared,
    resolveSceneSource,
    whenIdle: commands.whenIdle,
  }) satisfies SceneSourceOwner & PlainRecord
}

export type CompositionService = ReturnType<typeof createCompositionService>
