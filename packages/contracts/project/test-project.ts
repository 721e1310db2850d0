import type { Catalog, Material, ProjectDocument } from './project-document.ts'

export function testMaterial(id: string, kind = 'image', fields: Partial<Material> = {}): Material {
  return { id, kind, name: id, source: { uri: `project-file:${id}` }, settings: {}, ...fields }
}

/** A sound project for tests, as it may lie in a file: not yet in normal form. */
export function testProject(materials: Material[] = [], catalog: Partial<Catalog> = {}): ProjectDocument {
  return {
    format: 'lyr-studio-project',
    schemaVersion: 2,
    projectId: 'project',
    revision: 0,
    createdAt: '2026-01-01T00:00:00.000Z',
    updatedAt: '2026-01-01T00:00:00.000Z',
    title: '',
    workspace: {
      materials,
      catalog: { activePageId: null, pages: [{ id: 'page-1', name: 'Страница 1', materialIds: [] }], ...catalog },
      scene: { previewMaterialId: null, programMaterialId: null },
      overlays: [],
      streamScene: {},
    },
  }
}
