import type { Failure } from '../core/coded-error.ts'

/** One process with a sound output. Its id and `startedAt` together tell it from a later one with the same id. */
export interface AudioProcessRow {
  readonly pid: number
  readonly startedAt: string
  readonly name: string
  readonly bundleId: string
  readonly executable: string
  readonly parentPid: number
  readonly ancestors: readonly number[]
  readonly ownProcess?: boolean
  /** It takes the studio for its microphone, as programs for video calls do. */
  readonly onCall?: boolean
  /** Of web content processes: the application on whose behalf the system runs them. */
  readonly ownerCoalitionId?: string
  readonly ownerBundleId?: string
  /** Only in a description: it can be captured before it has opened its sound. */
  readonly prearmPowerPoint?: boolean
}

export interface AudioOwner {
  readonly id: string
  readonly bundleId: string
}

/** What the main process asks of the sound process; each request has an id and gets one answer. */
export type ProcessAudioRequest =
  | { readonly type: 'list' }
  | { readonly type: 'capture-owner'; readonly pid: number }
  | { readonly type: 'describe-process'; readonly pid: number }
  | { readonly type: 'probe-screen' }
  | ({ readonly type: 'start-screen'; readonly keepSuppression?: boolean } & ScreenWish)
  | ({ readonly type: 'update-screen' } & ScreenWish)
  | {
      readonly type: 'start'
      readonly sourceId: string
      readonly processes: readonly AudioProcessRow[]
      readonly ownerRootPid?: number
      readonly prearmPowerPoint?: boolean
      readonly passive?: boolean
      readonly keepSuppression?: boolean
    }
  | { readonly type: 'set-suppressed'; readonly sourceId: string; readonly suppressed: boolean }
  | { readonly type: 'retain-suppression'; readonly sourceId: string; readonly enabled?: boolean }
  | { readonly type: 'reconnect'; readonly sourceId: string }
  /** Brings a port. */
  | { readonly type: 'connect'; readonly sourceId: string; readonly connectionId: string }
  /** Brings a port, on which a page orders roads for the songs that it plays itself. */
  | { readonly type: 'connect-songs' }
  | { readonly type: 'update'; readonly sourceId: string; readonly processes: readonly AudioProcessRow[] }
  | { readonly type: 'stop'; readonly sourceId: string }
  | { readonly type: 'shutdown' }

interface ScreenWish {
  readonly sourceId: string
  readonly excludedProcesses?: readonly AudioProcessRow[]
  readonly browserRoots?: readonly number[]
}

/** A source has lost its receiver, or can't go on. */
export interface SourceError {
  readonly type: 'source-error'
  readonly sourceId: string
  readonly connectionId: string
  readonly message: string
  /** The programs stay silent on the system's own output. */
  readonly retainedSuppression: boolean
  /** A new receiver may connect. */
  readonly reconnectable: boolean
}

export type ProcessAudioMessage =
  { readonly type: 'ready' } | SourceError | { readonly id: string; readonly value: unknown; readonly error: Failure | null }
