import { codedError } from '#contracts/core/coded-error.ts'
import type { DirectionStage } from '#contracts/output/directions.ts'
import {
  PRESENTATION_SURFACE_IDS,
  validateFitMode,
  validateSurfaceId,
  type PresentationFitMode,
  type PresentationSurfaceId,
} from '#contracts/presentation/presentation-surface.ts'
import type { MaterialPresentation, SceneSource } from '#contracts/scene/scene-source.ts'
import type { PreparedSurface, PreviewSurfacePort } from '#ports/scene/scene-sources.ts'

export interface PresentationSurfaceManagerOptions {
  /** How materials that do not say it themselves fill a surface. */
  readonly defaultFit?: PresentationFitMode
}

/** Directions name their surfaces by stage. */
const STAGE_SURFACES: Readonly<Record<string, PresentationSurfaceId>> = {
  preview: PRESENTATION_SURFACE_IDS.studioPreview,
  program: PRESENTATION_SURFACE_IDS.studioProgram,
}

const LIVE_KINDS = new Set(['pptx', 'capture'])

/** A picture to draw, a live one, or a composition, whose layers have pictures of their own. */
function canBeShown({ kind, url, captureId }: MaterialPresentation): boolean {
  return Boolean(url) || kind === 'composition' || (LIVE_KINDS.has(kind) && typeof captureId === 'string' && captureId !== '')
}

/** Makes of a material's source what one surface shows. */
export function createPresentationSurfaceManager({ defaultFit = 'contain' }: PresentationSurfaceManagerOptions = {}) {
  const fit = validateFitMode(defaultFit)

  function prepare(
    { materialId, presentation }: SceneSource,
    revision: number,
    destination: DirectionStage | PresentationSurfaceId = 'preview',
  ): PreparedSurface {
    const surfaceId = validateSurfaceId(STAGE_SURFACES[destination] ?? destination)
    if (!presentation || !canBeShown(presentation))
      throw codedError('SCENE_SURFACE_PREPARE_FAILED', 'Материал не подготовил представление.')
    const own = structuredClone(presentation)
    const settings = own.settings ?? {}
    const ownFit = settings['fit'] === undefined ? fit : validateFitMode(settings['fit'])
    return Object.freeze({
      revision,
      materialId,
      presentation: Object.freeze({ ...own, settings, materialId, surfaceId, fit: ownFit, clip: true as const }),
    })
  }

  function snapshot() {
    const policies = Object.values(PRESENTATION_SURFACE_IDS).map((surfaceId) => [surfaceId, { surfaceId, fit, clip: true }])
    return Object.freeze(Object.fromEntries(policies)) as Readonly<
      Record<PresentationSurfaceId, { surfaceId: PresentationSurfaceId; fit: PresentationFitMode; clip: true }>
    >
  }

  return Object.freeze({ prepare, snapshot }) satisfies PreviewSurfacePort
}

export type PresentationSurfaceManager = ReturnType<typeof createPresentationSurfaceManager>
