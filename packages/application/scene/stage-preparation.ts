import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import type { DirectionStage } from '#contracts/output/directions.ts'
import type { QueueVideoLoop } from '#contracts/scene/scene-command.ts'
import type { ScenePresentation, SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import type { StreamSurface } from '#contracts/stream/stream-views.ts'
import { assertPreviewSurfacePort, assertSceneSourceResolver } from '#ports/core/port-checks.ts'
import type { PreviewSurfacePort, SceneSourceResolver } from '#ports/scene/scene-sources.ts'
import { createOperationBoundary } from '../core/operation-boundary.ts'
import type { PreparedSceneResources } from './prepared-scene-resources.ts'
import { sceneError } from './scene-failure.ts'
import { isCancelledSceneSource, unavailableSceneSource, type UnavailableSceneSource } from './source-availability.ts'

/** What the operator reads when a material takes too long. */
export interface LatenessTexts {
  readonly source: (materialId: string) => string
  readonly surface: (materialId: string) => string
}

export interface StagePreparationOptions<Stage extends DirectionStage | StreamSurface> {
  readonly sourceResolver: SceneSourceResolver
  readonly previewSurface: PreviewSurfacePort
  readonly resources: PreparedSceneResources<Stage>
  /** Limit of each source and of each surface. */
  readonly timeoutMs: number
  readonly lateness?: LatenessTexts
  /** Begins the report of a late source that could not be released. */
  readonly lateReleaseTag?: string
}

export interface StageRequest<Stage extends DirectionStage | StreamSurface = DirectionStage> {
  readonly materialId: string | null
  readonly stage: Stage
  /** Where the material stands now, when that is another surface. */
  readonly from?: Stage
  /** An unavailable source then leaves the surface empty; a cancelled one still ends the change. */
  readonly tolerant?: boolean
  /** Absent keeps the loop that runs on Program; null ends it. */
  readonly queueVideoLoop?: QueueVideoLoop | null | undefined
  readonly programVideoClock?: unknown
}

export type PreparedStage =
  { readonly materialId: string | null; readonly presentation: ScenePresentation | null } | UnavailableSceneSource

/** The change of the scene that something is prepared for. */
export interface PreparedFor {
  readonly generation: number
  readonly revision: number
  /** Aborted when the change ends before its time. */
  readonly signal: AbortSignal
}

const EMPTY_STAGE: PreparedStage = Object.freeze({ materialId: null, presentation: null })

const STUDIO_LATENESS: LatenessTexts = {
  source: (materialId) => `Источник материала «${materialId}» не ответил вовремя.`,
  surface: (materialId) => `Не удалось подготовить кадр материала «${materialId}» вовремя.`,
}

/** Makes materials ready for the surfaces of a scene, each step within a time limit. What comes too late is released. */
export function createStagePreparation<Stage extends DirectionStage | StreamSurface = DirectionStage>({
  sourceResolver,
  previewSurface,
  resources,
  timeoutMs,
  lateness = STUDIO_LATENESS,
  lateReleaseTag = '[LYR2 LATE SCENE SOURCE RELEASE FAILED]',
}: StagePreparationOptions<Stage>) {
  assertSceneSourceResolver(sourceResolver)
  assertPreviewSurfacePort(previewSurface)
  const boundary = createOperationBoundary({
    timeoutMs,
    onError: (error) => console.error(lateReleaseTag, error),
  })

  function resolve(materialId: string, request: SceneSourceRequest): Promise<SceneSource> {
    return boundary.run<SceneSource>(({ signal }) => sourceResolver.resolve(materialId, { ...request, signal }), {
      code: 'SCENE_SOURCE_TIMEOUT',
      message: lateness.source(materialId),
      onLateValue: (source) => source?.resourceLease?.release(),
      ...(request.signal && { signal: request.signal }),
    })
  }

  async function show(
    source: SceneSource,
    stage: Stage,
    { generation, revision, signal }: PreparedFor,
  ): Promise<ScenePresentation> {
    await resources.track(generation, stage, source)
    const surface = await boundary.run(() => previewSurface.prepare(source, revision, stage), {
      code: 'SCENE_SURFACE_TIMEOUT',
      message: lateness.surface(source.materialId),
      signal,
    })
    return surface.presentation
  }

  async function prepare(
    { materialId, stage, from = stage, tolerant = false, queueVideoLoop, programVideoClock }: StageRequest<Stage>,
    change: PreparedFor,
  ): Promise<PreparedStage> {
    if (materialId === null) return EMPTY_STAGE
    const isTolerable = (error: unknown) => tolerant && !isCancelledSceneSource(error)
    const request: SceneSourceRequest = {
      surface: stage,
      sourceSurface: from,
      signal: change.signal,
      ...(queueVideoLoop !== undefined && { queueVideoLoop }),
      ...(programVideoClock !== undefined && { programVideoClock }),
    }

    let source: SceneSource
    try {
      source = await resolve(materialId, request)
    } catch (error) {
      if (isTolerable(error)) return unavailableSceneSource(materialId, error)
      const details = { materialId, destination: stage }
      throw sceneError(errorCode(error) ?? 'SCENE_SOURCE_NOT_READY', errorMessage(error), details, error)
    }
    try {
      return { materialId, presentation: await show(source, stage, change) }
    } catch (error) {
      if (!isTolerable(error)) throw error
      void resources.discardDestination(change.generation, stage)
      return unavailableSceneSource(materialId, error)
    }
  }

  return Object.freeze({
    resolve,
    show,
    prepare,
    dispose: boundary.dispose,
  })
}
