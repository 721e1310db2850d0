import type { StreamDestination } from '#contracts/stream/stream-destinations.ts'
import type { StreamOutputDiagnostics } from '#contracts/stream/stream-output-snapshot.ts'
import type { StreamProfile } from '#contracts/stream/stream-profile.ts'
import type { OutputScene } from '../media/output-scene.ts'

export interface StreamOutputConfiguration {
  readonly profile: StreamProfile
  readonly destinations: readonly StreamDestination[]
}

/** A session that is ready to begin. */
export interface StreamCandidate {
  readonly sessionId: string
  readonly generation: number
  readonly programRevision: unknown
}

export type StreamFailure = {
  readonly sessionId: string
  readonly error: { readonly code?: string; readonly message: string }
} & (
  | {
      readonly type: 'destinationFailed'
      readonly destinationId: string
      readonly degraded: true
      /** No server of the session is reached any more. */
      readonly allDisconnected: boolean
    }
  | { readonly type: 'sessionFailed' }
)

/** "congested": no live server keeps up. "stable": every server of the session does. */
export type NetworkReading = 'stable' | 'mixed' | 'congested'

export type StreamStatus = { readonly sessionId: string } & (
  | { readonly type: 'network'; readonly network: NetworkReading }
  | {
      readonly type: 'destinationReady'
      readonly destinationId: string
      /** It had failed before in this session. */
      readonly recovered: boolean
      readonly liveCount: number
    }
)

/** Encodes the program once and sends it to every server. */
export interface StreamOutputPort {
  configure(configuration: StreamOutputConfiguration): unknown
  /** Resolves when picture and sound have begun. */
  prepare(request: Partial<StreamOutputConfiguration> & OutputScene): Promise<StreamCandidate>
  /** Resolves when one server is reached, or none could be. */
  commit(candidate: StreamCandidate): Promise<void>
  stop(candidate?: StreamCandidate): Promise<void>
  /** Gives up what is being prepared, and resolves when nothing of it is left. */
  cancelPending(): Promise<void>
  updateDestinations(destinations: readonly StreamDestination[]): Promise<void>
  /** False when only a new session could have this rate. */
  setVideoBitrateKbps(kbps: number): Promise<boolean>
  subscribeFailures(listener: (failure: StreamFailure) => void): () => void
  subscribeStatus(listener: (status: StreamStatus) => void): () => void
  diagnostics(): StreamOutputDiagnostics
}
