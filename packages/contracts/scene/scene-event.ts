import type { DomainEvent } from '../core/envelopes.ts'
import type { DirectionId, DirectionStage } from '../output/directions.ts'
import type { ScenePresentation } from './scene-source.ts'

/** What a direction shows. The revision rises by one with every change. */
export interface SceneSnapshot {
  readonly revision: number
  readonly previewMaterialId: string | null
  readonly programMaterialId: string | null
}

/** As the take controls and page turns say it; unknown types are shown as a cut. */
export interface SceneTransition {
  readonly type: string
  readonly durationMs: number
}

export const CUT: SceneTransition = Object.freeze({ type: 'cut', durationMs: 0 })

export interface SceneFault {
  readonly code: string
  readonly message: string
}

/** The code of a change that ended because the operator chose something else meanwhile. */
export const SCENE_SUPERSEDED = 'SCENE_OPERATION_SUPERSEDED'

/** What becomes of a take when anything but another take comes between. */
export const TAKE_INTERRUPTED = Object.freeze({
  code: 'SCENE_TAKE_INTERRUPTED',
  message: 'TAKE прерван другой командой. Основной экран не изменился.',
})

/** A failed change, with the failure behind it when there is one. */
export interface SceneFailure extends SceneFault {
  readonly cause?: SceneFault
}

/** Materials that left the project, or only this scene. */
export interface SceneRemoval {
  readonly removedMaterialIds?: readonly string[]
  /** The only one, null when there were several. */
  readonly removedMaterialId?: string | null
  readonly clearedMaterialIds?: readonly string[]
}

interface SceneEventOf<Type extends string> extends DomainEvent<Type> {
  /** Set once an event has left its direction. */
  readonly directionId?: DirectionId
}

interface BothPresentations {
  readonly previewPresentation: ScenePresentation | null
  readonly programPresentation: ScenePresentation | null
}

export interface PreviewChangedEvent extends SceneEventOf<'scene.preview.changed.v1'> {
  readonly scene: SceneSnapshot
  readonly presentation: ScenePresentation
}

export interface TakePreparedEvent extends SceneEventOf<'scene.take.prepared.v1'> {
  readonly transaction: SceneSnapshot
}

export interface ProgramCommittedEvent extends SceneEventOf<'scene.program.committed.v1'>, BothPresentations, SceneRemoval {
  readonly scene: SceneSnapshot
  readonly transition?: SceneTransition
  /** The former Program material, when it could not be brought back to Preview. */
  readonly unavailablePreviewMaterialId?: string
  readonly outgoingSourceError?: SceneFault
  readonly restored?: true
  readonly unavailableMaterialIds?: readonly string[]
  /** Where it changed the picture, or showed the same anew. */
  readonly stages?: readonly DirectionStage[]
  /** What comes back by itself to surfaces that are empty now. */
  readonly awaited?: Readonly<Partial<Record<DirectionStage, string>>>
  readonly recoveredMaterialId?: string
  readonly refreshedMaterialId?: string
  /** Nothing changed but the direction that the operator looks at. */
  readonly selectionOnly?: true
}

export interface SurfaceRefreshedEvent
  extends SceneEventOf<'scene.surface.refreshed.v1'>, Partial<BothPresentations>, SceneRemoval {
  readonly scene: SceneSnapshot
  readonly surface: DirectionStage
  readonly materialId: string | null
  readonly presentation: ScenePresentation | null
  readonly transition?: SceneTransition | null
  readonly recoveredMaterialId?: string
  readonly refreshedMaterialId?: string
}

export interface CatalogChangedEvent extends SceneEventOf<'scene.catalog.changed.v1'>, BothPresentations, SceneRemoval {
  readonly scene: SceneSnapshot
}

export interface TakeFailedEvent extends SceneEventOf<'scene.take.failed.v1'> {
  readonly error: SceneFailure
}

export type SceneRemovalEvent = ProgramCommittedEvent | SurfaceRefreshedEvent | CatalogChangedEvent
export type SceneEvent = PreviewChangedEvent | TakePreparedEvent | SceneRemovalEvent | TakeFailedEvent
