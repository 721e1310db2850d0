import { normalizeStreamAudioMix } from '../audio/stream-audio-mix.ts'
import { validateAllCompositionReferences } from '../composition/composition-references.ts'
import { normalizeComposition } from '../composition/composition.ts'
import { deepCopy } from '../core/deep-copy.ts'
import { namedErrors } from '../core/named-errors.ts'
import { areDistinct, isCount, isFilledText, isListOf, isOneOf, isRecord, isText, type PlainRecord } from '../core/shape.ts'
import { normalizeCaptureMode, supportsManualCaptureMode } from '../material/capture-mode.ts'
import { ADDITIONAL_DIRECTION_IDS, RETIRED_DIRECTION_IDS } from '../output/directions.ts'
import { normalizeStoredShowQueue } from '../queue/show-queue.ts'
import { normalizeCatalog } from './normalize-catalog.ts'
import {
  ALL_MATERIALS,
  MAX_PROJECT_BYTES,
  PROJECT_FORMAT,
  PROJECT_SCHEMA_VERSION,
  STREAM_STAGE_MODES,
  type Material,
  type ProjectDocument,
} from './project-document.ts'

const refusal = namedErrors('ProjectContractError')

/** The ids under which older projects may have stored something, the outputs that no longer exist included. */
const isStoredDirection = isOneOf([...ADDITIONAL_DIRECTION_IDS, ...RETIRED_DIRECTION_IDS])
const isStreamStageMode = isOneOf(STREAM_STAGE_MODES)

/**
 * The one gate that every project document passes. A good document is put into its normal form in place and given back;
 * the first fault is thrown and leaves the document half way, so callers validate a copy that they throw away then.
 */
export function validateProjectDocument(value: unknown): ProjectDocument {
  const document = record(value, '$')
  if (document['format'] !== PROJECT_FORMAT) throw refusal('PROJECT_FORMAT_UNSUPPORTED', 'Неверный формат проекта.')
  const { schemaVersion } = document
  if (schemaVersion !== PROJECT_SCHEMA_VERSION)
    throw refusal('PROJECT_SCHEMA_UNSUPPORTED', 'Версия проекта не поддерживается.', { schemaVersion })
  filledText(document['projectId'], 'projectId')
  if (!isCount(document['revision']))
    throw refusal('PROJECT_REVISION_INVALID', 'revision должна быть целым неотрицательным числом.')
  filledText(document['createdAt'], 'createdAt')
  filledText(document['updatedAt'], 'updatedAt')
  text(document['title'], 'title')
  const workspace = record(document['workspace'], 'workspace')

  if (workspace['showQueue'] !== undefined) workspace['showQueue'] = normalizeStoredShowQueue(workspace['showQueue'])
  const materials = validateMaterials(workspace['materials'])
  normalizeCompositions(materials)
  validateCatalog(workspace['catalog'], materials)
  validateScene(workspace['scene'], 'workspace.scene', materials)
  validateDirectionScenes(workspace['directionScenes'], materials)
  validateOverlays(workspace['overlays'])
  validateStreamScene(workspace['streamScene'], materials)
  refuseRuntimeFields(document)

  const valid = document as unknown as ProjectDocument
  foldRetiredDirections(valid)
  return normalizeCatalog(valid)
}

/** A copy in normal form. The argument itself is validated, and with that normalised, first. */
export function cloneProjectDocument(document: unknown): ProjectDocument {
  return deepCopy(validateProjectDocument(document))
}

type Materials = ReadonlyMap<string, Material>

function validateMaterials(value: unknown): Materials {
  if (!Array.isArray(value)) throw refusal('PROJECT_MATERIALS_INVALID', 'workspace.materials должен быть массивом.')
  const materials = new Map<string, Material>()
  for (const [index, entry] of value.entries()) {
    const path = `workspace.materials[${index}]`
    const material = record(entry, path)
    const id = filledText(material['id'], `${path}.id`)
    if (materials.has(id)) throw refusal('PROJECT_DUPLICATE_MATERIAL_ID', `Повторяется material ID: ${id}.`, { id })
    const kind = filledText(material['kind'], `${path}.kind`)
    if (kind === 'capture-session')
      throw refusal('PROJECT_SESSION_SOURCE_FORBIDDEN', 'Сессионный захват нельзя сохранять в проекте.', { id })
    text(material['name'], `${path}.name`)
    const source = record(material['source'], `${path}.source`)
    filledText(source['uri'], `${path}.source.uri`)
    const settings = record(material['settings'], `${path}.settings`)
    if (kind === 'capture' && Object.hasOwn(settings, 'captureMode')) {
      const mode = normalizeCaptureMode(settings['captureMode'])
      if (mode !== null && !supportsManualCaptureMode(source))
        throw refusal('CAPTURE_MODE_UNSUPPORTED', 'Ручной режим доступен для камер и USB-карт захвата.')
    }
    materials.set(id, material as unknown as Material)
  }
  return materials
}

