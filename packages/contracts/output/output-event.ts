import type { DomainEvent } from '../core/envelopes.ts'
import type { DirectionId } from './directions.ts'
import type { OutputCover, OutputSnapshot, OutputState, OutputTransform, OutputWindowSnapshot } from './output-snapshot.ts'

export type OutputWindowEventType =
  | 'output.display.attaching.v1'
  | 'output.display.ready.v1'
  | 'output.display.lost.v1'
  | 'output.revision.presented.v1'
  | 'output.cover.changed.v1'
  | 'output.transform.changed.v1'
  | 'output.display.detaching.v1'
  | 'output.display.detached.v1'
  | 'output.display.metrics.v1'

/** What happens to one output window. */
export interface OutputWindowEvent extends DomainEvent<OutputWindowEventType> {
  readonly snapshot: OutputWindowSnapshot
  /** Why a display was lost or measured anew. */
  readonly reason?: string
  readonly message?: string
  readonly revision?: number
  readonly cover?: OutputCover
}

/** The same once it is known whose window it is. */
export interface OutputEvent extends OutputWindowEvent {
  readonly outputId: DirectionId
  readonly snapshot: OutputSnapshot
}

/** One line of the list of outputs. */
export interface OutputSummary {
  readonly id: DirectionId
  readonly name: string
  /** The display chosen for it; empty for automatic. */
  readonly displayId: string
  readonly mode: 'program'
  readonly sourceMode: OutputSnapshot['sourceMode']
  readonly sourceDirectionId: DirectionId
  readonly materialId: string | null
  readonly state: OutputState
  readonly revision: number
  readonly transform: OutputTransform
}

export interface OutputsChangedEvent extends DomainEvent<'physical.outputs.changed.v1'> {
  readonly outputs: readonly OutputSummary[]
  readonly reason?: string
  /** Added for whoever follows one output. */
  readonly snapshot?: OutputSnapshot
}
