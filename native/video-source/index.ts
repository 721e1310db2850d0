import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { DecoderStatus } from '#contracts/video/decoder-protocol.ts'
import { loadComponent } from '../load-component.ts'

export interface VideoLoadOptions {
  readonly start?: number
  /** Anything but a number: to the end. */
  readonly end?: number | 'none'
  readonly silent?: boolean
  /** Degrees by which the file's pictures are turned, counter-clockwise. */
  readonly rotation?: number
  readonly hdr?: boolean
  /** Seconds that one of its pictures may stand, for films with few of them. */
  readonly longestPicture?: number
}

/** One video at a time, decoded in this process. Every call returns at once; `status` tells what becomes of it. */
export interface VideoSourceComponent {
  create(hardware?: boolean): void
  status(): DecoderStatus
  /** `input`: a file, or "edl://!lyr_repeat;%<bytes>%<file>,<start>,<seconds>" for a part that repeats without a seam. */
  load(input: string, width: number, height: number, options?: VideoLoadOptions): void
  /** Any property of libmpv. */
  property(name: string, value: string | number | boolean): void
  resize(width: number, height: number): void
  unload(): void
  getFrameProviderHandle(): FrameProviderHandle
  dispose(): void
}

/** Throws when the component is not there. */
export const loadVideoSource = () => loadComponent<VideoSourceComponent>('lyr_video_source')
