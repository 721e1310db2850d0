import { isFilledText, isRecord, isText, ownField } from '#contracts/core/shape.ts'
import type { PixelRectangle } from '#contracts/frame/frame-texture.ts'
import { PAGE_FRAME_MESSAGE } from '#contracts/frame/page-frame-message.ts'
import { halfOf } from '#platform/frames/frame-messages.ts'
import { receiveTextures, type ReceivedTexture } from '#platform/frames/page-textures.ts'
import type { PageLink } from '#platform/page/page-link.ts'

const MESSAGE_OF_KIND: Readonly<Record<string, string>> = {
  'final-frame': PAGE_FRAME_MESSAGE.final,
  'native-source-frame': PAGE_FRAME_MESSAGE.nativeSource,
}

/** A script that answers for none of its last frames has forgotten them. */
const MOST_AWAITED = 64

/** Without the rows that carry the tag. */
function pictureOf(texture: ReceivedTexture, metadata: unknown): VideoFrame {
  const frame = texture.getVideoFrame()
  const size = ownField(metadata, 'frameSize') as { readonly width: number; readonly height: number } | undefined
  if (!size) return frame
  const visibleRect = ownField(metadata, 'visibleRect') as PixelRectangle | undefined
  const own = (area: PixelRectangle) => (texture.isHalf ? halfOf(area) : area)
  const { width, height } = own({ x: 0, y: 0, ...size })
  const picture = new VideoFrame(frame, {
    ...(visibleRect && { visibleRect: own(visibleRect) }),
    displayWidth: width,
    displayHeight: height,
  })
  frame.close()
  return picture
}

/**
 * Hands the pictures that the main process sends here to the scripts of the page, and tells the main process what became of
 * each, however late.
 */
export function installSharedFrameReceiver(link: PageLink): void {
  /** The delivery behind each frame that the page has. */
  const awaited = new Map<string, unknown>()

  function receive(texture: ReceivedTexture, metadata: unknown): void {
    const type = MESSAGE_OF_KIND[String(ownField(metadata, 'kind'))]
    if (type === undefined) return texture.release()
    const frameToken = crypto.randomUUID()
    const frame = pictureOf(texture, metadata)
    awaited.set(frameToken, ownField(metadata, 'gpuDeliveryId'))
    const [oldest] = awaited.keys()
    if (awaited.size > MOST_AWAITED && oldest !== undefined) awaited.delete(oldest)
    window.postMessage({ type, frame, meta: metadata, frameToken }, '*', [frame])
  }
  const stop = receiveTextures(link, receive)

  window.addEventListener('message', ({ source, data }: MessageEvent<unknown>) => {
    if (source !== window || !isRecord(data) || data['type'] !== PAGE_FRAME_MESSAGE.consumed) return
    const { frameToken, ok, message } = data
    if (!isText(frameToken) || !awaited.has(frameToken)) return
    const deliveryId = awaited.get(frameToken)
    awaited.delete(frameToken)
    link.send('lyr2:gpu:consumed', { deliveryId, ok: ok !== false, ...(isFilledText(message) && { message }) })
  })
  window.addEventListener('pagehide', stop, { once: true })
}
