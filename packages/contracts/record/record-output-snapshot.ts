import type { DomainEvent } from '../core/envelopes.ts'
import type { RecordProfile } from './record-profile.ts'

/** A finished part of a recording. */
export interface RecordingResult {
  readonly path: string
  readonly container: 'mkv' | 'mp4'
  readonly generation: number
  /** Media clock time of its first frame. */
  readonly epochUs: number
}

/** The last part of a recording, and all of them in their order. */
export interface CompletedRecording extends RecordingResult {
  readonly parts?: readonly RecordingResult[]
}

/** All files of a recording in their order. Many a stick takes no large ones, and a long show fills several. */
export const recordedFiles = ({ path, parts }: Pick<CompletedRecording, 'path' | 'parts'>): readonly string[] =>
  parts?.map((part) => part.path) ?? [path]

export const RECORD_STATES = Object.freeze([
  'idle',
  'configured',
  'preparing',
  'recording',
  'finalizing',
  'completed',
  'failed',
] as const)
export type RecordState = (typeof RECORD_STATES)[number]

/** While one of these lasts there is something that must not be lost. */
export const isRecording = (state: string): boolean => state === 'preparing' || state === 'recording' || state === 'finalizing'

export interface RecordConfiguration {
  readonly directory: string
  readonly profile: RecordProfile
}

/** A recording that broke off. The next one may run by the time its files are finished. */
export interface BrokenOffRecording {
  /** Those that are whole. */
  readonly files: readonly string[]
  /** Why something of it had to be left for the recovery; empty when nothing was. */
  readonly unfinished: string
}

export interface RecordOutputSnapshot {
  readonly state: RecordState
  readonly configuration: RecordConfiguration | null
  readonly lastResult: CompletedRecording | null
  /** Empty when nothing has failed. */
  readonly lastError: string
  /** What became of those that broke off, as they were finished, until one is stopped. A page that was away reads of them here. */
  readonly brokenOff: readonly BrokenOffRecording[]
  readonly updatedAt: number
  readonly diagnostics: Readonly<Record<string, unknown>>
}

type RecordEventOf<Type extends string, Fields = unknown> = DomainEvent<Type> & {
  readonly snapshot: RecordOutputSnapshot
} & Fields

export type RecordEvent =
  | RecordEventOf<
      | 'record.snapshot.v1'
      | 'record.configured.v1'
      | 'record.preparing.v1'
      | 'record.started.v1'
      | 'record.cancelled.v1'
      | 'record.finalizing.v1'
    >
  | RecordEventOf<'record.failed.v1', { readonly reason: string }>
  | RecordEventOf<'record.segmented.v1', { readonly finalizing: true }>
  | RecordEventOf<'record.segment.completed.v1', { readonly result: RecordingResult }>
  | RecordEventOf<'record.segment.failed.v1', { readonly reason: string; readonly recoveryPath: string }>
  | RecordEventOf<'record.completed.v1', { readonly result: CompletedRecording | null }>
