import type { CompositionPresentationLayer } from '#contracts/composition/composition-presentation.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { PictureSize } from './direction-program.ts'

/** A composition that is a running film with other layers over it. */
export interface FilmBackground {
  readonly film: MaterialPresentation & { readonly nativeSourceId: string }
  /** Everything else, clear where the film shows through; null when there is nothing else. */
  readonly foreground: MaterialPresentation | null
}

const NEUTRAL_SETTINGS = { scale: 100, stretchX: 100, stretchY: 100, offsetX: 0, offsetY: 0, rotate: 0 }
const CROP_SIDES = ['Top', 'Right', 'Bottom', 'Left']
const WHOLE_PLACE = { x: 0, y: 0, width: 100, height: 100 }
const UNMOVED = { scale: 100, panX: 0, panY: 0, rotationDeg: 0 }

/** Whether every named field has its value; a missing one counts as the value where `optional`. */
function holds(record: unknown, values: Readonly<Record<string, unknown>>, { optional = false } = {}): boolean {
  return Object.entries(values).every(([key, value]) => {
    const own = ownField(record, key)
    return own === value || (optional && own === undefined)
  })
}

const isUncropped = (crop: unknown) => CROP_SIDES.every((side) => !ownField(crop, side.toLowerCase()))

/** Neither moved nor cut: the core lays it over the canvas as it is. */
const isNeutral = (settings: unknown) =>
  holds(settings, NEUTRAL_SETTINGS, { optional: true }) &&
  CROP_SIDES.every((side) => !ownField(settings, `crop${side}`)) &&
  isUncropped(ownField(settings, 'crop'))

const coversCanvas = (layer: CompositionPresentationLayer) =>
  layer.role === 'background' && holds(layer, WHOLE_PLACE) && holds(layer, UNMOVED, { optional: true }) && isUncropped(layer.crop)

function isRunningFilm(presentation: MaterialPresentation): presentation is FilmBackground['film'] {
  const { kind, nativeSourceId, playing, settings } = presentation
  const runsForEver = playing === true && ownField(settings, 'loop') === true && ownField(presentation, 'frameRate') === 60
  return kind === 'video' && Boolean(nativeSourceId) && runsForEver && isNeutral(settings)
}

/** Finds the film that fills the canvas under all other layers. Its pictures need not pass through a page. */
export function filmBackgroundOf(presentation: MaterialPresentation, { width, height }: PictureSize): FilmBackground | undefined {
  const { kind, layers, settings } = presentation
  if (kind !== 'composition' || !layers || !isNeutral(settings) || width * 9 !== height * 16) return undefined
  if (ownField(presentation, 'compositionWindowScale') !== undefined) return undefined
  const lowest = layers.find((layer) => layer.presentation.kind !== 'audio')
  if (!lowest || !coversCanvas(lowest) || !isRunningFilm(lowest.presentation)) return undefined
  const others = layers.filter((layer) => layer !== lowest)
  const isSeen = others.some((layer) => layer.presentation.kind !== 'audio')
  const foreground = {
    ...presentation,
    transparentCompositionForeground: true,
    settings: { ...settings, background: 'transparent' },
    layers: others,
  }
  return { film: lowest.presentation, foreground: isSeen ? foreground : null }
}
