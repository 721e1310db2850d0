/** The sound of a file as plain samples, exactly as long as its picture. */
export interface LoopPcm {
  /** The lease, to be named at every reading. */
  readonly id: string
  readonly frames: number
  readonly sampleRate: number
}

export const LOOP_PCM_RATE = 48_000
export const LOOP_PCM_CHANNELS = 2
/** One second: no answer holds up the way between the processes for longer. */
export const LOOP_PCM_MOST_FRAMES = LOOP_PCM_RATE

/** Whose sound it is: that of a material, or of a file, with the length of its picture if it has one. */
export type LoopPcmSource = { readonly materialId: string } | { readonly location: string; readonly duration?: number }

/** What the page asks for on its channel. */
export type LoopPcmRequest =
  | ({ readonly action: 'open'; readonly requestId: string } & LoopPcmSource)
  | { readonly action: 'read'; readonly id: string; readonly start: number; readonly frames: number }
  | { readonly action: 'close'; readonly id: string }
