import fc from 'fast-check'
import { describe, expect, test } from 'vitest'
import type { CatalogPage } from '#contracts/project/project-document.ts'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import {
  bindOutputPage,
  defaultWorkingPage,
  ensureOutputPage,
  moveCatalog,
  normalizeCatalog,
  outputPage,
  recoverLegacyUnpagedMaterials,
} from './catalog-rules.ts'

const page = (id: string, materialIds: string[] = [], fields: Partial<CatalogPage> = {}): CatalogPage => ({
  id,
  name: id,
  materialIds,
  ...fields,
})
const images = (...ids: string[]) => ids.map((id) => testMaterial(id))
const camera = testMaterial('camera', 'capture')
const live = testMaterial('live', 'presentation', { metadata: { route: 'powerpoint-capture' } })
const contents = ({ workspace }: ReturnType<typeof testProject>) =>
  Object.fromEntries(workspace.catalog.pages.map(({ id, materialIds }) => [id, materialIds]))

describe('normalizeCatalog', () => {
  test('an older binding moves into the table unless the output was left without a page on purpose', () => {
    const pages = [page('page-1', [], { outputId: 'physical-1' }), page('page-2', [], { outputId: 'physical-2' })]
    const project = testProject([], { pages, outputPages: { 'physical-2': null } })
    expect(outputPage(project, 'physical-1')?.id).toBe('page-1')
    expect(outputPage(project, 'physical-2')).toBeNull()
    normalizeCatalog(project)
    expect(project.workspace.catalog.outputPages).toEqual({ 'physical-1': 'page-1', 'physical-2': null })
    expect(pages.some((each) => 'outputId' in each)).toBe(false)
  })

  test('a capture of the stream alone stays off the studio pages until the operator puts it on one', () => {
    const project = testProject([structuredClone(camera)], { pages: [page('page-1')] })
    project.workspace.streamScene.materialIds = ['camera']
    expect(contents(normalizeCatalog(project))).toEqual({ 'page-1': [] })
    moveCatalog(project, { materialId: 'camera', pageId: 'page-1' })
    expect(contents(project)).toEqual({ sources: ['camera'], 'page-1': ['camera'] })
  })

  test('a live slide show leaves ordinary pages and stays on those of outputs', () => {
    const pages = [page('page-1', ['live']), page('page-2', ['live'])]
    const project = testProject([structuredClone(live)], { pages, outputPages: { 'physical-1': 'page-2' } })
    expect(contents(normalizeCatalog(project))).toEqual({ 'complex-pptx': ['live'], 'page-1': [], 'page-2': ['live'] })
  })

  test('the page of sources goes with the last of them, unless it holds something else', () => {
    const project = testProject([structuredClone(camera), ...images('logo')], { pages: [page('sources', ['logo'])] })
    project.workspace.materials.shift()
    expect(contents(normalizeCatalog(project))).toEqual({ sources: ['logo'] })
    project.workspace.materials.shift()
    expect(contents(normalizeCatalog(project))).toEqual({})
  })

  test('the page of compositions goes with the last of them', () => {
    const project = testProject([], { pages: [page('compositions')], activePageId: 'compositions' })
    expect(normalizeCatalog(project).workspace.catalog).toMatchObject({ pages: [], activePageId: 'all-materials' })
  })

  test('a catalogue in order stays as it is, whatever it was before', () => {
    const ids = ['a', 'b', 'camera', 'camera-2', 'live', 'mix', 'gone']
    const kinds = { a: 'image', b: 'video', camera: 'capture', 'camera-2': 'capture', live: 'presentation', mix: 'composition' }
    const some = fc.uniqueArray(fc.constantFrom(...ids))
    const pageIds = ['page-1', 'page-2', 'page-3', 'sources', 'complex-pptx', 'compositions']
    const outputs = ['physical-1', 'physical-2', 'physical-3', 'physical-4']
    const flag = fc.option(fc.boolean(), { nil: undefined })
    const anyPage = fc.record(
      {
        id: fc.constantFrom(...pageIds),
        name: fc.constantFrom('', 'Имя'),
        materialIds: some,
        outputId: fc.constantFrom(...outputs, null),
        isSourcesPage: flag,
        isComplexPptxPage: flag,
        keepSpecialMaterials: flag,
      },
      { requiredKeys: ['id', 'name', 'materialIds'] },
    )
    const catalog = fc.record(
      {
        pages: fc.uniqueArray(anyPage, { selector: ({ id }) => id }),
        outputPages: fc.dictionary(fc.constantFrom(...outputs), fc.constantFrom(...pageIds, null)),
        materialOrder: fc.array(fc.constantFrom(...ids)),
        unpagedMaterialIds: fc.array(fc.constantFrom(...ids)),
        unlinkedSpecialIds: some,
        activePageId: fc.constantFrom(...pageIds, null, 'all-materials'),
      },
      { requiredKeys: ['pages'] },
    )
    fc.assert(
      fc.property(catalog, some, some, (stored, present, inStream) => {
        const materials = present.flatMap((id) => {
          const kind = kinds[id as keyof typeof kinds] as string | undefined
          return kind ? [testMaterial(id, kind, id === 'live' ? { metadata: { route: 'powerpoint-capture' } } : {})] : []
        })
        const project = testProject(materials, structuredClone(stored) as never)
        project.workspace.streamScene.materialIds = inStream
        const once = structuredClone(normalizeCatalog(project))
        expect(normalizeCatalog(project)).toStrictEqual(once)
        const pages = once.workspace.catalog.pages.map(({ id }) => id)
        expect(new Set(pages).size).toBe(pages.length)
      }),
      { numRuns: 5000 },
    )
  })
})

