import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { loadComponent } from '../load-component.ts'

/** What the decoder says of itself. */
export interface DecoderStatus {
  readonly contextReady: boolean
  /** A picture of the current input has been published; after a seek, one of the new position. */
  readonly ready: boolean
  /** The generation under which the decoder's provider published its newest picture. */
  readonly generation: number
  readonly seekPending: boolean
  readonly paused: boolean
  /** The end of the input, or of its end option. */
  readonly eofReached: boolean
  readonly 'time-pos': number
  readonly 'estimated-vf-fps': number
  readonly duration: number
  /** Of the newest picture. */
  readonly width: number
  readonly height: number
  /** Nothing is loaded. */
  readonly parked: boolean
  /** There was no memory for the last resize; the old size goes on. */
  readonly resizeFailed: boolean
  readonly error: string
}

export interface VideoLoadOptions {
  readonly start?: number
  /** Anything but a number: to the end. */
  readonly end?: number | 'none'
  readonly silent?: boolean
}

/** One video at a time, decoded in this process. Every call returns at once; `status` tells what becomes of it. */
export interface VideoSourceComponent {
  create(hardware?: boolean): void
  status(): DecoderStatus
  /** `input`: a file, or "edl://!lyr_repeat;%<bytes>%<file>,0,<seconds>" for one that repeats without a seam. */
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
