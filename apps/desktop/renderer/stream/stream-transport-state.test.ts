import { expect, test } from 'vitest'
import type { Material } from '#contracts/project/project-document.ts'
import type { StreamCatalogItem, StreamCatalogSnapshot } from './stream-catalog-read-model.ts'
import { projectStreamTransport } from './stream-transport-state.ts'

const material = (kind: string, more: Partial<Material> = {}): Material => ({
  id: 'm',
  kind,
  name: 'M',
  source: { uri: '' },
  settings: {},
  ...more,
})

function snapshot(
  item: Partial<StreamCatalogItem>,
  scene: object = {},
  presentation: object | null = null,
): StreamCatalogSnapshot {
  const full = {
    frame: null,
    status: 'ready',
    error: null,
    surfaces: {},
    material: material('pdf'),
    ...item,
  } as StreamCatalogItem
  const stages = { previewMode: 'custom', previewMaterialId: 'm', liveMode: 'mirror', liveMaterialId: null } as const
  return {
    projectId: 'p',
    scene: { revision: 1, ...stages, ...scene },
    presentations: { preview: presentation as never, live: null },
    studioProgram: null,
    items: [full],
  }
}

test.each<[string, StreamCatalogSnapshot, object | null]>([
  ['a mirror', snapshot({}, { previewMode: 'mirror' }), null],
  ['a material that is not ready', snapshot({ status: 'preparing' }), null],
  ['a picture', snapshot({ material: material('image') }), null],
  [
    'a live slide show',
    snapshot({
      material: material('presentation', { metadata: { route: 'powerpoint-capture' } }),
      frame: { slide: 2, slideCount: 9 },
    }),
    { kind: 'presentation', index: 2, count: 9, stepsItself: true },
  ],
  [
    'slides shown as pages',
    snapshot({ material: material('presentation', { metadata: { route: 'quicklook-pdf', slideCount: 9 } }) }),
    { kind: 'presentation', index: 1, count: 9 },
  ],
  [
    'a document on its own page',
    snapshot(
      { frame: { page: 1, pageCount: 12 }, surfaces: { 'stream-preview': { page: 7, playing: true } } },
      {},
      { page: 3, pageCount: 12 },
    ),
    { kind: 'pdf', index: 7, count: 12, playing: true },
  ],
  [
    'a sound',
    snapshot({ material: material('audio', { metadata: { duration: 20 } }), surfaces: { 'stream-preview': { position: 3 } } }),
    { kind: 'audio', position: 3, duration: 20, min: 0, playing: false },
  ],
  [
    'a film with a chosen part',
    snapshot(
      { material: material('video', { settings: { trimStart: 2, trimEnd: 8 } }), frame: { duration: 10 } },
      {},
      { position: 4, duration: 10, playing: true },
    ),
    { kind: 'video', position: 4, min: 2, max: 8, playing: true },
  ],
])('%s can be steered as it can', (_name, current, expected) => {
  const transport = projectStreamTransport(current, 'preview')
  if (expected) expect(transport).toMatchObject(expected)
  else expect(transport).toBeNull()
})
