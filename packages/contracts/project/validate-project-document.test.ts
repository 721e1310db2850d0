import { describe, expect, test } from 'vitest'
import { errorCode } from '../core/coded-error.ts'
import type { PlainRecord } from '../core/shape.ts'
import type { ProjectDocument } from './project-document.ts'
import { testMaterial, testProject } from './test-project.ts'
import { cloneProjectDocument, validateProjectDocument } from './validate-project-document.ts'

/** A project with something in every field. */
function fullProject(): ProjectDocument {
  const project = testProject(
    [
      testMaterial('image'),
      testMaterial('camera', 'capture', {
        source: { uri: 'capture:1', captureKind: 'device' },
        settings: { captureMode: { width: 1280, height: 720, fps: 50 } },
      }),
      testMaterial('live', 'presentation', { metadata: { route: 'powerpoint-capture' }, positions: { program: 3 } }),
      testMaterial('mix', 'composition', { composition: { windows: [], backgroundId: 'image' } as never }),
    ],
    {
      pages: [
        { id: 'page-1', name: 'A', materialIds: ['live', 'image'], outputId: 'physical-3' },
        { id: 'page-2', name: 'B', materialIds: ['camera'] },
      ],
      outputPages: { 'physical-1': 'page-2', 'physical-4': null },
      materialOrder: ['mix', 'gone', 'image'],
      unpagedMaterialIds: ['gone', 'image', 'image'],
      unlinkedSpecialIds: [],
      activePageId: 'page-1',
      nextPageNumber: 6,
    },
  )
  project.workspace.directionScenes = {
    'physical-1': { previewMaterialId: null, programMaterialId: 'image' },
    'physical-3': { previewMaterialId: null, programMaterialId: 'camera' },
  }
  project.workspace.overlays = [{ slot: 1, visible: false, source: { uri: 'external-file:1' } }]
  project.workspace.showQueue = { version: 1, steps: [] }
  project.workspace.streamScene = {
    materialIds: ['image'],
    previewMode: 'mix',
    previewMixId: 'physical-4',
    previewMaterialId: 'image',
    liveMode: 'mix',
    liveMixId: 'physical-3',
    liveMaterialId: null,
    audioMix: { air: 0.5 },
    overlays: [{ slot: 2 }],
    materials: [],
  }
  return project
}

type Path = readonly (string | number)[]

function put(document: unknown, path: Path, value: unknown): void {
  let place = document as Record<string | number, unknown>
  for (const key of path.slice(0, -1)) place = place[key] as typeof place
  place[path.at(-1) ?? ''] = value
}

const workspace = (...path: Path): Path => ['workspace', ...path]
const object = (path: string) => ['PROJECT_INVALID_OBJECT', `${path} должен быть объектом.`, { path }] as const
const text = (path: string) => ['PROJECT_INVALID_STRING', `${path} должен быть строкой.`, { path }] as const
const dangling = (path: string, id: string) =>
  ['PROJECT_DANGLING_MATERIAL_REFERENCE', `${path} указывает на отсутствующий материал.`, { path, id }] as const
const runtimeField = (path: string) =>
  ['PROJECT_FORBIDDEN_RUNTIME_FIELD', `Поле ${path} нельзя сохранять в проекте.`, { path }] as const
const noPage = ['PROJECT_OUTPUT_PAGE_MISSING', 'Привязанная страница отсутствует.'] as const
const repeats = ['PROJECT_PAGE_MATERIALS_INVALID', 'materialIds должен быть массивом.', { pageId: 'page-1' }] as const
const streamCatalog = ['PROJECT_STREAM_CATALOG_INVALID', 'Материалы трансляции должны быть списком уникальных ссылок.'] as const