describe('moveCatalog', () => {
  test('the global order follows the page, everything else keeps its place', () => {
    const project = testProject(images('m1', 'm2', 'm3'), { pages: [page('page-1', ['m3']), page('page-2', ['m1'])] })
    moveCatalog(project, { materialId: 'm3', pageId: 'page-2', targetId: 'm1' })
    expect(contents(project)).toEqual({ 'page-1': [], 'page-2': ['m3', 'm1'] })
    expect(project.workspace.catalog.materialOrder).toEqual(['m3', 'm2', 'm1'])
    moveCatalog(project, { materialId: 'm3', pageId: 'all-materials', targetId: 'm2', after: true })
    expect(project.workspace.catalog.materialOrder).toEqual(['m2', 'm3', 'm1'])
  })

  test('a page of an output takes a reference and leaves the material where it is', () => {
    const pages = [page('page-1', ['m1', 'm2', 'm3']), page('page-2')]
    const project = testProject(images('m1', 'm2', 'm3'), { pages, outputPages: { 'physical-1': 'page-2' } })
    for (const materialId of ['m3', 'm1']) moveCatalog(project, { materialId, pageId: 'page-2' })
    expect(contents(project)).toEqual({ 'page-1': ['m1', 'm2', 'm3'], 'page-2': ['m1', 'm3'] })
  })

  test('a capture put back on its page stays there when it is the last one', () => {
    const cameras = [structuredClone(camera), testMaterial('camera-2', 'capture')]
    const project = testProject(cameras, { unlinkedSpecialIds: ['camera'], unpagedMaterialIds: ['camera'] })
    moveCatalog(project, { materialId: 'camera', pageId: 'sources' })
    project.workspace.materials.pop()
    expect(contents(normalizeCatalog(project))).toMatchObject({ sources: ['camera'] })
  })

  test.each([
    [{ materialId: 'x', pageId: 'page-1' }, 'PROJECT_MATERIAL_MISSING'],
    [{ materialId: 'm1', pageId: 'page-9' }, 'PROJECT_PAGE_MISSING'],
    [{ materialId: 'm1', pageId: 'page-1', targetId: 'm2' }, 'PROJECT_CATALOG_TARGET_MISSING'],
  ])('%j is refused', (move, message) => {
    expect(() => moveCatalog(testProject(images('m1', 'm2')), move)).toThrow(new Error(message))
  })
})

describe('pages of outputs', () => {
  test('a new page takes the next free number; the old one stays when it is replaced', () => {
    const project = testProject([], { pages: [page('page-6')] })
    expect(ensureOutputPage(project, 'physical-1')).toMatchObject({ id: 'page-7', name: 'Страница 7' })
    expect(ensureOutputPage(project, 'physical-1', 'Сцена').id).toBe('page-7')
    expect(ensureOutputPage(project, 'physical-1', ' Сцена ', { replace: true })).toMatchObject({ id: 'page-8', name: 'Сцена' })
    expect(contents(project)).toEqual({ 'page-6': [], 'page-7': [], 'page-8': [] })
    expect(project.workspace.catalog).toMatchObject({ outputPages: { 'physical-1': 'page-8' }, nextPageNumber: 9 })
    expect(bindOutputPage(project, 'physical-1', null)).toBeNull()
    expect(outputPage(project, 'physical-1')).toBeNull()
  })

  test.each([Infinity, 2 ** 53, 1e21, -3, 2.5])(
    'a damaged page number such as %s still leads to free pages',
    (nextPageNumber) => {
      const project = testProject([], { pages: [page(`page-${nextPageNumber}`)], nextPageNumber })
      const ids = [1, 2].map(() => ensureOutputPage(project, 'physical-1', null, { replace: true }).id)
      expect(new Set(ids).size).toBe(2)
      for (const id of ids) expect(id).toMatch(/^page-\d+$/)
    },
  )

  test.each([
    ['physical-3', null, 'OUTPUT_ID_INVALID'],
    ['physical-1', 'page-9', 'PROJECT_PAGE_MISSING'],
  ])('binding %s to %s is refused', (outputId, pageId, message) => {
    expect(() => bindOutputPage(testProject(), outputId, pageId)).toThrow(new Error(message))
  })
})

test('files that an older project kept on no page come back to the page in use', () => {
  const pages = [page('page-1'), page('page-2'), page('page-3')]
  const project = testProject([...images('lost', 'off', 'stream'), structuredClone(live)], {
    pages,
    activePageId: 'page-2',
    outputPages: { 'physical-1': 'page-3' },
    unpagedMaterialIds: ['off'],
    unlinkedSpecialIds: ['live'],
  })
  project.workspace.streamScene.materialIds = ['stream']
  expect(contents(recoverLegacyUnpagedMaterials(normalizeCatalog(project)))).toMatchObject({ 'page-2': ['lost'] })
  expect(defaultWorkingPage(project, 'page-3')?.id).toBe('page-1')
})
