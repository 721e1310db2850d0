import {
  PAGE_FRAME_MESSAGE,
  type FinalFrameMessage,
  type FrameConsumedMessage,
  type NativeSourceFrameMessage,
} from '#contracts/frame/page-frame-message.ts'

/** Closes a frame that the main process sent here, and says what became of it. Once for each. */
export function releaseFrame(
  window: Window,
  { frame, frameToken }: FinalFrameMessage | NativeSourceFrameMessage,
  failure?: string,
): void {
  frame.close()
  const answer: FrameConsumedMessage = {
    type: PAGE_FRAME_MESSAGE.consumed,
    frameToken,
    ok: failure === undefined,
    ...(failure !== undefined && { message: failure }),
  }
  window.postMessage(answer, '*')
}

/** Reads frames as plain pixels: putting them onto a canvas takes a twentieth of the time that drawing the frame does. */
export function createPixelReader() {
  let spare: ImageData | undefined

  return async (frame: VideoFrame, use: (pixels: ImageData) => void): Promise<void> => {
    const { displayWidth: width, displayHeight: height } = frame
    const pixels = spare?.width === width && spare.height === height ? spare : new ImageData(width, height)
    spare = undefined
    await frame.copyTo(pixels.data, { format: 'RGBX' })
    use(pixels)
    spare = pixels
  }
}
