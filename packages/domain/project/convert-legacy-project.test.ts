/*
 * Runs legacy projects through `convertLegacyProject` and then `validateProjectDocument`, so each
 * expected result is also a valid document of today. One large show checks how lists, pages,
 * scene, overlays and stream refer to each other after the ids change. Two tables follow: single
 * materials with the settings they must keep, and inputs that must be refused with a given code.
 */
import { expect, test } from 'vitest'
import { validateProjectDocument } from '#contracts/project/validate-project-document.ts'
import { convertLegacyProject } from './convert-legacy-project.ts'

/**
 * The version is a text here on purpose of the check, which compares it as a number. `fields` is
 * spread last, so a case can override it or add a title.
 */
const convert = (state: object, fields: object = {}) =>
  validateProjectDocument(
    convertLegacyProject(
      { format: 'morvane-studio-project', version: '1', state, ...fields },
      { idFactory: () => 'new', now: () => '2026-01-01T00:00:00.000Z' },
    ),
  )

const image = (id: string, fields: object = {}) => ({ id, type: 'image', path: `/media/${id}.png`, ...fields })
/**
 * `material` may bring its own id, but gets `a` otherwise, because a material without an id is
 * refused.
 */
const convertOne = (material: object) => convert({ materials: [{ id: 'a', ...material }] }).workspace.materials[0]

// The capture `cam` gets no new id, yet it holds its place in the list, so numbering starts at
// `legacy-studio-2`. `x` occurs in both the studio and the stream and must become two materials.
test('a whole show comes over: pages, scene, overlays, stream, and a report of what stayed behind', () => {
  const { title, workspace, migrationReport } = convert(
    {
      materials: [{ id: 'cam', kind: 'capture' }, image('x'), image('y', { path: 'file:///media/%D0%B0%20b.png' }), image('z')],
      catalog: {
        pages: Array.from({ length: 7 }, (_, id) => ({ id, materialIds: id === 2 ? ['cam', 'y', 'y'] : [] })),
        activePageId: '2',
      },
      panes: { previewId: 'cam', programId: 'z' },
      overlays: {
        slots: [null, { type: 'image' }, { text: 'Привет', visible: true }, { backgroundOpacity: 0 }, { slot: 7, subtitle: 's' }],
      },
      stream: {
        liveMode: 'custom',
        workspace: {
          materials: [image('x')],
          liveId: 'x',
          audio: { air: 150, custom: -5 },
          overlays: { layers: [{ path: '/o.png', kind: 'image' }] },
        },
      },
    },
    { title: 'Гала' },
  )
  const { catalog, scene, streamScene, overlays, materials } = workspace
  expect(title).toBe('Гала')
  expect(materials.map(({ id, name }) => [id, name])).toEqual([
    ['legacy-studio-2', 'x.png'],
    ['legacy-studio-3', 'а b.png'],
    ['legacy-studio-4', 'z.png'],
    ['legacy-stream-1', 'x.png'],
  ])
  // The active page is given as the text "2" while page ids are numbers; both are compared as
  // text, and the third page is found. Seven pages make the next number 8.
  expect(catalog).toMatchObject({ activePageId: 'page-3', nextPageNumber: 8 })
  const pages = Object.fromEntries(catalog.pages.map(({ id, materialIds }) => [id, materialIds]))
  // `x` and `z` were on no page and land on the first. On the third, `cam` is dropped and the
  // doubled `y` is kept once.
  expect(pages).toMatchObject({ 'page-1': ['legacy-studio-2', 'legacy-studio-4'], 'page-3': ['legacy-studio-3'], 'page-7': [] })
  expect(scene).toEqual({ previewMaterialId: null, programMaterialId: 'legacy-studio-4' })
  // The slot follows the place in the old list unless the entry names one: the text stands third,
  // the subtitle asks for 7. The text was visible before and must arrive hidden.
  expect(overlays).toMatchObject([
    { slot: 3, text: 'Привет', visible: false },
    { slot: 7, subtitle: 's', visible: false },
  ])
  // Levels are clamped after division by 100: 150 becomes 1, -5 becomes 0, and the missing master
  // counts as 100%.
  expect(streamScene).toMatchObject({
    materialIds: ['legacy-stream-1'],
    previewMode: 'mirror',
    liveMode: 'custom',
    liveMaterialId: 'legacy-stream-1',
    audioMix: { air: 1, custom: 0, master: 1 },
    overlays: [{ slot: 1, kind: 'image', source: { lastKnownPath: '/o.png' } }],
  })
  expect(migrationReport).toEqual({
    sourceFormat: 'morvane-studio-project',
    sourceVersion: 1,
    materials: 4,
    sessionSources: 1,
    notes: ['Изображение оверлея 2 не содержит пути к файлу.'],
  })
})

