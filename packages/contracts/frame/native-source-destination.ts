import type { DirectionStage } from '../output/directions.ts'

/** One place of a page where a native source is drawn. */
export interface NativeSourceDestination {
  readonly id: DirectionStage
  readonly directionId?: string
  /** Both present for a layer of a composition. */
  readonly layerId?: string
  readonly compositionToken?: string
  readonly sourceId: string
  /** The frame is drawn only while the place still shows this material in this generation. */
  readonly materialId: string
  readonly visualGeneration: string
  readonly cropTop: number
  /** 1 to 120; null leaves the rate to the source. */
  readonly fps: number | null
}
