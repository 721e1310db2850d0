/** Makers and readers of media tracks, which the browser has and its usual types don't know. */
declare global {
  class MediaStreamTrackGenerator extends MediaStreamTrack {
    constructor(init: { readonly kind: 'video' })
    readonly writable: WritableStream<VideoFrame>
  }
  class MediaStreamTrackProcessor<Data extends AudioData | VideoFrame = VideoFrame> {
    constructor(options: { readonly track: MediaStreamTrack; readonly maxBufferSize: number })
    readonly readable: ReadableStream<Data>
  }
}

export {}
