import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { AdditionalDirectionId } from '#contracts/output/directions.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { StreamSurface } from '#contracts/stream/stream-views.ts'
import type { StreamStage } from '#domain/stream/stream-stages.ts'
import type { PreviewSurfacePort, SceneSourceResolver } from '#ports/scene/scene-sources.ts'
import type { PreparedSceneResources } from '../scene/prepared-scene-resources.ts'
import type { UnavailableSceneSource } from '../scene/source-availability.ts'
import { createStagePreparation, type PreparedFor } from '../scene/stage-preparation.ts'

export interface StreamPictureSources {
  readonly sourceResolver: SceneSourceResolver
  readonly surfaceManager: PreviewSurfacePort
  /** Gives the picture of a physical direction's program. */
  readonly resolveMix?: (directionId: AdditionalDirectionId) => Promise<MaterialPresentation> | MaterialPresentation
  /** Limit of each source and of each surface. */
  readonly sourceTimeoutMs?: number
}

export interface StreamStageSourcesOptions extends StreamPictureSources {
  readonly resources: PreparedSceneResources<StreamSurface>
}

export interface ProgramPicture {
  readonly revision: number
  readonly presentation: MaterialPresentation | null
}

interface StagePictureRequest {
  readonly stage: StreamSurface
  /** Where its material stands now, when that is the other stage. */
  readonly from?: StreamSurface
  /** A material that is away then leaves the stage empty. */
  readonly tolerant?: boolean
}

export const isUnavailable = (prepared: object): prepared is UnavailableSceneSource => 'sourceError' in prepared

/** Makes ready what a stage of the stream is to show: the main program, the program of a physical output, or a material. */
export function createStreamStageSources({
  sourceResolver,
  surfaceManager,
  resolveMix,
  sourceTimeoutMs = 20_000,
  resources,
}: StreamStageSourcesOptions) {
  let mainProgram: ProgramPicture = { revision: 0, presentation: null }
  const materials = createStagePreparation<StreamSurface>({
    sourceResolver,
    previewSurface: surfaceManager,
    resources,
    timeoutMs: sourceTimeoutMs,
    lateness: {
      source: (materialId) => `Источник трансляции «${materialId}» не ответил вовремя.`,
      surface: (materialId) => `Кадр трансляции «${materialId}» не подготовлен вовремя.`,
    },
    lateReleaseTag: '[LYR2 LATE STREAM SOURCE RELEASE FAILED]',
  })

  return Object.freeze({
    async prepare(
      change: PreparedFor,
      { mode, materialId, mixId }: StreamStage,
      request: StagePictureRequest,
    ): Promise<{ readonly presentation: MaterialPresentation | null } | UnavailableSceneSource> {
      if (mode === 'mirror') return { presentation: mainProgram.presentation }
      if (mode === 'custom') return materials.prepare({ materialId, ...request }, change)
      if (!resolveMix || !mixId) throw new Error('Неверный микс трансляции.')
      return { presentation: await resolveMix(mixId) }
    },
    mainProgram: () => mainProgram,
    /** False for what is known already. */
    followMainProgram({ revision, presentation }: ProgramPicture): boolean {
      if (revision <= mainProgram.revision) return false
      mainProgram = deepCopy({ revision, presentation })
      return true
    },
    dispose: () => materials.dispose(),
  })
}

export type StreamStageSources = ReturnType<typeof createStreamStageSources>
