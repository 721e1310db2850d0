/*
 * Checks the legacy format, creates an empty project and fills its workspace in place. Materials
 * are converted first, because each conversion yields a map from old ids to new ones, through
 * which pages, scene and stream are then translated. Studio and stream have separate maps but
 * share one material list. Counts and notes gather in a report along the way, which is attached at
 * the end. The filled document is not validated again here.
 */
import { codedError } from '#contracts/core/coded-error.ts'
import { isRecord, ownField } from '#contracts/core/shape.ts'
import { toText } from '#contracts/core/to-text.ts'
import { normalizeOverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import type { ProjectDocument, StoredOverlay, StreamScene } from '#contracts/project/project-document.ts'
import { createEmptyProject, type NewProject } from './empty-project.ts'
import { convertLegacyMaterial, isLegacyCapture, listOf, numberOr } from './legacy-material.ts'

export const LEGACY_PROJECT_FORMAT = 'morvane-studio-project'

/**
 * Entries beyond these limits are dropped without a note in the report.
 */
const STUDIO_OVERLAYS = 8
const STREAM_OVERLAYS = 4

/**
 * `idFactory` is called once, for the project. Materials get ids derived from their place instead,
 * so the same input gives the same material ids.
 */
export interface LegacyConversionOptions {
  readonly idFactory: () => string
  readonly now: NewProject['now']
}

/** Makes a project of today out of one of the previous generation, with a report of what was taken over. */
export function convertLegacyProject(legacy: unknown, { idFactory, now }: LegacyConversionOptions): ProjectDocument {
  const state = ownField(legacy, 'state')
  // The version may be a number or a text such as "1".
  if (ownField(legacy, 'format') !== LEGACY_PROJECT_FORMAT || Number(ownField(legacy, 'version')) !== 1 || !isRecord(state))
    throw codedError('LEGACY_PROJECT_INVALID', 'Неверный формат проекта Студии 1.')

  const title = toText(ownField(legacy, 'title')) || 'Проект Студии 1'
  const project = createEmptyProject({ projectId: idFactory(), now, title })
  const { workspace } = project
  // `takeMaterials` counts into this object and `convertOverlays` appends to its notes, so it must
  // be the same object that is attached below.
  const report = {
    sourceFormat: LEGACY_PROJECT_FORMAT,
    sourceVersion: 1,
    materials: 0,
    sessionSources: 0,
    notes: [] as string[],
  }

  /** Adds the materials of one list to the project and answers how their old ids are called now. */
  function takeMaterials(list: unknown, scope: 'studio' | 'stream'): Map<string, string> {
    const ids = new Map<string, string>()
    for (const [index, material] of listOf(list).entries()) {
      // Captures are counted before the id is looked at, so one without an id does not stop the
      // conversion. With no entry in the map, references to it later resolve to nothing.
      if (isLegacyCapture(material)) {
        report.sessionSources += 1
        continue
      }
      const oldId = toText(ownField(material, 'id'))
      if (oldId === '') throw codedError('LEGACY_MATERIAL_ID_INVALID', 'У материала нет идентификатора.')
      // The map belongs to one list: the same old id may occur in the studio and in the stream,
      // and the scope in the new id keeps them apart.
      if (ids.has(oldId)) throw codedError('LEGACY_MATERIAL_ID_DUPLICATE', 'В проекте повторяется идентификатор материала.')
      // Numbered by place in the old list, skipped captures included, so gaps are normal: a
      // capture followed by an image gives `legacy-studio-2`.
      const id = `legacy-${scope}-${index + 1}`
      workspace.materials.push(convertLegacyMaterial(material, id))
      ids.set(oldId, id)
      report.materials += 1
    }
    return ids
  }

  const studioIds = takeMaterials(state['materials'], 'studio')
  // Takes the studio ids alone, so materials of the stream appear on no catalogue page.
  takePages(project, state['catalog'], studioIds)
  // Null for an id that is missing, unknown or that of a capture, which leaves the surface empty.
  const newId = (ids: ReadonlyMap<string, string>, oldId: unknown) => ids.get(toText(oldId)) ?? null
  workspace.scene = {
    previewMaterialId: newId(studioIds, ownField(state['panes'], 'previewId')),
    programMaterialId: newId(studioIds, ownField(state['panes'], 'programId')),
  }
  workspace.overlays = convertOverlays(state['overlays'], STUDIO_OVERLAYS, report.notes)

  const stream = state['stream']
  const ownWorkspace = ownField(stream, 'workspace')
  // Materials, ids, overlays and audio come from the nested workspace if there is one, else from
  // the stream itself. The two modes are read from the stream in either case.
  const content = isRecord(ownWorkspace) ? ownWorkspace : stream
  const streamIds = takeMaterials(ownField(content, 'materials'), 'stream')
  const mode = (key: string) => (ownField(stream, key) === 'custom' ? 'custom' : 'mirror')
  // Assigned onto the existing scene, so `audioMix` stays as the empty project had it when the old
  // audio is no record.
  Object.assign(workspace.streamScene, {
    materialIds: [...streamIds.values()],
    previewMode: mode('previewMode'),
    liveMode: mode('liveMode'),
    previewMaterialId: newId(streamIds, ownField(content, 'previewId')),
    liveMaterialId: newId(streamIds, ownField(content, 'liveId')),
    overlays: convertOverlays(ownField(content, 'overlays'), STREAM_OVERLAYS, report.notes),
    ...audioMixOf(ownField(content, 'audio')),
  } satisfies StreamScene)

  project.migrationReport = report
  return project
}

/** Takes over the pages one for one. What was on none of them goes to the first, so that nothing is out of sight. */
function takePages({ workspace }: ProjectDocument, legacy: unknown, ids: ReadonlyMap<string, string>): void {
  const legacyPages = listOf(ownField(legacy, 'pages'))
  const { catalog } = workspace
  // Without old pages, the empty pages of the new project and its active page stay.
  if (legacyPages.length > 0) {
    catalog.pages = legacyPages.map((page, index) => {
      // Ids without a new counterpart, such as those of captures, drop out here.
      const known = listOf(ownField(page, 'materialIds')).flatMap((oldId) => ids.get(toText(oldId)) ?? [])
      return {
        id: `page-${index + 1}`,
        name: toText(ownField(page, 'name')) || `Страница ${index + 1}`,
        isComplexPptxPage: false,
        materialIds: [...new Set(known)],
      }
    })
    const activeId = toText(ownField(legacy, 'activePageId'))
    const active = legacyPages.findIndex((page) => toText(ownField(page, 'id')) === activeId)
    // An active page that is not found gives -1, which falls back to the first page.
    catalog.activePageId = `page-${Math.max(0, active) + 1}`
    // Never below 6: two pages give 6, seven give 8.
    catalog.nextPageNumber = Math.max(6, legacyPages.length + 1)
  }
  // Collected after the pages are replaced, or materials already placed would be added to the
  // first page again.
  const listed = new Set(catalog.pages.flatMap(({ materialIds }) => materialIds))
  catalog.pages[0]?.materialIds.push(...[...ids.values()].filter((id) => !listed.has(id)))
}

function convertOverlays(legacy: unknown, limit: number, notes: string[]): StoredOverlay[] {
  const entries = listOf(ownField(legacy, 'slots') ?? ownField(legacy, 'layers')).slice(0, limit)
  return entries.flatMap((entry, index) => {
    // An empty place yields nothing but still counts in `index`, so later overlays keep their
    // slots.
    if (!isRecord(entry)) return []
    const { path, source } = entry
    const kind = entry['type'] || entry['kind'] || 'text'
    if (kind === 'image' && !path && !ownField(source, 'lastKnownPath')) {
      notes.push(`Изображение оверлея ${index + 1} не содержит пути к файлу.`)
      return []
    }
    // A background counts as content only with an opacity above zero; a missing one becomes NaN
    // and fails the comparison.
    const isEmpty = !entry['text'] && !entry['subtitle'] && !path && !source && !(Number(entry['backgroundOpacity']) > 0)
    if (isEmpty) return []
    const stored = { ...entry, kind, source: source || path, sourceUrl: '' }
    // `visible` comes after the spread, so that no overlay arrives switched on, whatever was
    // stored.
    return [{ ...normalizeOverlayDefinition(stored, entry['slot'] ?? index + 1), visible: false } as StoredOverlay]
  })
}

/** The levels were percents. */
function audioMixOf(audio: unknown): Pick<StreamScene, 'audioMix'> {
  if (!isRecord(audio)) return {}
  // A level that can't be read counts as 100, that is full volume. The clamp turns 150 into 1 and
  // -5 into 0.
  const level = (key: string) => Math.min(1, Math.max(0, numberOr(audio[key], 100) / 100))
  return { audioMix: { air: level('air'), custom: level('custom'), master: level('master') } }
}