// Expected objects are partial, so fields left out of a row are not checked. In the picture row
// `/a/b` is a prefix of `/a/bc` as text but not as a folder, so the shared folder is `/a`; index 1
// becomes position 2 and 3 seconds become 3000 ms.
test.each<[string, object, object]>([
  [
    'a live slide show',
    { kind: 'document', path: '/deck.PPTX', slide: 3, presentation: { slides: [1, 2] } },
    {
      kind: 'presentation',
      metadata: { route: 'powerpoint-capture', slideCount: 2, preparationRequired: true },
      positions: { program: 3 },
    },
  ],
  [
    'chosen pictures without a folder',
    {
      type: 'image',
      imagePlaylist: { items: [{ path: '/a/b/1.jpg' }, { path: '/a/bc/2.jpg' }], currentIndex: 1, intervalSeconds: 3 },
    },
    {
      kind: 'image-folder',
      name: 'a',
      source: { lastKnownPath: '/a', itemPaths: ['/a/b/1.jpg', '/a/bc/2.jpg'] },
      settings: { autoplay: false, intervalMs: 3000, transitionType: 'cut' },
      positions: { preview: 2 },
    },
  ],
  [
    'a trimmed film',
    {
      type: 'video',
      url: '/f.mp4',
      transform: { scale: null, stretchX: 'x' },
      playbackRange: { in: -1, out: 5 },
      audioRoutes: { air: false },
    },
    {
      settings: {
        scale: 0,
        stretchX: 100,
        trimStart: 0,
        trimEnd: 5,
        autoplay: true,
        audioRoutes: { air: false, monitor: true, record: true, stream: true },
      },
    },
  ],
  [
    'a document',
    { type: 'pdf', path: '/a.pdf', pdf: { numPages: 9, playback: { shuffle: 1 } } },
    { settings: { pageCount: 9, shuffle: true } },
  ],
])('%s keeps its settings', (_, legacy, expected) => expect(convertOne(legacy)).toMatchObject(expected))

// Each case is a function, so that the error is thrown inside `expect`. Only the code is compared,
// not the message.
test.each<[string, () => unknown]>([
  ['LEGACY_PROJECT_INVALID', () => convert({}, { version: 2 })],
  ['LEGACY_PROJECT_INVALID', () => convert([])],
  ['LEGACY_MATERIAL_ID_INVALID', () => convert({ materials: [{ type: 'image' }] })],
  ['LEGACY_MATERIAL_ID_DUPLICATE', () => convert({ materials: [image('a'), image('a')] })],
  ['LEGACY_MATERIAL_KIND_UNSUPPORTED', () => convertOne({ type: 'document', path: '/a.txt' })],
  ['LEGACY_MATERIAL_SOURCE_MISSING', () => convertOne({ type: 'image' })],
  ['LEGACY_MATERIAL_SOURCE_MISSING', () => convertOne({ type: 'image-folder' })],
])('refuses with %s, case %#', (code, run) => expect(run).toThrow(expect.objectContaining({ code })))
