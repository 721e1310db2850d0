import type { Failure } from '#contracts/core/coded-error.ts'
import type { CompletedRecording, RecordConfiguration, RecordingResult } from '#contracts/record/record-output-snapshot.ts'
import type { OutputScene } from '../media/output-scene.ts'

/** Where a part of a recording begins. */
export interface RecordingStart {
  /** Number of the part; it rises from one recording to the next. */
  readonly generation: number
  /** Media clock time of its first key frame. */
  readonly epochUs: number
}

/** A recording that is ready to begin, or the part that is being written. */
export interface RecordCandidate extends RecordingStart, RecordConfiguration {
  readonly sessionId: string
  readonly programRevision: unknown
}

export interface RecordingCut<Start extends RecordingStart = RecordingStart> {
  /** The part that goes on. */
  readonly candidate: Start
  /** Settles when the part before it is finished. */
  readonly completion: Promise<RecordingResult>
}

/** What a recording leaves behind that could not be finished; its failure carries it. */
export interface RecordingRemains {
  readonly completed: readonly RecordingResult[]
  readonly recoveryPaths: readonly string[]
  /** Why the rest could not be finished, where that is another reason than the one that ended the recording. */
  readonly unfinished?: string
}

export type RecordFailure = {
  readonly type: 'recordingFailed'
  readonly sessionId: string
  readonly error: Failure
}

/** Makes the files of recordings, one recording at a time. */
export interface RecordOutputPort {
  configure(configuration: RecordConfiguration): unknown
  /** Resolves when picture and sound have begun and there is a file for them. */
  prepare(request: Partial<RecordConfiguration> & OutputScene): Promise<RecordCandidate>
  /** Begins to write, from the first picture on. */
  commit(candidate: RecordCandidate): Promise<unknown>
  /** Resolves with the finished files; null when nothing was recorded. */
  stop(candidate?: RecordCandidate): Promise<CompletedRecording | null>
  segment(candidate: RecordCandidate): Promise<RecordingCut<RecordCandidate>>
  /** Gives up what is being prepared, and resolves when nothing of it is left. */
  cancelPending(): Promise<void>
  subscribeFailures(listener: (failure: RecordFailure) => void): () => void
  diagnostics(): Readonly<Record<string, unknown>>
}