/** What is put where, and how the document is refused then. */
const REFUSALS: [Path, unknown, readonly [code: string, message: string, details?: object]][] = [
  [['format'], 'other', ['PROJECT_FORMAT_UNSUPPORTED', 'Неверный формат проекта.']],
  [['schemaVersion'], 1, ['PROJECT_SCHEMA_UNSUPPORTED', 'Версия проекта не поддерживается.', { schemaVersion: 1 }]],
  [['projectId'], '', text('projectId')],
  [['revision'], -1, ['PROJECT_REVISION_INVALID', 'revision должна быть целым неотрицательным числом.']],
  [['title'], null, text('title')],
  [['workspace'], [], object('workspace')],
  [workspace('materials'), {}, ['PROJECT_MATERIALS_INVALID', 'workspace.materials должен быть массивом.']],
  [
    workspace('materials', 1, 'id'),
    'image',
    ['PROJECT_DUPLICATE_MATERIAL_ID', 'Повторяется material ID: image.', { id: 'image' }],
  ],
  [
    workspace('materials', 0, 'kind'),
    'capture-session',
    ['PROJECT_SESSION_SOURCE_FORBIDDEN', 'Сессионный захват нельзя сохранять в проекте.', { id: 'image' }],
  ],
  [workspace('materials', 2, 'source', 'uri'), '', text('workspace.materials[2].source.uri')],
  [workspace('materials', 2, 'settings'), undefined, object('workspace.materials[2].settings')],
  [
    workspace('materials', 1, 'source', 'captureKind'),
    'screen',
    ['CAPTURE_MODE_UNSUPPORTED', 'Ручной режим доступен для камер и USB-карт захвата.'],
  ],
  [
    workspace('materials', 1, 'settings', 'captureMode'),
    undefined,
    ['CAPTURE_MODE_INVALID', 'Неверное разрешение или частота кадров захвата.'],
  ],
  [
    workspace('materials', 3, 'composition', 'backgroundId'),
    'mix',
    ['COMPOSITION_CYCLE', 'Композиции не могут ссылаться друг на друга по кругу.'],
  ],
  [workspace('catalog', 'pages'), null, ['PROJECT_PAGES_INVALID', 'workspace.catalog.pages должен быть массивом.']],
  [
    workspace('catalog', 'pages', 1, 'id'),
    'page-1',
    ['PROJECT_DUPLICATE_PAGE_ID', 'Повторяется page ID: page-1.', { pageId: 'page-1' }],
  ],
  [
    workspace('catalog', 'pages', 0, 'outputId'),
    'main',
    ['PROJECT_OUTPUT_PAGE_INVALID', 'Неизвестный физический выход страницы.'],
  ],
  [
    workspace('catalog', 'pages', 1, 'outputId'),
    'physical-3',
    ['PROJECT_DUPLICATE_OUTPUT_PAGE', 'У физического выхода может быть только одна страница материалов.'],
  ],
  [workspace('catalog', 'pages', 0, 'materialIds'), ['image', 'image'], repeats],
  [workspace('catalog', 'pages', 0, 'materialIds', 1), 'x', dangling('workspace.catalog.pages[0].materialIds[1]', 'x')],
  [workspace('catalog', 'pages', 0, 'materialIds', 1), null, text('workspace.catalog.pages[0].materialIds[1]')],
  [workspace('catalog', 'outputPages', 'main'), null, ['PROJECT_OUTPUT_PAGE_INVALID', 'Неизвестный физический выход.']],
  [workspace('catalog', 'outputPages', 'physical-1'), 'page-9', noPage],
  [
    workspace('catalog', 'unpagedMaterialIds', 1),
    7,
    ['PROJECT_UNPAGED_MATERIALS_INVALID', 'Материалы общего каталога должны быть списком идентификаторов.'],
  ],
  [
    workspace('catalog', 'activePageId'),
    undefined,
    ['PROJECT_ACTIVE_PAGE_MISSING', 'Активная страница отсутствует.', { activePageId: undefined }],
  ],
  [workspace('scene', 'programMaterialId'), undefined, text('workspace.scene.programMaterialId')],
  [workspace('directionScenes', 'main'), {}, ['PROJECT_DIRECTION_INVALID', 'Неизвестное направление показа.']],
  [
    workspace('directionScenes', 'physical-1', 'previewMaterialId'),
    'x',
    dangling('workspace.directionScenes.physical-1.previewMaterialId', 'x'),
  ],
  [workspace('overlays'), {}, ['PROJECT_OVERLAYS_INVALID', 'workspace.overlays должен быть массивом.']],
  [
    workspace('overlays', 0, 'visible'),
    true,
    ['PROJECT_LIVE_VISIBILITY_FORBIDDEN', 'Live-видимость оверлея не сохраняется в проекте.', { index: 0 }],
  ],
  [workspace('streamScene', 'materialIds'), ['image', 'image'], streamCatalog],
  [
    workspace('streamScene', 'liveMode'),
    'off',
    ['PROJECT_STREAM_SCENE_MODE_INVALID', expect.stringContaining('liveMode') as string, { field: 'liveMode' }],
  ],
  [
    workspace('streamScene', 'liveMaterialId'),
    1,
    ['PROJECT_STREAM_SCENE_REFERENCE_INVALID', 'liveMaterialId должен быть строкой или null.', { field: 'liveMaterialId' }],
  ],
  [workspace('streamScene', 'previewMixId'), 'main', ['PROJECT_STREAM_MIX_INVALID', 'Неизвестный микс трансляции.']],
  [workspace('materials', 0, 'settings', 'thumbnail'), null, runtimeField('$.workspace.materials[0].settings.thumbnail')],
  [workspace('overlays', 0, 'source', 'token'), '', runtimeField('$.workspace.overlays[0].source.token')],
]

