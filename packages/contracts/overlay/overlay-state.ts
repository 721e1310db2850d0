import type { OverlayDefinition } from './overlay-definition.ts'

/** What a slot shows now: its overlay with the changes of an edit under way, and what is never stored. */
export interface OverlayLayer extends OverlayDefinition {
  readonly visible: boolean
  /** When the slot was last shown or restarted, in milliseconds since 1970; 0 for never in this project. */
  readonly startedAt: number
  /** Raised by every restart of the slot's effect. */
  readonly effectRevision: number
  /** For a capture: whether the open project has what it shows. */
  readonly sourceAvailable?: boolean
  /** Only while it is being prepared: names the present state of its file, which may have been saved anew. */
  readonly fileState?: string
}

/** What every overlay event carries. */
export interface OverlayState {
  /** Count of the events published before and with this one. */
  readonly revision: number
  /** The open project that the overlays belong to. */
  readonly sessionGeneration: number
  /** One entry a slot, in order; null for an empty one. */
  readonly slots: readonly (OverlayLayer | null)[]
}
