import type { OverlayLayer } from '../overlay/overlay-state.ts'
import type { SceneTransition } from '../scene/scene-event.ts'
import type { MaterialPresentation } from '../scene/scene-source.ts'

/**
 * What the main process asks of a page that draws program pictures, each command with its answer. Every picture prepared
 * there is known by a token, which the page writes below what it paints.
 */
export interface CompositorCommands {
  readonly configure: (page: { readonly transparent: boolean }) => true
  /** Draws a picture where nobody sees it; answers once all of it is there. */
  readonly prepare: (picture: {
    readonly token: string
    readonly materialId: string | null
    readonly presentation: MaterialPresentation | null
  }) => CompositorPicture & { readonly visualGeneration: string }
  /**
   * Puts a prepared picture on top. The transition and the films stay at their first sample until "begin-transition", and the
   * old picture stays until "accept" or "revert".
   */
  readonly commit: (change: { readonly token: string; readonly transition: SceneTransition }) => CompositorPicture
  readonly 'begin-transition': (picture: {
    readonly token: string
  }) => { readonly started: false } | { readonly started: true; readonly durationMs: number }
  /** Lets go of the old picture once the transition has ended. */
  readonly accept: () => void
  /** Brings the old picture back if this one took its place. */
  readonly revert: (picture: { readonly token: string }) => void
  readonly discard: (picture: { readonly token: string }) => void
  /** False when the page shows another material. */
  readonly 'material-preview': (change: MaterialPreview) => boolean
  readonly 'prepare-overlays': (wish: { readonly layers: readonly OverlayLayer[] }) => boolean
  /** False when another picture than that of `stageToken` is on top. */
  readonly overlays: (wish: {
    readonly layers: readonly OverlayLayer[]
    readonly token: string
    readonly stageToken: string | null
  }) => boolean
}

export interface CompositorPicture {
  readonly token: string
  readonly materialId: string | null
}

export interface MaterialPreview {
  readonly materialId: string
  readonly settings: Readonly<Record<string, unknown>>
}

export type CompositorCommandType = keyof CompositorCommands
export type CompositorCommandFields<Type extends CompositorCommandType> = Parameters<CompositorCommands[Type]>[0]
export type CompositorCommandResult<Type extends CompositorCommandType> = ReturnType<CompositorCommands[Type]>

/** A picture, or one layer of it, that has to come from outside the page. */
export interface CompositorSourceRequest {
  readonly token: string
  readonly layerId?: string
  readonly materialId: string | null
  readonly presentation: MaterialPresentation
  readonly visualGeneration: string
}
