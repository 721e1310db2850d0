/** One picture of a live source on its way from page to page. The next one comes when this one has been answered for. */
export interface CaptureFrameMessage {
  readonly type: 'frame'
  readonly sourceId: string
  readonly generation: number
  readonly timestamp: number
  readonly bitmap: ImageBitmap
}

export interface CaptureFrameConsumed {
  readonly type: 'consumed'
  readonly generation: number
  readonly ok: boolean
}
