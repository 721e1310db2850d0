import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import type { OutputCover, OutputTransform } from '#contracts/output/output-snapshot.ts'
import type { SceneTransition } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'

export interface DisplayBounds {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** A display as an output can use it. */
export interface DisplayRecord {
  readonly id: string
  readonly name: string
  readonly bounds: DisplayBounds
  readonly width: number
  readonly height: number
  readonly scaleFactor: number
  readonly primary: boolean
  /** Absent when nobody can tell. */
  readonly internal?: boolean
}

/** What an output window is asked to show. */
export interface ProgramRecord {
  /** The output's own count; a window never goes back to a lower one. */
  readonly revision: number
  /** The scene revision that the frames of this program carry. */
  readonly finalCompositionSceneRevision: number
  readonly presentation: MaterialPresentation | null
  readonly overlays: OverlayState | { readonly slots: readonly unknown[] }
  readonly transition: SceneTransition
}

/** Windows on physical displays. `Candidate` is a window that is open and not yet shown. */
export interface DisplayOutputPort<Candidate = unknown> {
  /** With `ensureExtended`, which is the default, an external display is first made independent of the built-in one. */
  listDisplays(options?: { readonly ensureExtended?: boolean }): Promise<readonly DisplayRecord[]>
  prepare(wish: { readonly display: DisplayRecord; readonly transform: OutputTransform }): Promise<Candidate>
  commit(candidate: Candidate): Promise<unknown>
  /** Resolves once the window shows that revision. */
  present(record: ProgramRecord): Promise<unknown>
  updateOverlays?(state: OverlayState): Promise<unknown>
  setCover(mode: OutputCover): Promise<unknown>
  updateTransform(transform: OutputTransform): Promise<unknown>
  /** The display stayed, maybe with another geometry. Answers false when the window did not. */
  retarget?(display: DisplayRecord): Promise<unknown>
  /** Ends every waiting `present` at once. A candidate isn't wanted any more and closes. */
  cancelPendingPresentations?(): void
  /** Closes a candidate, or the window that is shown. */
  dispose(candidate?: Candidate): Promise<unknown>
}
