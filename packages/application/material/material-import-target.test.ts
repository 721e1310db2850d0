import { expect, test } from 'vitest'
import { COMPOSITIONS_PAGE_ID } from '#contracts/composition/composition.ts'
import { testMaterial } from '#contracts/project/test-project.ts'
import { ALL_MATERIALS, normalizeCatalog } from '#domain/catalog/catalog-rules.ts'
import { createEmptyProject } from '#domain/project/empty-project.ts'
import { appendMaterialToCatalogue, captureMaterialImportTarget } from './material-import-target.ts'

test.each([
  ['page-2', 'page-2', 'page-2'],
  ['page-2', undefined, 'page-2'],
  [COMPOSITIONS_PAGE_ID, undefined, 'page-1'],
  [ALL_MATERIALS, undefined, 'page-1'],
])('with "%s" open a file for %s lands on %s, whatever is turned to and removed meanwhile', (open, wanted, expected) => {
  const project = createEmptyProject({ projectId: 'p', now: () => 'now' })
  project.workspace.materials.push(testMaterial('c', 'composition'))
  const { catalog } = normalizeCatalog(project).workspace
  catalog.activePageId = open
  const target = captureMaterialImportTarget(project, 'studio', wanted)
  catalog.activePageId = 'page-3'
  normalizeCatalog(appendMaterialToCatalogue(project, testMaterial('v', 'video'), target))
  expect(catalog.pages.filter(({ materialIds }) => materialIds.includes('v')).map(({ id }) => id)).toEqual([expected])

  catalog.pages = catalog.pages.filter(({ id }) => id !== 'page-2')
  const late = () => appendMaterialToCatalogue(project, testMaterial('w', 'video'), target)
  if (expected === 'page-2') expect(late).toThrow('Страница удалена до завершения добавления.')
  expect(() => captureMaterialImportTarget(project, 'studio', 'page-2')).toThrow('Страница удалена до завершения добавления.')
})
