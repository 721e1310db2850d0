import { codedError } from '#contracts/core/coded-error.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import type { ProgramCore } from '#native/program-compositor/index.ts'
import type { PictureSize } from './direction-program.ts'
import { transformOf } from './native-picture.ts'
import type { PreparationIntent } from './preparation-intents.ts'
import { WHOLE_CANVAS, type SinglePicture } from './program-picture.ts'
import { waitForCore } from './wait-for-core.ts'

/** Of the films that are shown this way, and of the program that shows them. */
const RATE = 60

export interface FilmUnderPageOptions {
  readonly createCore: () => ProgramCore
  readonly film: SinglePicture
  /** Clear where the film shows through. */
  readonly page: SinglePicture
  readonly size: PictureSize
  readonly intent: PreparationIntent
  readonly timeoutMs: number
}

/** Lays what a page draws over a film in a core of its own, so that the film's pictures never pass through the page. */
export async function layFilmUnderPage(
  { createCore, film, page, size, intent, timeoutMs }: FilmUnderPageOptions,
  composition: MaterialPresentation,
): Promise<SinglePicture> {
  const core = createCore()
  try {
    const { ok, message } = core.start(film.provider, page.provider, size.width, size.height, RATE, {
      transform: WHOLE_CANVAS,
      frameToken: 1,
      transactionId: 1,
      strictBaseCadence: true,
      liveOverlay: true,
    })
    if (!ok) throw codedError('NATIVE_COMPOSITION_FAILED', message ?? 'NATIVE_COMPOSITION_FAILED')
    const hasFrame = () => {
      intent.assertWanted()
      return core.getFrame().ok
    }
    await waitForCore(hasFrame, timeoutMs, 'NATIVE_PROGRAM_BACKGROUND_FRAME_TIMEOUT')
    core.accept(1)
  } catch (error) {
    await core.stopAsync()
    throw error
  }
  return Object.freeze({
    provider: core.getCommittedHandle(),
    transform: transformOf(composition),
    isEveryPictureShown: true,
    ...(page.whenLost && { whenLost: page.whenLost }),
    async close() {
      await core.stopAsync()
      await settleOwners([film.close, page.close])
    },
  })
}
