import type { DirectionStage } from '#contracts/output/directions.ts'
import type { PresentationSurfaceId } from '#contracts/presentation/presentation-surface.ts'
import type { ScenePresentation, SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'

/** Gives the source of any material, or fails. */
export interface SceneSourceResolver {
  resolve(materialId: string, request: SceneSourceRequest): Promise<SceneSource>
  /** False for a material that can never be shown again, such as a composition of what is gone. */
  canRestore?(materialId: string): boolean
  /** Resolves when a material that is still being made ready is there, or has failed; nothing for all others. */
  whenPrepared?(materialId: string): Promise<unknown> | undefined
}

/** The service that owns the materials of one kind. It answers nothing for the materials of others. */
export interface SceneSourceOwner {
  resolveSceneSource(
    materialId: string,
    request: SceneSourceRequest,
  ): Promise<SceneSource | null | undefined> | SceneSource | null | undefined
  /** Nothing for the materials of others. */
  canRestore?(materialId: string): boolean | undefined
  whenPrepared?(materialId: string): Promise<unknown> | undefined
}

export interface PreparedSurface {
  readonly revision: number
  readonly materialId: string
  readonly presentation: ScenePresentation
}

/** Makes of a source what a surface shows. */
export interface PreviewSurfacePort {
  prepare(
    source: SceneSource,
    revision: number,
    destination: DirectionStage | PresentationSurfaceId,
  ): Promise<PreparedSurface> | PreparedSurface
}
