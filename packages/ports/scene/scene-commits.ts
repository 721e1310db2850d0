import type { SceneTransition } from '#contracts/scene/scene-event.ts'
import type { PresentationChanges, ScenePresentation } from '#contracts/scene/scene-source.ts'

/** A prepared change of a direction's scene. */
export interface PreviewCommitRequest {
  readonly revision: number
  readonly presentationChanges: PresentationChanges
}

export interface ProgramCommitRequest extends PreviewCommitRequest {
  /** What Program shows from now on; null for black. */
  readonly materialId: string | null
  readonly presentation: ScenePresentation | null
  readonly transition: SceneTransition
  /** Aborted when a newer command makes the picture pointless that is still being prepared. */
  readonly signal: AbortSignal
  /** To wait with a picture that is ready for the transition before it. Choosing a card for Preview doesn't end it then. */
  readonly awaitTurn: (before: Promise<unknown>) => Promise<void>
}

/**
 * Brings a change onto picture and sound. It calls `commitState` once, synchronously, in the moment in which everything
 * switches, and answers its result; when it fails before that moment, it has undone whatever it did.
 */
export type SceneCommit<Request> = <Result>(request: Request, commitState: () => Result) => Promise<Result>
export type PreviewCommit = SceneCommit<PreviewCommitRequest>
export type ProgramCommit = SceneCommit<ProgramCommitRequest>
