import type { StreamDestination } from './stream-destinations.ts'
import type { StreamProfile } from './stream-profile.ts'

export type StreamOutputState =
  | 'idle'
  | 'configured'
  | 'connecting'
  | 'live'
  | 'reconnecting'
  | 'stopping'
  | 'stopped'
  /** The stream could not be ended properly. */
  | 'degraded'

export type StreamLineState = 'waiting-keyframe' | 'connecting' | 'live' | 'reconnecting' | 'failed'

/** How the way to one server is. */
export interface StreamLineStatus {
  readonly id: string
  readonly state: StreamLineState
  /** Without the server's address and key. */
  readonly error: string
  /** Failures since it last ran well. */
  readonly attempt: number
  /** When it is tried again, in milliseconds; 0 when it isn't. */
  readonly retryAt: number
}

export interface StreamOutputDiagnostics {
  readonly active: boolean
  readonly preparing: boolean
  readonly sinks: readonly StreamLineStatus[]
  readonly [more: string]: unknown
}

/** A server as everybody may see it. */
export type StreamDestinationView = Pick<StreamDestination, 'id' | 'name' | 'enabled'> & {
  readonly endpointConfigured: boolean
  readonly secretConfigured: boolean
}

/** Why a stream runs at something other than its own profile. */
export type StreamQualityReason = 'network' | 'encoder' | 'recovery'

export interface StreamOutputSnapshot {
  readonly state: StreamOutputState
  readonly profile: StreamProfile
  /** What the running stream uses; it may have been lowered. */
  readonly activeProfile: StreamProfile | null
  readonly qualityReason: StreamQualityReason | null
  readonly destinations: readonly StreamDestinationView[]
  readonly lastError: string
  /** When the stream was first live since its start, in milliseconds; 0 while it is off. */
  readonly startedAt: number
  readonly updatedAt: number
  readonly diagnostics: StreamOutputDiagnostics
}

interface StreamEventFields {
  readonly 'stream.configured.v1': object
  readonly 'stream.destinations.updated.v1': object
  readonly 'stream.connecting.v1': object
  readonly 'stream.live.v1': object
  /** Without a reason the operator has asked for it. */
  readonly 'stream.reconnecting.v1': { readonly reason?: string; readonly automatic?: true }
  readonly 'stream.destination.failed.v1': { readonly destinationId: string; readonly reason: string }
  readonly 'stream.destination.recovered.v1': { readonly destinationId: string }
  readonly 'stream.quality.changed.v1': { readonly reason: StreamQualityReason }
  readonly 'stream.stopping.v1': object
  readonly 'stream.stopped.v1': object
  readonly 'stream.degraded.v1': { readonly reason: string }
  /** What a page hears first. */
  readonly 'stream.snapshot.v1': object
}

export type StreamNews = {
  [Type in keyof StreamEventFields]: { readonly type: Type } & StreamEventFields[Type]
}[keyof StreamEventFields]

/** Every event tells the whole state. */
export type StreamOutputEvent = StreamNews & { readonly snapshot: StreamOutputSnapshot }
