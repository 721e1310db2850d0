import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import type { ProgramCore } from '#native/program-compositor/index.ts'
import type { ReportError } from '../frame/safe-report.ts'
import type { AssetHosts } from './asset-hosts.ts'
import type { PictureSize } from './direction-program.ts'
import { filmBackgroundOf, type FilmBackground } from './film-background.ts'
import { layFilmUnderPage } from './film-under-page.ts'
import { nativeSourceOf, takeNativePicture, transformOf, type NativeSources } from './native-picture.ts'
import { layOutComposition } from './layered-picture.ts'
import { drawOnPage } from './page-picture.ts'
import type { PreparationIntent } from './preparation-intents.ts'
import { WHOLE_CANVAS, type ProgramPicture, type SinglePicture } from './program-picture.ts'
import { showStill, type StillPictures } from './still-picture.ts'

export interface ProgramPicturesOptions extends NativeSources, StillPictures {
  readonly hosts: AssetHosts
  readonly createRelay: () => FrameRelay
  readonly createCore: () => ProgramCore
  readonly timeoutMs: number
  readonly report: ReportError
}

export interface PictureWish {
  readonly materialId: string | null
  readonly presentation: MaterialPresentation
  readonly assetToken: string
  readonly size: PictureSize
  readonly frameRate: number
  /** Prepared ahead: not worth waiting for a page. */
  readonly optional: boolean
}

/** Finds for every material the shortest way to the core: films and stills need no page, the rest is drawn by hidden ones. */
export function createProgramPictures(options: ProgramPicturesOptions) {
  const { createCore, timeoutMs, report } = options

  function draw(wish: PictureWish, intent: PreparationIntent, transparent = false): Promise<SinglePicture> {
    const { size, assetToken, materialId, presentation, optional } = wish
    return drawOnPage({ ...options, intent }, { ...size, transparent, assetToken, materialId, presentation, optional })
  }

  async function drawOverFilm({ film, foreground }: FilmBackground, wish: PictureWish, intent: PreparationIntent) {
    const below = await takeNativePicture(options, film.nativeSourceId, film, intent)
    if (!foreground) return Object.freeze({ ...below, transform: WHOLE_CANVAS })
    let page: SinglePicture | undefined
    try {
      page = await draw({ ...wish, presentation: foreground }, intent, true)
      const { size, presentation } = wish
      return await layFilmUnderPage({ createCore, film: below, page, size, intent, timeoutMs }, presentation)
    } catch (error) {
      await settleOwners([below.close, () => page?.close()]).catch((problem: unknown) =>
        report(problem, { operation: 'rejected-entry-release' }),
      )
      throw error
    }
  }

  return async (wish: PictureWish, intent: PreparationIntent): Promise<ProgramPicture> => {
    const { presentation, size, frameRate, materialId } = wish
    const sourceId = nativeSourceOf(presentation)
    if (sourceId !== undefined) return takeNativePicture(options, sourceId, presentation, intent)
    const path = options.stillFileOf(presentation)
    try {
      const read =
        path === undefined
          ? await layOutComposition(options, presentation, size, intent)
          : await showStill(options, path, transformOf(presentation), size, intent)
      if (read) return read
    } catch (error) {
      // Pages read more kinds of files, and know what to say of those that nobody can read.
      intent.assertWanted()
      report(error, { operation: 'page-fallback', materialId })
      return draw(wish, intent)
    }
    const background = frameRate === 60 ? filmBackgroundOf(presentation, size) : undefined
    if (background) {
      try {
        return await drawOverFilm(background, wish, intent)
      } catch (error) {
        intent.assertWanted()
        report(error, { operation: 'native-background-fallback', materialId })
      }
    }
    return draw(wish, intent)
  }
}

export type MakeProgramPicture = ReturnType<typeof createProgramPictures>
