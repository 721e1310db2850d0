/*
 * Pins down how compositions are read, layered and checked for references. The first tests give
 * raw values to `normalizeComposition` and compare the whole result, or the code and message of
 * the first refusal. The later ones build their compositions through that same reader, so layer
 * functions and reference checks get them in normal form. A random test at the end holds the check
 * of a whole project against the check of one composition at a time.
 */
import fc from 'fast-check'
import { expect, test } from 'vitest'
import { compositionLayers, editableCompositionLayers } from './composition-layers.ts'
import { validateAllCompositionReferences, validateCompositionReferences, type LayerMaterial } from './composition-references.ts'
import { normalizeComposition } from './composition.ts'

const place = { x: 0, y: 0, width: 50, height: 50 }
/**
 * `more` is spread last, so a row can break one field of an otherwise good window.
 */
const window = (id: string, more: object = {}) => ({ id, ...place, ...more })
const one = (more: object) => ({ windows: [window('a', more)] })

test('a normal form is complete, in order and stays as it is', () => {
  const given = {
    more: 1,
    color: '#ABCDEF',
    frameLayout: { x: 10, crop: { top: 60, bottom: 39 } },
    layerOrder: ['frame', 'window:b', 'gone', 'frame'],
    frameId: 'f',
    loopFrame: false,
    frameGainDb: 0,
    backgroundLayout: null,
    windows: [window('a', { rotationDeg: -180, loop: null }), window('b', { gainDb: 12, loop: true, materialId: 'm', more: 1 })],
  }
  const before = structuredClone(given)
  const normal = normalizeComposition(given)
  const moved = { scale: 100, panX: 0, panY: 0 }
  const uncropped = { top: 0, right: 0, bottom: 0, left: 0 }
  // `layerOrder` keeps "frame" and "window:b" as given, drops "gone" and the second "frame", then
  // gains the missing "background" and "window:a". The crop passes narrowly: 60 + 39 = 99 leaves
  // one percent visible.
  const expected = {
    backgroundId: null,
    backgroundGainDb: -90,
    loopBackground: false,
    frameId: 'f',
    windows: [
      { id: 'a', materialId: null, ...place, ...moved, crop: uncropped, rotationDeg: -180, gainDb: null },
      { id: 'b', materialId: 'm', ...place, ...moved, crop: uncropped, gainDb: 12, loop: true },
    ],
    frameGainDb: 0,
    loopFrame: false,
    color: '#abcdef',
    layerOrder: ['frame', 'window:b', 'background', 'window:a'],
    frameLayout: { x: 10, y: 0, width: 100, height: 100, ...moved, crop: { ...uncropped, top: 60, bottom: 39 } },
  }
  // Compared as text, because a project must not change its bytes when it is saved again.
  expect(JSON.stringify(normal)).toBe(JSON.stringify(expected))
  expect(JSON.stringify(normalizeComposition(normal))).toBe(JSON.stringify(expected))
  expect(given).toStrictEqual(before)
})

const cyclic: Record<string, unknown> = { windows: [] }
// The only window is the composition itself. It has no id, so reading stops there instead of
// following the loop.
cyclic['windows'] = [cyclic]

const RECORD = 'Нужны настройки и список слоёв композиции.'
const LOOP = 'Цикл слоя должен быть включён или выключен.'
const ORDER = 'Нужен список порядка слоёв композиции.'
const COLOUR = 'Выберите цвет композиции.'
const ID = 'У каждого слоя должен быть свой идентификатор.'
const MATERIAL = 'Выберите материал из проекта.'
const CROP = 'Обрезка должна оставлять видимую часть изображения.'
const GAIN = 'Громкость слоя должна быть от -90 до 12 дБ.'
const ROTATION = 'Поворот слоя должен быть от −180 до 180°.'

// Many rows hold several faults, and the message tells which is read first: loops, layer order and
// colour come before the windows, and these before background and frame. Within a window the order
// is id, loop, material, crop, numbers, rotation, gain. The lists of 2 ** 31 holes need a reader
// that stops at the first hole.
test.each([
  [null, RECORD],
  [[], RECORD],
  [{ windows: {}, color: 1 }, RECORD],
  [Object.create({ windows: [] }), RECORD],
  [{ windows: [1], loopBackground: null, color: 1 }, LOOP],
  [{ windows: [1], loopFrame: 'yes', layerOrder: 1 }, LOOP],
  [{ windows: [1], layerOrder: null, color: 1 }, ORDER],
  [{ windows: [1], layerOrder: Array(2 ** 31) }, ORDER],
  [{ windows: [1], color: '#abc' }, COLOUR],
  [{ windows: [1], color: '#abcdef\n' }, COLOUR],
  [{ windows: Array(2 ** 31), backgroundId: 1 }, ID],
  [{ windows: [window('')] }, ID],
  [{ windows: [window('a'.repeat(181))] }, ID],
  [{ windows: [window('a'), window('a')] }, ID],
  [cyclic, ID],
  [one({ loop: 1, materialId: 1 }), LOOP],
  [one({ materialId: '', crop: 1 }), MATERIAL],
  [one({ crop: [], x: null }), 'Нужны четыре значения обрезки.'],
  [one({ crop: { top: '1' }, x: null }), '«Обрезка» должно быть от 0 до 100 %.'],
  [one({ crop: { top: 60, bottom: 40 }, x: null }), CROP],
  [{ windows: [{ id: 'a' }] }, '«По горизонтали» должно быть от 0 до 100 %.'],
  [one({ height: 0, scale: 1 }), '«Высота» должно быть от 1 до 100 %.'],
  [one({ scale: '100' }), '«Масштаб» должно быть от 10 до 400 %.'],
  [one({ panY: NaN, rotationDeg: 'a' }), '«Сдвиг кадра по вертикали» должно быть от -100 до 100 %.'],
  [one({ rotationDeg: 181, gainDb: 13 }), ROTATION],
  [{ ...one({ gainDb: 13 }), backgroundId: 1 }, GAIN],
  [{ windows: [], backgroundId: 1, backgroundGainDb: 13 }, MATERIAL],
  [{ windows: [], backgroundGainDb: 13, frameId: 1 }, GAIN],
  [{ windows: [], frameId: 1, frameGainDb: 13 }, MATERIAL],
  [{ windows: [], frameGainDb: 13, frameLayout: 1 }, GAIN],
  [{ windows: [], frameLayout: [] }, 'Нужны настройки положения слоя.'],
])('bad composition %# is refused', (value, message) => {
  expect(() => normalizeComposition(value)).toThrow(expect.objectContaining({ code: 'COMPOSITION_INVALID', message }))
})

