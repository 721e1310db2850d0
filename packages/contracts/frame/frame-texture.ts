/** Opaque name of "the newest picture of this producer". Plain data: it may cross processes. */
export type FrameProviderHandle = string

/** Names one picture in shared memory for as long as somebody holds it. */
export interface FrameSurface {
  readonly provider: string
  readonly slot: number
  /** Equal numbers of one provider mean equal pixels. */
  readonly content: number
}

export interface PixelRectangle {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** A picture between native components: plain data that may be copied with another `visibleRect` or `timestamp`. */
export interface TextureInfo {
  /** 8 bits a channel, alpha premultiplied. */
  readonly pixelFormat: 'bgra'
  readonly codedSize: { readonly width: number; readonly height: number }
  /** Absent: all of it. */
  readonly visibleRect?: PixelRectangle
  /** Microseconds of the media clock. */
  readonly timestamp?: number
  readonly handle: FrameSurface
}

/** A held picture. Its pixels do not change until `release`, which may be called twice. */
export interface FrameTexture {
  readonly textureInfo: TextureInfo
  /** Rises with every publication of the producer, also when it shows the same picture again. */
  readonly generation: number
  readonly topDown: boolean
  release(): void
}
