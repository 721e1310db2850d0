/** A recording that was broken off and can be made whole. */
export interface RecordingRecoveryItem {
  readonly id: string
  readonly name: string
  readonly recordedAt: string
  readonly bytes: number
  readonly container: 'mkv' | 'mp4'
}

export interface RecordingRecoveryRequest {
  readonly id: string
  /** Absent: as the operator had chosen for the recording. */
  readonly container?: string
}
