import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import { compositionsUsing } from '#domain/composition/compositions-using.ts'
import { shownMaterials } from '#domain/scene/shown-materials.ts'
import { whileLate } from './while-late.ts'

export interface MaterialRefreshOptions {
  readonly getProject: () => ProjectDocument | null
  /** Every scene that may show a material, in the order in which they follow a change. */
  readonly scenes: () => readonly { refreshMaterial(materialId: string): Promise<unknown> }[]
}

/** Brings a changed material to every surface that shows it. */
export function createMaterialRefresh({ getProject, scenes }: MaterialRefreshOptions) {
  /**
   * What has not come anew yet, as with a source that is away, with the last attempt at it: of these the stages still show an old
   * picture.
   */
  const awaited = new Map<string, symbol>()

  async function refreshOneMaterial(materialId: string): Promise<void> {
    const attempt = Symbol(materialId)
    awaited.set(materialId, attempt)
    for (const scene of scenes()) await scene.refreshMaterial(materialId)
    // One that ends only after the next has begun may not have brought what changed in between.
    if (awaited.get(materialId) === attempt) awaited.delete(materialId)
  }

  /** With all compositions that it is a part of. */
  async function refreshMaterial(materialId: string): Promise<void> {
    await refreshOneMaterial(materialId)
    for (const id of compositionsUsing(getProject(), [materialId])) await refreshOneMaterial(id)
  }

  function revive(materialId: string): void {
    whileLate(() => refreshMaterial(materialId)).catch((error: unknown) =>
      console.error('[LYR2 MATERIAL RESTORE]', materialId, error),
    )
  }

  return Object.freeze({
    refreshOneMaterial,
    refreshMaterial,
    /** What the operator's page itself plays or captures went with it: once it is back, that comes anew. */
    reviveShown(kind: Material['kind']): void {
      const project = getProject()
      const shown = project ? shownMaterials(project) : new Set()
      const own = project?.workspace.materials.filter((material) => material.kind === kind && shown.has(material.id)) ?? []
      for (const { id } of own) revive(id)
    },
    /** A source is there now, and may have been away when it was to come anew, by itself or within a composition. */
    reviveLate(materialId: string): void {
      for (const id of [materialId, ...compositionsUsing(getProject(), [materialId])]) if (awaited.has(id)) revive(id)
    },
  })
}

export type MaterialRefresh = ReturnType<typeof createMaterialRefresh>
