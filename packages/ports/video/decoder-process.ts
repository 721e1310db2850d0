import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { DecoderOrder } from '#contracts/video/decoder-protocol.ts'
import type { PictureTraits } from '#contracts/video/video-probe.ts'

/** A process that plays one video at a time. */
export interface DecoderProcess {
  readonly pid: number | undefined
  postMessage(order: DecoderOrder): void
  kill(): void
  on(name: 'message', listener: (message: unknown) => void): () => void
  on(name: 'exit', listener: (code: number | null) => void): () => void
}

/** Where the pictures of all decoders arrive. */
export interface DecoderFrames {
  /** What a decoder must know to publish here. */
  readonly receiver: string
  /** To be called before the decoder publishes. */
  open(sourceId: string, pid: number | undefined): FrameProviderHandle
  /** Whether a picture of it stands there. */
  hasPicture(provider: FrameProviderHandle): boolean
  close(sourceId: string): void
  dispose(): void
}

/** What the mixer is told of the sound that one decoder makes. */
export interface DecoderSound {
  readonly sourceId: string
  readonly materialId: string
  readonly pid: number | undefined
  readonly surface: 'program' | 'stream-program'
  readonly settings: Readonly<Record<string, unknown>>
}

/** Brings the sound of decoders into the mix. */
export interface DecoderSounds {
  /** Makes the way ready without opening it. */
  prepare(sound: DecoderSound): Promise<unknown>
  set(sound: DecoderSound & { readonly enabled: boolean }): Promise<unknown>
  release(sourceId: string): Promise<unknown>
}

/** A video as a surface wants it. Times are in seconds. */
export interface VideoSourceRequest extends PictureTraits {
  readonly materialId: string
  readonly surface: MaterialSurface
  readonly location: string
  /** Of the file: one that was saved anew takes another decoder. */
  readonly version: string
  /** Of the video itself; the pictures are made as large as they are shown. */
  readonly width: number
  readonly height: number
  readonly frameCount: number | null
  readonly clockStart: number
  readonly firstPicture: number
  readonly soundEnd: number | null
  readonly frameRate: string
  readonly duration: number
  readonly position: number
  readonly playing: boolean
  readonly trimStart: number
  readonly trimEnd: number
  readonly loop: boolean
  readonly trimPreview: boolean
  readonly hasAudio: boolean
  readonly settings: Readonly<Record<string, unknown>>
  /** Of a footage proxy, else 0. */
  readonly revision: number
  /** Both set for a layer of a composition. */
  readonly compositionKey?: string
  readonly renderBounds?: { readonly width: number; readonly height: number }
  /** Stays ready after nobody needs it any more. */
  readonly keepWarm?: boolean
  /** Needs a decoder of its own. */
  readonly forceNew?: boolean
  /** The running decoder that goes over to the new surface. */
  readonly reuseSourceId?: string
  /** Only when it stands just at the wanted position. */
  readonly reuseAtPosition?: boolean
  readonly resetPosition?: boolean
}
