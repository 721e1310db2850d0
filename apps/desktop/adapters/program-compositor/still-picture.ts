import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { finiteOr } from '#domain/presentation/picture-transform.ts'
import { readVisualCrop } from '#domain/presentation/visual-crop.ts'
import type { PictureSize } from './direction-program.ts'
import type { PreparationIntent } from './preparation-intents.ts'
import type { SinglePicture } from './program-picture.ts'

/** How much of a picture the program has use for. */
export interface StillBox extends PictureSize {
  /** The picture fills the box and may stand out of it. */
  readonly fills: boolean
}

export interface StillPictures {
  /** The file behind a presentation that is one still picture; nothing where somebody else has to draw it. */
  readonly stillFileOf: (presentation: MaterialPresentation & { readonly materialId?: string }) => string | undefined
  readonly openStill: (
    path: string,
    box: StillBox,
  ) => Promise<{ readonly provider: FrameProviderHandle; close(): Promise<unknown> }>
}

type Transform = Readonly<Record<string, unknown>>

/** What the frame pool can hold. */
const LARGEST = { width: 8192, height: 4608 }
/** More than this is cut away only by mistake. */
const LEAST_SHARE = 0.05

/** A picture that is shown larger than its place keeps the pixels for that. */
export function enlarge({ width, height }: PictureSize, transform: Transform): PictureSize {
  const share = (name: string) => finiteOr(transform[name], 100) / 100
  let zoom = share('scale') * Math.max(share('stretchX'), share('stretchY'))
  if ('compositionWindowScale' in transform) {
    const { top, right, bottom, left } = readVisualCrop(transform)
    const seen = Math.min(100 - left - right, 100 - top - bottom) / 100
    zoom *= share('compositionWindowScale') / Math.max(LEAST_SHARE, seen)
  }
  return { width: width * Math.max(1, zoom), height: height * Math.max(1, zoom) }
}

/** Reads a still as large as it is seen in a place of this size. */
export async function showStill(
  { openStill }: StillPictures,
  path: string,
  transform: Transform,
  place: PictureSize,
  { step }: PreparationIntent,
): Promise<SinglePicture> {
  const { width, height } = enlarge(place, transform)
  const box = {
    width: Math.min(LARGEST.width, Math.ceil(width)),
    height: Math.min(LARGEST.height, Math.ceil(height)),
    fills: transform['fit'] !== 'contain',
  }
  const { provider, close } = await step(
    'NATIVE_PROGRAM_STILL_TIMEOUT',
    () => openStill(path, box),
    (late) => late.close(),
  )
  return Object.freeze({ provider, transform, close })
}
