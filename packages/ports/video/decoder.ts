import type { DecoderStatus } from '#contracts/video/decoder-protocol.ts'

export interface VideoLoadOptions {
  /** Seconds. */
  readonly start?: number
  /** Anything but a number: to the end. */
  readonly end?: number | 'none'
  readonly silent?: boolean
  /** As the file tells it: its pictures come out upright. */
  readonly rotation?: number
  readonly hdr?: boolean
  /** Seconds that one of its pictures may stand, for films with few of them. */
  readonly longestPicture?: number
}

/** One video at a time. Every call returns at once; `status` tells what becomes of it. */
export interface VideoDecoder {
  create(hardware: boolean): void
  status(): DecoderStatus
  /** `input`: a file, or "edl://!lyr_repeat;%<bytes>%<file>,<start>,<seconds>" for a part that repeats without a seam. */
  load(input: string, width: number, height: number, options?: VideoLoadOptions): void
  property(name: string, value: string | number | boolean): void
  resize(width: number, height: number): void
  unload(): void
  getFrameProviderHandle(): string
  dispose(): void
}

/** Makes the decoder's pictures known to the main process. */
export interface FramePublisher {
  startPublisher(provider: string, receiver: string, sourceId: string): void
  stopPublisher(): void
  /** `nativeStatus` says why frames can't be delivered. */
  publisherState(): { readonly nativeStatus?: string }
}
