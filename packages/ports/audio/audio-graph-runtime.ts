import type { AudioCommand } from '#contracts/audio/audio-command.ts'
import type { AudioGraphState } from '#contracts/audio/audio-graph-state.ts'

/** One change of the whole mixer. A recovery of a device has no command. */
export interface AudioGraphTransaction {
  readonly previous: AudioGraphState
  readonly candidate: AudioGraphState
  readonly command?: AudioCommand
}

/** What sounds. It takes a change in two steps, so that it can go back when the second fails. */
export interface AudioGraphRuntimePort<Prepared = unknown> {
  /** Opens the device that a command is about, which may take its time. When that fails nothing has changed. */
  openOutput?(candidate: AudioGraphState, command: AudioCommand): Promise<void>
  prepare(transaction: AudioGraphTransaction): Promise<Prepared>
  commit(prepared: Prepared): Promise<void>
  /** Without what was prepared when `prepare` itself failed. */
  rollback(prepared: Prepared | undefined, failure: unknown): Promise<void>
  dispose(): Promise<void>
}
