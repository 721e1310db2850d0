import type { ProgramFrameOrigin } from '../frame/final-frame-metadata.ts'
import type { OverlayLayer } from '../overlay/overlay-state.ts'
import type { MaterialPresentation } from './scene-source.ts'
import type { SceneTransition } from './scene-event.ts'

/** A picture made ready by a program compositor, not yet shown. */
export interface PreparedProgram {
  readonly token: string
  readonly materialId: string | null
}

export interface ProgramRequest {
  /** Null is black. */
  readonly presentation: MaterialPresentation | null
  readonly materialId: string | null
  readonly metadata: ProgramFrameOrigin
}

/**
 * A program frame that waits, ready, for the moment of the take. Any number of `assertReady`, then either `commit` and
 * `finalize`, or `rollback`.
 */
export interface StagedFrameCommit {
  /** Resolves when the stage has ended either way; the compositor's next one starts after it. */
  readonly done: Promise<void>
  /** Throws when the frame can no longer be shown. */
  assertReady(): void
  /** Runs `commitState` once and synchronously, then shows the frame and starts its transition. */
  commit<Result = undefined>(commitState?: () => Result): { readonly token: string; readonly result: Result }
  /** Waits for the transition to end and releases the previous picture. */
  finalize(): Promise<unknown>
  /** Shows the previous picture again; after a commit the same as `finalize`. */
  rollback(): Promise<unknown>
}

/** Makes the program picture of one direction or of one stream stage. */
export interface ProgramCompositor {
  start(): Promise<unknown>
  prepare(request: ProgramRequest): Promise<PreparedProgram>
  /** Makes the likely next picture ready ahead of its take. */
  prewarm?(request: ProgramRequest): Promise<boolean>
  /** Fails what is still being prepared with this error. */
  cancelPreparation?(error?: unknown): void
  /** Resolves when the first frame of the prepared picture is ready. */
  stageCommit(prepared: PreparedProgram, options?: { readonly transition?: SceneTransition }): Promise<StagedFrameCommit>
  discard(prepared: PreparedProgram): Promise<unknown>
  /** False when a staged frame holds the overlays back; they are painted after it. */
  paintOverlays(layers: readonly OverlayLayer[], options: { readonly revision: number }): Promise<boolean>
  diagnostics(): { readonly overlayRevision: number; readonly [field: string]: unknown }
  dispose(): Promise<unknown>
}