test('layers come in their order, with the place of the canvas when they have none of their own', () => {
  // Only "frame" is named, so normalising puts background, window:a and window:b behind it. The
  // background and window a have no material.
  const composition = normalizeComposition({
    windows: [window('a'), window('b', { materialId: 'm' })],
    frameId: 'f',
    layerOrder: ['frame'],
  })
  const ids = (layers: readonly { id: string }[]) => layers.map(({ id }) => id)
  expect(ids(compositionLayers(composition))).toEqual(['frame', 'window:b'])
  expect(ids(compositionLayers(composition, { includeUnassigned: true }))).toEqual([
    'frame',
    'background',
    'window:a',
    'window:b',
  ])
  // Without a material a window stays in this list, but the background does not.
  expect(ids(editableCompositionLayers(composition))).toEqual(['frame', 'window:a', 'window:b'])
  const [frame] = compositionLayers(composition)
  expect(frame).toStrictEqual({ x: 0, y: 0, width: 100, height: 100, id: 'frame', role: 'frame', materialId: 'f' })
})

/**
 * Ids come from the position, so one material can be shown twice without two windows sharing an
 * id.
 */
const showing = (...ids: (string | null)[]) =>
  normalizeComposition({ windows: ids.map((materialId, index) => window(String(index), { materialId })) })
const composed = (...ids: string[]): LayerMaterial => ({ kind: 'composition', composition: showing(...ids) })
/**
 * a and b show each other; outside leads into that loop without being part of it.
 */
const materials = new Map<string, LayerMaterial>([
  ['image', { kind: 'image' }],
  ['other', { kind: 'browser' }],
  ['a', composed('b')],
  ['b', composed('a', 'image')],
  ['outside', composed('a')],
])
const MISSING = { code: 'COMPOSITION_INVALID', message: 'Слой композиции ссылается на отсутствующий или неподходящий материал.' }
const CYCLE = { code: 'COMPOSITION_CYCLE', message: 'Композиции не могут ссылаться друг на друга по кругу.' }

// A cycle counts when it leads back to `ownId`: showing a passes for "new", although a and b form
// a loop, but is refused for b. The last row gets there in two steps, from outside to a to b. With
// a before gone, the cycle is named and not the missing material.
test.each([
  [showing('image', null), 'new', null],
  [showing('a'), 'new', null],
  [showing('a'), undefined, null],
  [showing('gone'), 'new', MISSING],
  [showing('other'), 'new', MISSING],
  [showing('a', 'gone'), 'a', CYCLE],
  [showing('a'), 'b', CYCLE],
  [showing('outside'), 'b', CYCLE],
])('references of composition %# hold or name the first fault', (composition, ownId, refusal) => {
  const validate = () => validateCompositionReferences(composition, materials, ownId)
  if (refusal) expect(validate).toThrow(expect.objectContaining(refusal))
  else expect(validate).not.toThrow()
})

test('all compositions of a project together are refused as one after the other', () => {
  const ids = ['a', 'b', 'c', 'd', 'e', 'f']
  const layers = fc.array(fc.constantFrom(...ids, 'image', 'gone'), { maxLength: 3 })
  fc.assert(
    fc.property(fc.tuple(...ids.map(() => layers)), (project) => {
      const all = new Map([
        ['image', { kind: 'image' }],
        ...ids.map((id, index) => [id, composed(...(project[index] ?? []))] as const),
      ])
      // Both sides must refuse with the same text, or both pass with undefined. The right side
      // follows the order of the map and skips the image, which has no composition.
      expect(refusalOf(() => validateAllCompositionReferences(all))).toBe(
        refusalOf(() => all.forEach(({ composition }, id) => composition && validateCompositionReferences(composition, all, id))),
      )
    }),
    { numRuns: 2000 },
  )
})

/**
 * Gives the error as text, because `toBe` would tell apart two errors that were thrown separately.
 */
function refusalOf(validate: () => void): string | undefined {
  try {
    validate()
  } catch (error) {
    return String(error)
  }
}
