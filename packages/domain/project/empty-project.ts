/*
 * Builds the starting document of a project and passes it through `validateProjectDocument`, whose
 * result is what callers get. The legacy conversion fills the same document in place.
 */
import {
  ALL_MATERIALS,
  PROJECT_FORMAT,
  PROJECT_SCHEMA_VERSION,
  type ProjectDocument,
} from '#contracts/project/project-document.ts'
import { validateProjectDocument } from '#contracts/project/validate-project-document.ts'

export interface NewProject {
  readonly projectId: string
  readonly now: () => string
  readonly title?: string | undefined
}

/** A project with five empty pages and nothing on air. */
export function createEmptyProject({ projectId, now, title = 'Новый проект' }: NewProject): ProjectDocument {
  // Read once, so that both dates are equal even if the clock moves on.
  const createdAt = now()
  // `nextPageNumber` below must stay one above the last number here, or a new page could repeat an
  // id.
  const pages = [1, 2, 3, 4, 5].map((number) => ({
    id: `page-${number}`,
    name: `Страница ${number}`,
    isComplexPptxPage: false,
    materialIds: [],
  }))
  return validateProjectDocument({
    format: PROJECT_FORMAT,
    schemaVersion: PROJECT_SCHEMA_VERSION,
    projectId,
    revision: 0,
    createdAt,
    updatedAt: createdAt,
    title,
    workspace: {
      materials: [],
      catalog: { activePageId: ALL_MATERIALS, nextPageNumber: 6, pages },
      scene: { previewMaterialId: null, programMaterialId: null },
      overlays: [],
      streamScene: {
        materials: [],
        materialIds: [],
        overlays: [],
        previewMode: 'custom',
        previewMaterialId: null,
        liveMode: 'mirror',
        liveMaterialId: null,
      },
    },
  })
}
