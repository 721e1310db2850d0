import { codedError } from '#contracts/core/coded-error.ts'
import type { ProjectDocument, StoredScene } from '#contracts/project/project-document.ts'
import { clearCompositionReferences } from '../composition/composition-edits.ts'

/** Empties the surfaces of a stored scene that show removed materials. */
export function clearSceneReferences(scene: StoredScene, removed: ReadonlySet<string>): void {
  for (const field of ['previewMaterialId', 'programMaterialId'] as const)
    if (removed.has(scene[field] ?? '')) scene[field] = null
}

/**
 * Takes materials out of a project, in place, and with them a page that holds nothing else. Nothing names them afterwards:
 * scenes may still do so when their materials were unavailable and stood on no surface.
 */
export function removeMaterialsFromProject(document: ProjectDocument, removed: ReadonlySet<string>, pageId?: string): void {
  const { workspace } = document
  const known = new Set(workspace.materials.map(({ id }) => id))
  for (const materialId of removed)
    if (!known.has(materialId))
      throw codedError('SCENE_MATERIAL_MISSING', 'Материал отсутствует в проекте.', { details: { materialId } })
  if (pageId !== undefined) removePage(document, pageId, removed)

  const kept = (ids: readonly string[]) => ids.filter((id) => !removed.has(id))
  workspace.materials = workspace.materials.filter(({ id }) => !removed.has(id))
  for (const { composition } of workspace.materials) if (composition) clearCompositionReferences(composition, removed)
  for (const page of workspace.catalog.pages) page.materialIds = kept(page.materialIds)
  const { streamScene, directionScenes = {} } = workspace
  if (streamScene.materialIds) streamScene.materialIds = kept(streamScene.materialIds)
  for (const scene of [workspace.scene, ...Object.values(directionScenes)]) clearSceneReferences(scene, removed)
}

function removePage({ workspace: { catalog } }: ProjectDocument, pageId: string, removed: ReadonlySet<string>): void {
  if (catalog.pages.length <= 1) throw codedError('PROJECT_LAST_PAGE', 'Последнюю страницу удалить нельзя.')
  const page = catalog.pages.find(({ id }) => id === pageId)
  if (!page || page.materialIds.some((id) => !removed.has(id)))
    throw codedError('SCENE_CANDIDATE_STALE', 'Состав страницы изменился во время удаления.')
  catalog.pages = catalog.pages.filter((each) => each !== page)
  if (catalog.activePageId === pageId) catalog.activePageId = catalog.pages[0]?.id ?? null
}
