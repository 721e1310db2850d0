import type { OverlayState } from './overlay-state.ts'

/** Every event of a set of overlay slots carries the whole set: nobody has to put changes together. */
export interface OverlayEvent {
  readonly type:
    | 'overlay.snapshot.v1'
    | 'overlay.definition.changed.v1'
    | 'overlay.visibility.changed.v1'
    | 'overlay.effect.restarted.v1'
    | 'overlay.preview.changed.v1'
    | 'overlay.preview.cancelled.v1'
    | 'overlay.command.ignored.v1'
    | 'overlay.source.unavailable.v1'
    | 'overlay.visibility.reset.v1'
  readonly revision: number
  readonly state: OverlayState
  /** Of a copied slot. */
  readonly sourceSlot?: number
  readonly targetSlot?: number
  readonly [field: string]: unknown
}
