import type { DirectionId, OutputSourceMode } from '#contracts/output/directions.ts'
import type { OutputSummary } from '#contracts/output/output-event.ts'
import type { OutputSettings } from './output-settings.ts'

/** All that the output pane shows of the output it edits. */
export interface EditedOutput {
  readonly directionId: DirectionId
  readonly settings: OutputSettings
  readonly sourceMode: OutputSourceMode
  /** Of all outputs. */
  readonly outputs: readonly OutputSummary[]
}

/** One group of the pane. */
export interface OutputSettingsBlock {
  readonly root: HTMLElement
  readonly show: (output: EditedOutput) => void
}