describe('refusals', () => {
  test.each(REFUSALS)('%j = %j', (path, value, [code, message, details]) => {
    const document = fullProject()
    put(document, path, value)
    expect(() => validateProjectDocument(document)).toThrow(
      expect.objectContaining({ code, message, ...(details && { details }) }),
    )
  })

  test('a document that is none', () => {
    expect(() => validateProjectDocument([])).toThrow(
      expect.objectContaining({
        name: 'ProjectContractError',
        code: 'PROJECT_INVALID_OBJECT',
        message: '$ должен быть объектом.',
      }),
    )
  })
})

test('a full project comes out in normal form and stays so', () => {
  const document = fullProject()
  expect(validateProjectDocument(document)).toBe(document)
  const { catalog, streamScene, directionScenes } = document.workspace
  expect(catalog).toEqual({
    pages: [
      { id: 'sources', name: 'Источники', materialIds: ['camera'], isSourcesPage: true },
      { id: 'complex-pptx', name: 'Сложные PPTX', materialIds: ['live'], isComplexPptxPage: true },
      { id: 'compositions', name: 'Композиции', materialIds: ['mix'] },
      { id: 'page-1', name: 'A', materialIds: ['image', 'live'], keepSpecialMaterials: true },
      { id: 'page-2', name: 'B', materialIds: ['camera'] },
    ],
    outputPages: { 'physical-1': 'page-2' },
    materialOrder: ['mix', 'image', 'camera', 'live'],
    unpagedMaterialIds: ['image'],
    unlinkedSpecialIds: [],
    activePageId: 'page-1',
    nextPageNumber: 6,
  })
  // The stream mixed outputs that no longer exist.
  expect(streamScene).toMatchObject({
    materialIds: ['image', 'camera'],
    previewMode: 'custom',
    previewMixId: null,
    previewMaterialId: null,
    liveMode: 'custom',
    liveMixId: null,
    liveMaterialId: 'camera',
  })
  expect(directionScenes).toEqual({ 'physical-1': { previewMaterialId: null, programMaterialId: 'image' } })

  const stored = JSON.stringify(document)
  expect(JSON.stringify(cloneProjectDocument(document))).toBe(stored)
  expect(JSON.stringify(document)).toBe(stored)
})

test.each([
  ['live', null, 'mirror'],
  ['preview', null, 'custom'],
] as const)('a %s stage whose retired mix showed nothing', (stage, programMaterialId, mode) => {
  const document = testProject()
  document.workspace.directionScenes = { 'physical-4': { previewMaterialId: null, programMaterialId } }
  document.workspace.streamScene = { [`${stage}Mode`]: 'mix', [`${stage}MixId`]: 'physical-4' }
  expect(validateProjectDocument(document).workspace.streamScene).toEqual({
    [`${stage}Mode`]: mode,
    [`${stage}MixId`]: null,
    [`${stage}MaterialId`]: null,
  })
})

describe('hostile documents', () => {
  const paths = (value: unknown, path: Path = []): Path[] =>
    typeof value === 'object' && value !== null
      ? Object.entries(value).flatMap(([key, child]) => [[...path, key], ...paths(child, [...path, key])])
      : []
  const cyclic: PlainRecord = {}
  cyclic['self'] = [cyclic]
  const garbage = (): unknown[] => [
    undefined,
    null,
    true,
    Number.NaN,
    -1,
    '',
    'constructor',
    [],
    {},
    [null],
    [{}],
    Array(2 ** 32 - 1),
    cyclic,
    JSON.parse('{"__proto__":{"id":"image"},"constructor":1}'),
  ]

  test('anything anywhere is refused by a contract or taken for good', () => {
    for (const path of paths(fullProject())) {
      for (const [index, value] of garbage().entries()) {
        const document = fullProject()
        put(document, path, value)
        let stored: ProjectDocument
        try {
          stored = cloneProjectDocument(document)
        } catch (error) {
          const isRefusal = errorCode(error) !== undefined || /^STREAM_AUDIO_\w+$/.test((error as Error).message)
          expect(isRefusal, `${path.join('.')} ${index}: ${String(error)}`).toBe(true)
          continue
        }
        expect(validateProjectDocument(structuredClone(stored)), `${path.join('.')} ${index}`).toEqual(stored)
      }
    }
    expect(Object.hasOwn(Object.prototype, 'id')).toBe(false)
  })

  test('records that hold each other again and again are refused at once', () => {
    const document = fullProject()
    let settings: PlainRecord = {}
    for (let level = 0; level < 60; level++) settings = { a: settings, b: settings }
    put(document, workspace('materials', 0, 'settings'), settings)
    // Whoever looked at each of them would never end.
    expect(() => validateProjectDocument(document)).toThrow(expect.objectContaining({ code: 'PROJECT_INVALID_OBJECT' }))
  })
})
