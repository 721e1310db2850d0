import type { AdditionalDirectionId } from '../output/directions.ts'
import type { PresentationChanges } from './scene-source.ts'

/**
 * How one owner of shown media (decoders, sound, captures) takes part in a scene change: it gets ready, switches in the
 * same moment as all others, and then gives back what it no longer needs.
 */
export interface SceneActivationPlan {
  /** Makes the new state ready without showing it. */
  activate(): Promise<unknown>
  /** Switches, runs `commitState` inside and answers its result. Synchronous; when `commitState` throws, nothing was switched. */
  commit<Result>(commitState: () => Result): Result
  /** Undoes the activation; refused after the commit. */
  rollback(): Promise<unknown>
  /** Releases what the previous state held. */
  finalize?(): Promise<unknown>
}

/** Whose program recording and stream carry: that of the studio, one of their own, or that of a further output. */
export type StreamSceneMode = 'mirror' | 'custom' | AdditionalDirectionId

/** Which line of the studio changes; empty for the main direction. */
export interface SceneActivationContext {
  readonly directionId?: AdditionalDirectionId
  readonly streamMode?: StreamSceneMode
}

export type PrepareSceneActivation = (
  changes: PresentationChanges,
  context: SceneActivationContext,
) => SceneActivationPlan | Promise<SceneActivationPlan>
