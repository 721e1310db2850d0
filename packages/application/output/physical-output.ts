import { ownField } from '#contracts/core/shape.ts'
import { outputSourceDirection, type DirectionId, type OutputSourceMode } from '#contracts/output/directions.ts'
import type { OutputSummary } from '#contracts/output/output-event.ts'
import { isShowing, type OutputCover, type OutputSnapshot, type OutputTransform } from '#contracts/output/output-snapshot.ts'
import type { DisplayOutputPort, ProgramRecord } from '#ports/output/display-output.ts'
import type { SerialQueue } from '../core/serial-queue.ts'
import type { OutputCoordinator } from './output-coordinator.ts'

/** The window port of one opening, which can also keep its window in front for a while. */
export interface OutputAdapter extends DisplayOutputPort {
  protectDuringExternalPrepare(milliseconds?: number): unknown
}

/** A window on a display, opened for the program of one direction. */
export interface OutputView {
  readonly window: OutputCoordinator
  readonly adapter: OutputAdapter
  readonly sourceId: DirectionId
  readonly displayId: string
  readonly ticket: number
  readonly stopRelay: () => void
}

/** One of the studio's outputs, as it is set up and as it runs. */
export interface PhysicalOutput {
  readonly id: DirectionId
  /** What concerns it happens one after another. */
  readonly work: SerialQueue
  sourceMode: OutputSourceMode
  name: string
  /** Empty for automatic. */
  displayId: string
  transform: OutputTransform
  cover: OutputCover
  revision: number
  view: OutputView | undefined
  /** Its first window is on the way. */
  isOpening: boolean
  /** Somebody waits for it to close. */
  isLeaving: boolean
}

export const sourceOf = ({ id, sourceMode }: PhysicalOutput): DirectionId => outputSourceDirection(id, sourceMode)

export const isLive = (view: OutputView | undefined): boolean => isShowing(view?.window.snapshot().state)

/** Its display is away, and it only gets another program: that can be shown once the display is back. */
export const onlyWaits = ({ view }: PhysicalOutput, sourceId: DirectionId): boolean =>
  view?.window.snapshot().state === 'lost' && view.sourceId !== sourceId

/** What its window can't know of itself. */
export const ownFields = (output: PhysicalOutput) => ({
  outputId: output.id,
  name: output.name,
  sourceMode: output.sourceMode,
  sourceDirectionId: sourceOf(output),
  cover: output.cover,
})

export function stateOf(output: PhysicalOutput): OutputSnapshot {
  const { transform, revision } = output
  const detached = { state: 'detached', displayId: '', revision, wanted: false, transform } as const
  return Object.freeze({ ...(output.view?.window.snapshot() ?? detached), ...ownFields(output) })
}

/** `program` is the last one of the direction that it shows. */
export const summaryOf = (output: PhysicalOutput, program: ProgramRecord | undefined): OutputSummary => ({
  id: output.id,
  name: output.name,
  displayId: output.displayId,
  mode: 'program',
  sourceMode: output.sourceMode,
  sourceDirectionId: sourceOf(output),
  materialId: (ownField(program?.presentation, 'materialId') as string | undefined) ?? null,
  state: output.view?.window.snapshot().state ?? (output.isOpening ? 'attaching' : 'detached'),
  revision: output.revision,
  transform: output.transform,
})
