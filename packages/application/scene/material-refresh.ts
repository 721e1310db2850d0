import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { compositionsUsing } from '#domain/composition/compositions-using.ts'

export interface MaterialRefreshOptions {
  readonly getProject: () => ProjectDocument | null
  /** Every scene that may show a material, in the order in which they follow a change. */
  readonly scenes: () => readonly { refreshMaterial(materialId: string): Promise<unknown> }[]
}

/** Brings a changed material to every surface that shows it. */
export function createMaterialRefresh({ getProject, scenes }: MaterialRefreshOptions) {
  async function refreshOneMaterial(materialId: string): Promise<void> {
    for (const scene of scenes()) await scene.refreshMaterial(materialId)
  }

  async function refreshCompositionsOf(materialId: string): Promise<void> {
    for (const id of compositionsUsing(getProject(), [materialId])) await refreshOneMaterial(id)
  }

  return Object.freeze({
    refreshOneMaterial,
    refreshCompositionsOf,
    /** With all compositions that it is a part of. */
    async refreshMaterial(materialId: string): Promise<void> {
      await refreshOneMaterial(materialId)
      await refreshCompositionsOf(materialId)
    },
  })
}

export type MaterialRefresh = ReturnType<typeof createMaterialRefresh>