function normalizeCompositions(materials: Materials): void {
  const compositions = [...materials.values()].filter(({ kind }) => kind === 'composition')
  for (const material of compositions) material.composition = normalizeComposition(material.composition)
  validateAllCompositionReferences(materials)
}

function validateCatalog(value: unknown, materials: Materials): void {
  const catalog = record(value, 'workspace.catalog')
  const { pages, outputPages, unpagedMaterialIds, activePageId } = catalog
  if (!Array.isArray(pages)) throw refusal('PROJECT_PAGES_INVALID', 'workspace.catalog.pages должен быть массивом.')
  const pageIds = new Set<string>()
  const boundOutputs = new Set<string>()
  for (const [index, entry] of pages.entries()) {
    const path = `workspace.catalog.pages[${index}]`
    const page = record(entry, path)
    const pageId = filledText(page['id'], `${path}.id`)
    if (pageIds.has(pageId)) throw refusal('PROJECT_DUPLICATE_PAGE_ID', `Повторяется page ID: ${pageId}.`, { pageId })
    pageIds.add(pageId)
    validatePageOutput(page['outputId'], boundOutputs)
    const { materialIds } = page
    if (!isListWithoutRepeats(materialIds))
      throw refusal('PROJECT_PAGE_MATERIALS_INVALID', 'materialIds должен быть массивом.', { pageId })
    materialIds.forEach((id, place) => materialReference(id, `${path}.materialIds[${place}]`, materials))
  }

  if (outputPages !== undefined) {
    for (const [outputId, pageId] of Object.entries(record(outputPages, 'workspace.catalog.outputPages'))) {
      if (!isStoredDirection(outputId)) throw refusal('PROJECT_OUTPUT_PAGE_INVALID', 'Неизвестный физический выход.')
      if (pageId !== null && !pageIds.has(pageId as string))
        throw refusal('PROJECT_OUTPUT_PAGE_MISSING', 'Привязанная страница отсутствует.')
    }
  }
  if (unpagedMaterialIds !== undefined && !isListOf(isText)(unpagedMaterialIds))
    throw refusal('PROJECT_UNPAGED_MATERIALS_INVALID', 'Материалы общего каталога должны быть списком идентификаторов.')
  if (activePageId !== null && activePageId !== ALL_MATERIALS && !pageIds.has(activePageId as string))
    throw refusal('PROJECT_ACTIVE_PAGE_MISSING', 'Активная страница отсутствует.', { activePageId })
}

function validatePageOutput(outputId: unknown, bound: Set<string>): void {
  if (outputId === undefined || outputId === null) return
  if (!isStoredDirection(outputId)) throw refusal('PROJECT_OUTPUT_PAGE_INVALID', 'Неизвестный физический выход страницы.')
  if (bound.has(outputId))
    throw refusal('PROJECT_DUPLICATE_OUTPUT_PAGE', 'У физического выхода может быть только одна страница материалов.')
  bound.add(outputId)
}

function validateScene(value: unknown, path: string, materials: Materials): void {
  const scene = record(value, path)
  for (const field of ['previewMaterialId', 'programMaterialId'])
    if (scene[field] !== null) materialReference(scene[field], `${path}.${field}`, materials)
}

function validateDirectionScenes(value: unknown, materials: Materials): void {
  if (value === undefined) return
  const path = 'workspace.directionScenes'
  for (const [directionId, scene] of Object.entries(record(value, path))) {
    if (!isStoredDirection(directionId)) throw refusal('PROJECT_DIRECTION_INVALID', 'Неизвестное направление показа.')
    validateScene(scene, `${path}.${directionId}`, materials)
  }
}

function validateOverlays(value: unknown): void {
  if (!Array.isArray(value)) throw refusal('PROJECT_OVERLAYS_INVALID', 'workspace.overlays должен быть массивом.')
  for (const [index, overlay] of value.entries())
    if (record(overlay, `workspace.overlays[${index}]`)['visible'] === true)
      throw refusal('PROJECT_LIVE_VISIBILITY_FORBIDDEN', 'Live-видимость оверлея не сохраняется в проекте.', { index })
}

