/*
 * Turns an unknown value into a composition in normal form, or throws at the first fault. Small
 * readers for single fields are combined into readers for a layout, a window, the switches and the
 * canvas layers, and `normalizeComposition` runs these one after the other. Their order decides
 * which message an operator sees when several fields are wrong. The exported types are inferred
 * from the readers, so a changed reader changes the types too.
 */
import { codedError } from '../core/coded-error.ts'
import { isColour } from '../core/colour.ts'
import {
  accept,
  isBoolean,
  isListOf,
  isNumberFrom,
  isRecord,
  isText,
  optional,
  orNull,
  ownField,
  shape,
  type Read,
} from '../core/shape.ts'

/** Pixels of the composed picture. */
export const COMPOSITION_SIZE = Object.freeze({ width: 1920, height: 1080 })
/** In percent. */
export const COMPOSITION_WINDOW_SCALE = Object.freeze({ min: 10, max: 400, initial: 100 })
/** In decibels; the lowest is silence. */
export const COMPOSITION_LAYER_GAIN_DB = Object.freeze({ min: -90, max: 12, initial: 0 })
/** The catalogue page that holds every composition. */
export const COMPOSITIONS_PAGE_ID = 'compositions'
/** Where background and frame lie unless the operator moves them, in percent. */
export const WHOLE_CANVAS = Object.freeze({ x: 0, y: 0, width: 100, height: 100 })

export const compositionInvalid = (message: string) => codedError('COMPOSITION_INVALID', message)
/**
 * Returns a maker of the error, as `accept` takes one, so the error is not built while the module
 * loads.
 */
const refuse = (message: string) => () => compositionInvalid(message)

const isId = (value: unknown): value is string => isText(value) && value.length >= 1 && value.length <= 180

/** For a field that null leaves out as well. */
const unlessNull = <T>(read: Read<T>) => optional<T | undefined>((value) => (value === null ? undefined : read(value)))

const loop = accept(isBoolean, refuse('Цикл слоя должен быть включён или выключен.'))
const order = accept(isListOf(isText), refuse('Нужен список порядка слоёв композиции.'))
const colour = accept(isColour, refuse('Выберите цвет композиции.'))
const materialReference = orNull(accept(isId, refuse('Выберите материал из проекта.')))
const rotation = accept(isNumberFrom(-180, 180), refuse('Поворот слоя должен быть от −180 до 180°.'))

const { min: silence, max: loudest } = COMPOSITION_LAYER_GAIN_DB
const gain = accept(isNumberFrom(silence, loudest), refuse(`Громкость слоя должна быть от ${silence} до ${loudest} дБ.`))

/**
 * The fallback stands in for undefined only; null goes to the check and is refused. Without a
 * fallback the field is required: a window must state its width, while a frame layout without one
 * gets 100.
 */
function percent(label: string, min: number, max: number, fallback?: number): Read<number> {
  const read = accept(isNumberFrom(min, max), refuse(`«${label}» должно быть от ${min} до ${max} %.`))
  return (value) => read(value === undefined ? fallback : value)
}

const cropSide = percent('Обрезка', 0, 100, 0)
const readCropSides = shape({ top: cropSide, right: cropSide, bottom: cropSide, left: cropSide })

function readCrop(value: unknown) {
  if (value !== undefined && value !== null && !isRecord(value)) throw compositionInvalid('Нужны четыре значения обрезки.')
  // A crop that is null or absent reads as four absent sides, each of which becomes 0.
  const crop = readCropSides(value)
  // Opposite sides are added up, since each may pass alone: top 60 with bottom 39 leaves 1
  // percent, with bottom 40 nothing.
  if (crop.top + crop.bottom >= 100 || crop.left + crop.right >= 100)
    throw compositionInvalid('Обрезка должна оставлять видимую часть изображения.')
  return crop
}

/** Positions and sizes are in percent of the canvas, the pan in percent of the layer's own window. */
function layoutReader(place: Partial<typeof WHOLE_CANVAS>) {
  const readNumbers = shape({
    x: percent('По горизонтали', 0, 100, place.x),
    y: percent('По вертикали', 0, 100, place.y),
    width: percent('Ширина', 1, 100, place.width),
    height: percent('Высота', 1, 100, place.height),
    scale: percent('Масштаб', COMPOSITION_WINDOW_SCALE.min, COMPOSITION_WINDOW_SCALE.max, COMPOSITION_WINDOW_SCALE.initial),
    panX: percent('Сдвиг кадра по горизонтали', -100, 100, 0),
    panY: percent('Сдвиг кадра по вертикали', -100, 100, 0),
  })
  // Read apart from the numbers so that the key lies behind `crop` in the result.
  const readRotation = shape({ rotationDeg: unlessNull(rotation) })
  return (value: unknown) => {
    if (!isRecord(value)) throw compositionInvalid('Нужны настройки положения слоя.')
    // Read before the numbers, so a bad crop is reported ahead of a bad position, although its key
    // comes later.
    const crop = readCrop(ownField(value, 'crop'))
    return { ...readNumbers(value), crop, ...readRotation(value) }
  }
}

