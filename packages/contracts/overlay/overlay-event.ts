import { failureOf, type Failure } from '../core/coded-error.ts'
import { ownField } from '../core/shape.ts'
import type { OverlayState } from './overlay-state.ts'

const WORK_FAILED = 'overlay.work.failed.v1'

/** Tells the operator what failed long after his command was answered. Comes among the events, and carries no state. */
export const overlayFailureEvent = (error: unknown) => ({
  type: WORK_FAILED,
  error: failureOf(error, 'OVERLAY_COMMAND_FAILED'),
})

/** Nothing for every other event. */
export const failureOfOverlayEvent = (event: unknown): Failure | undefined =>
  ownField(event, 'type') === WORK_FAILED ? (ownField(event, 'error') as Failure) : undefined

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
  /** What was shown when a whole collection took the place of all overlays, in the order in which it was shown. */
  readonly hiddenSlots?: readonly number[]
  /** Names of the overlays of a whole collection whose files are missing or can't be read; only in its own answer. */
  readonly unavailable?: readonly string[]
  readonly [field: string]: unknown
}
