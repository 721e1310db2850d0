import type { FootageDescriptor } from '#contracts/video/footage-descriptor.ts'
import type { VideoProbe } from '#contracts/video/video-probe.ts'

/** A file that holds a range of a film forward and then backward, for as long as it is held. */
export interface FootageFile extends FootageDescriptor {
  readonly location: string
  /** Seconds of one turn, there and back. */
  readonly duration: number
  release(): void
}

/** What is made of video files before they play. */
export interface VideoFiles {
  probe(location: string): Promise<VideoProbe>
  prepare(location: string): Promise<VideoProbe>
  /** The same film lies somewhere else now: what was made of it still counts. */
  relocate(from: string, to: string): Promise<void>
  /** The file that a decoder plays well. */
  preparePlayback(location: string): Promise<string>
  preparePingPong(
    location: string,
    range: { readonly start: number; readonly end: number; readonly signal?: AbortSignal },
  ): Promise<FootageFile>
  /** Whether an earlier run has left that file: making it takes minutes. */
  hasPingPong(location: string, range: { readonly start: number; readonly end: number }): Promise<boolean>
  /** A still picture as a data address. */
  thumbnail?(location: string, options: { readonly signal: AbortSignal }): Promise<string>
  motionThumbnail?(location: string): Promise<Uint8Array | null>
  cancelPending(): Promise<unknown>
  dispose(): Promise<unknown>
}
