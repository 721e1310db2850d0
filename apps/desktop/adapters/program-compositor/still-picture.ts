import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { finiteOr } from '#domain/presentation/picture-transform.ts'
import type { PictureSize } from './direction-program.ts'
import { transformOf } from './native-picture.ts'
import type { PreparationIntent } from './preparation-intents.ts'
import type { ProgramPicture } from './program-picture.ts'

/** How much of a picture the program has use for. */
export interface StillBox extends PictureSize {
  /** The picture fills the box and may stand out of it. */
  readonly fills: boolean
}

export interface StillPictures {
  /** Reads the file behind a presentation that is one still picture; nothing where somebody else has to draw it. */
  readonly openStill: (
    presentation: MaterialPresentation,
    box: StillBox,
  ) => Promise<{ readonly provider: FrameProviderHandle; close(): Promise<unknown> } | undefined>
}

/** What the frame pool can hold. */
const LARGEST = { width: 8192, height: 4608 }

/** A picture that is shown larger than it fits keeps the pixels for that. */
export function stillBoxOf(presentation: MaterialPresentation, { width, height }: PictureSize): StillBox {
  const transform = transformOf(presentation)
  const percent = (name: string) => finiteOr(transform[name], 100) / 100
  const zoom = Math.max(1, percent('scale') * Math.max(percent('stretchX'), percent('stretchY')))
  return {
    width: Math.min(LARGEST.width, Math.ceil(width * zoom)),
    height: Math.min(LARGEST.height, Math.ceil(height * zoom)),
    fills: transform['fit'] !== 'contain',
  }
}

export async function showStill(
  { openStill }: StillPictures,
  presentation: MaterialPresentation,
  size: PictureSize,
  { step }: PreparationIntent,
): Promise<ProgramPicture | undefined> {
  const still = await step(
    'NATIVE_PROGRAM_STILL_TIMEOUT',
    () => openStill(presentation, stillBoxOf(presentation, size)),
    (late) => late?.close(),
  )
  return still && Object.freeze({ provider: still.provider, transform: transformOf(presentation), close: still.close })
}
