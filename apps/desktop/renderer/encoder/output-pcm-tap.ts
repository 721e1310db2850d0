import type { EncodedDestination } from '#contracts/media/encoded-destination.ts'

/** One reading of the mixer's frame counter and of the page's own clock, `timeOrigin + now()`, in microseconds. */
export interface MixerClockReading {
  readonly frame: number
  readonly wallUs: number
}

/** The sound of one destination's mix, packet by packet over a port: see `TapReply`. */
export interface OutputPcmTap extends MixerClockReading {
  readonly port: MessagePort
  /** Present where the mixer's clock has to be followed. Answers how to end it. */
  readonly subscribeClock?: (listener: (reading: MixerClockReading) => void) => () => void
  dispose(): void
}

/** What encoders need of the page's mixer. */
export interface EncodedMixes {
  activateProcessing(): Promise<unknown>
  prepareOutputPcm(destination: EncodedDestination): Promise<OutputPcmTap>
  /** Keeps the mix running while nothing sounds. Answers how to end it. */
  startDestinationClock(destination: EncodedDestination): (() => void) | undefined
  getDestinationStream(destination: EncodedDestination): MediaStream | undefined
}

/** The tap's answer to each "pull". */
export type TapReply =
  | { readonly type: 'pcm'; readonly frame: number; readonly frames: number; readonly packet: Uint8Array }
  /** After "finish", when everything has been fetched that had sounded until then. */
  | { readonly type: 'end' }
  | { readonly type: 'error'; readonly code: string }