function validateStreamScene(value: unknown, materials: Materials): void {
  const path = 'workspace.streamScene'
  const scene = record(value, path)
  const { materialIds, audioMix } = scene
  if (materialIds !== undefined) {
    if (!isListWithoutRepeats(materialIds))
      throw refusal('PROJECT_STREAM_CATALOG_INVALID', 'Материалы трансляции должны быть списком уникальных ссылок.')
    materialIds.forEach((id, place) => materialReference(id, `${path}.materialIds[${place}]`, materials))
  }
  for (const field of ['previewMode', 'liveMode'])
    if (scene[field] !== undefined && !isStreamStageMode(scene[field]))
      throw refusal('PROJECT_STREAM_SCENE_MODE_INVALID', `Неизвестное значение ${field}.`, { field })
  for (const field of ['previewMaterialId', 'liveMaterialId'])
    if (!isAbsentOr(isText, scene[field]))
      throw refusal('PROJECT_STREAM_SCENE_REFERENCE_INVALID', `${field} должен быть строкой или null.`, { field })
  for (const field of ['previewMixId', 'liveMixId'])
    if (!isAbsentOr(isStoredDirection, scene[field])) throw refusal('PROJECT_STREAM_MIX_INVALID', 'Неизвестный микс трансляции.')
  if (audioMix !== undefined) normalizeStreamAudioMix(audioMix)
}

const RUNTIME_FIELDS = new Set([
  'captureStream',
  'dataUrl',
  'thumbnail',
  'previewFrameDataUrl',
  'overlayDataUrl',
  'runtime',
  'runtimeState',
  'frames',
  'slides',
  'streamKey',
  'streamKeyEncrypted',
  'password',
  'token',
  'nativeHandle',
  'resolvedPath',
])

/** No project nests this deep by honest means, but a record that contains itself does. */
const MAX_DEPTH = 1000
/** Pictures, handles and secrets of the running studio must not reach the file, wherever somebody put them. */
function refuseRuntimeFields(document: PlainRecord): void {
  /** The fewest bytes that what was seen takes in the file: too many mean endless holes, or records listed again and again. */
  let bytes = 0

  /** The path from a record or list to the first forbidden field in it. Runs over everything, so it allocates nothing. */
  const find = (value: object, depth: number): string | undefined => {
    bytes += Array.isArray(value) ? value.length + 1 : 2
    if (depth > MAX_DEPTH || bytes > MAX_PROJECT_BYTES) throw invalidObject('$')
    if (Array.isArray(value)) {
      for (let index = 0; index < value.length; index++) {
        const below = findBelow(value[index], depth)
        if (below !== undefined) return `[${index}]${below}`
      }
      return undefined
    }
    for (const key in value) {
      if (RUNTIME_FIELDS.has(key)) return `.${key}`
      const below = findBelow((value as PlainRecord)[key], depth)
      if (below !== undefined) return `.${key}${below}`
    }
    return undefined
  }
  const findBelow = (value: unknown, depth: number) =>
    typeof value === 'object' && value !== null ? find(value, depth + 1) : undefined

  const found = find(document, 0)
  if (found === undefined) return
  const path = `$${found}`
  throw refusal('PROJECT_FORBIDDEN_RUNTIME_FIELD', `Поле ${path} нельзя сохранять в проекте.`, { path })
}

/** A stream that mixed an output which no longer exists shows what that output had on its program. */
function foldRetiredDirections({ workspace: { streamScene, directionScenes } }: ProjectDocument): void {
  for (const directionId of RETIRED_DIRECTION_IDS) {
    const materialId = directionScenes?.[directionId]?.programMaterialId ?? null
    for (const stage of ['preview', 'live'] as const) {
      if (streamScene[`${stage}MixId`] !== directionId) continue
      streamScene[`${stage}MixId`] = null
      if (streamScene[`${stage}Mode`] !== 'mix') continue
      streamScene[`${stage}Mode`] = materialId === null && stage === 'live' ? 'mirror' : 'custom'
      streamScene[`${stage}MaterialId`] = materialId
      if (materialId !== null) streamScene.materialIds = [...new Set([...(streamScene.materialIds ?? []), materialId])]
    }
    if (directionScenes) delete directionScenes[directionId]
  }
}

function isListWithoutRepeats(value: unknown): value is readonly unknown[] {
  return Array.isArray(value) && areDistinct(value)
}

function isAbsentOr(test: (value: unknown) => boolean, value: unknown): boolean {
  return value === undefined || value === null || test(value)
}

function record(value: unknown, path: string): PlainRecord {
  if (!isRecord(value)) throw invalidObject(path)
  return value
}

function text(value: unknown, path: string): string {
  if (!isText(value)) throw invalidText(path)
  return value
}

function filledText(value: unknown, path: string): string {
  if (!isFilledText(value)) throw invalidText(path)
  return value
}

function materialReference(id: unknown, path: string, materials: Materials): void {
  if (!materials.has(filledText(id, path)))
    throw refusal('PROJECT_DANGLING_MATERIAL_REFERENCE', `${path} указывает на отсутствующий материал.`, { path, id })
}

function invalidObject(path: string) {
  return refusal('PROJECT_INVALID_OBJECT', `${path} должен быть объектом.`, { path })
}

function invalidText(path: string) {
  return refusal('PROJECT_INVALID_STRING', `${path} должен быть строкой.`, { path })
}
