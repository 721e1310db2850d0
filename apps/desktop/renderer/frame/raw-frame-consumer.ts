import { codedError } from '#contracts/core/coded-error.ts'
import { isRecord } from '#contracts/core/shape.ts'
import type { CaptureFrameConsumed, CaptureFrameMessage } from '#contracts/frame/capture-frame-message.ts'

export interface RawFrameConsumerOptions {
  /** Brings the pictures of one source. */
  readonly port: MessagePort
  readonly sourceId: string
  /** Draws the picture at once: afterwards it is gone. False when it was not wanted. */
  readonly draw: (bitmap: ImageBitmap, message: CaptureFrameMessage) => boolean
  readonly onError: (error: unknown) => void
}

const isFrame = (data: unknown): data is CaptureFrameMessage =>
  isRecord(data) && data['type'] === 'frame' && data['bitmap'] instanceof ImageBitmap

/** Draws the newest picture of a live source, and tells the source when it may send the next one. */
export function createRawFrameConsumer({ port, sourceId, draw, onError }: RawFrameConsumerOptions) {
  let lastGeneration = -1
  let closed = false

  function accept(message: CaptureFrameMessage): void {
    const { generation, bitmap } = message
    if (closed || message.sourceId !== sourceId) return
    if (!Number.isSafeInteger(generation) || generation <= lastGeneration) return
    if (draw(bitmap, message)) lastGeneration = generation
  }

  port.onmessage = ({ data }: MessageEvent<unknown>) => {
    if (!isFrame(data)) return
    let ok = true
    try {
      accept(data)
    } catch (error) {
      ok = false
      onError(error)
    }
    data.bitmap.close()
    if (!closed) port.postMessage({ type: 'consumed', generation: data.generation, ok } satisfies CaptureFrameConsumed)
  }
  port.onmessageerror = () =>
    onError(
      codedError('CAPTURE_FRAME_DESERIALIZATION_FAILED', 'Не удалось получить GPU-изображение источника.', {
        details: { sourceId },
      }),
    )

  return Object.freeze({
    dispose(): void {
      if (closed) return
      closed = true
      port.postMessage({ type: 'close' })
      port.close()
    },
  })
}

export type RawFrameConsumer = ReturnType<typeof createRawFrameConsumer>