const readWindowLayout = layoutReader({})
const readCanvasLayout = unlessNull(layoutReader(WHOLE_CANVAS))

const readWindowStart = shape({ loop: unlessNull(loop), materialId: materialReference })

function readWindow(value: unknown, usedIds: Set<string>) {
  const id = ownField(value, 'id')
  // `usedIds` is shared by all windows of one composition, so the second window of a pair with the
  // same id is refused.
  if (!isId(id) || usedIds.has(id)) throw compositionInvalid('У каждого слоя должен быть свой идентификатор.')
  usedIds.add(id)
  // `loops` holds the `loop` key or nothing; it is set aside here to be spread last.
  const { materialId, ...loops } = readWindowStart(value)
  const layout = readWindowLayout(value)
  return { id, materialId, ...layout, gainDb: orNull(gain)(ownField(value, 'gainDb')), ...loops }
}

export type CompositionLayout = ReturnType<typeof readWindowLayout>
export type CompositionWindow = ReturnType<typeof readWindow>
export type Composition = ReturnType<typeof normalizeComposition>

/**
 * In the first three fields null is refused; in `color` it counts as absent.
 */
const readSwitches = shape({
  loopBackground: optional(loop),
  loopFrame: optional(loop),
  layerOrder: optional(order),
  color: unlessNull(colour),
})
const readCanvasLayers = shape({
  backgroundId: materialReference,
  backgroundGainDb: orNull(gain),
  frameId: materialReference,
  frameGainDb: unlessNull(gain),
  backgroundLayout: readCanvasLayout,
  frameLayout: readCanvasLayout,
})

/** Makes a composition in normal form of a stored or sent one, or refuses it. The given value stays as it is. */
export function normalizeComposition(value: unknown) {
  const given = ownField(value, 'windows')
  if (!isRecord(value) || !Array.isArray(given)) throw compositionInvalid('Нужны настройки и список слоёв композиции.')
  // `loopBackground` gets a default and is always written, while an absent `loopFrame` stays
  // undefined and leaves no key.
  const { loopBackground = false, loopFrame, layerOrder, color } = readSwitches(value)
  const windowIds = new Set<string>()
  // `Array.from` also visits the holes of a sparse list, which then fail for want of an id; `map`
  // would skip them and keep them in the result.
  const windows = Array.from(given, (window: unknown) => readWindow(window, windowIds))
  const { backgroundId, backgroundGainDb, frameId, frameGainDb, backgroundLayout, frameLayout } = readCanvasLayers(value)
  // The order of these keys is part of the normal form: moving one changes the text of a saved
  // composition.
  return {
    backgroundId,
    backgroundGainDb: backgroundGainDb ?? silence,
    loopBackground,
    frameId,
    windows,
    ...(frameGainDb !== undefined && { frameGainDb }),
    ...(loopFrame !== undefined && { loopFrame }),
    ...(color !== undefined && { color: color.toLowerCase() }),
    ...(layerOrder && { layerOrder: completeLayerOrder(layerOrder, windows) }),
    ...(backgroundLayout && { backgroundLayout }),
    ...(frameLayout && { frameLayout }),
  }
}

/**
 * The prefix keeps a window whose id is "frame" apart from the frame layer.
 */
export const windowLayerId = (windowId: string): string => `window:${windowId}`

/** Every layer once, the lowest first: those that `order` names, then the others as they lie by default. */
export function completeLayerOrder(order: readonly string[], windows: readonly { readonly id: string }[]): string[] {
  const known = ['background', ...windows.map(({ id }) => windowLayerId(id)), 'frame']
  const isKnown = new Set(known)
  // A set keeps the first place of each id. With windows a and b, the order ["window:b"] becomes
  // window:b, background, window:a, frame; an empty order gives the default one.
  return [...new Set([...order.filter((id) => isKnown.has(id)), ...known])]
}
