import { isFilledText, isNumberFrom, isOneOf, isRecord, isText, ownField, textOf } from '../core/shape.ts'
import { ADDITIONAL_DIRECTION_IDS, DIRECTION_STAGES, RETIRED_DIRECTION_IDS, type DirectionStage } from '../output/directions.ts'

/** One place of a page where a native source is drawn. */
export interface NativeSourceDestination {
  readonly id: DirectionStage
  readonly directionId?: string
  /** Both present for a layer of a composition. */
  readonly layerId?: string
  readonly compositionToken?: string
  /** For all overlays of the page that show the material. */
  readonly overlay?: true
  readonly sourceId: string
  /** The frame is drawn only while the place still shows this material in this generation. */
  readonly materialId: string
  readonly visualGeneration: string
  readonly cropTop: number
  /** 1 to 120; null leaves the rate to the source. */
  readonly fps: number | null
}

const MOST_FRAMES_PER_SECOND = 120

const isStage = isOneOf(DIRECTION_STAGES)
const isDirection = isOneOf([...ADDITIONAL_DIRECTION_IDS, ...RETIRED_DIRECTION_IDS])
const isPositive = isNumberFrom(Number.MIN_VALUE, Infinity)

function readDestination(value: unknown): NativeSourceDestination[] {
  const field = (name: keyof NativeSourceDestination) => ownField(value, name)
  const [id, sourceId, materialId] = [field('id'), field('sourceId'), field('materialId')]
  if (!isRecord(value) || !isStage(id) || !isFilledText(sourceId) || !isFilledText(materialId)) return []
  const [directionId, layerId, cropTop, fps] = [field('directionId'), field('layerId'), field('cropTop'), field('fps')]
  return [
    {
      id,
      ...(isDirection(directionId) && { directionId }),
      ...(field('overlay') === true && { overlay: true as const }),
      ...(isText(layerId) && { layerId, compositionToken: textOf(field('compositionToken')) }),
      sourceId,
      materialId,
      visualGeneration: textOf(field('visualGeneration')),
      cropTop: typeof cropTop === 'number' ? cropTop : 0,
      fps: isPositive(fps) ? Math.min(Math.max(fps, 1), MOST_FRAMES_PER_SECOND) : null,
    },
  ]
}

/** Whatever doesn't name a place, a source and a material is left out. */
export function readNativeSourceDestinations(value: unknown): readonly NativeSourceDestination[] {
  return Array.isArray(value) ? value.flatMap(readDestination) : []
}
