/** What a player must know of a footage proxy: one file that holds a range forward and then backward. */
export interface FootageDescriptor {
  /** Frame rate of the proxy; one frame lasts denominator / numerator seconds. */
  readonly frameRate: { readonly numerator: number; readonly denominator: number }
  /** The distinct frames of the range, S. */
  readonly forwardFrameCount: number
  /** 2S - 2: neither turning frame is shown twice. 1 for a range of one frame. */
  readonly cycleFrameCount: number
  /** Source seconds of the first frame, the requested end, and the last forward frame. */
  readonly sourceStart: number
  readonly sourceEnd: number
  readonly sourceLast: number
}
