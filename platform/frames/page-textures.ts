import type { PageLink } from '../page/page-link.ts'
import type { Unsubscribe } from '../shell.ts'
import { type FileNotice, FrameChannel, TEXTURES, type TextureNotice } from './frame-messages.ts'

/** A picture that the main process sent to this page. */
export interface ReceivedTexture {
  /** It came in half its width and height. */
  readonly isHalf: boolean
  /** To be closed by whoever takes it. */
  getVideoFrame(): VideoFrame
  release(): void
}

/** The largest program picture with its tag. */
const LARGEST_PICTURE = 3840 * 2162 * 4

/** Hears of every picture that is sent to this page, with what was said about it, and releases each. */
export function receiveTextures(link: PageLink, receive: (texture: ReceivedTexture, metadata: unknown) => void): Unsubscribe {
  const worker = new Worker(new URL('./texture-worker.js', import.meta.url), { type: 'module', name: 'textures' })
  const mark = crypto.randomUUID().replaceAll('-', '')
  const notices = new Map<number, TextureNotice>()
  worker.postMessage({ mark, slotBytes: LARGEST_PICTURE })

  function arrive(number: number, frame: VideoFrame): void {
    // Its place in the file is free for the next one.
    link.send(FrameChannel.Texture, innerWidth * devicePixelRatio)
    const { metadata, isHalf = false } = notices.get(number) ?? {}
    notices.delete(number)
    let taken = false
    const texture: ReceivedTexture = {
      isHalf,
      getVideoFrame() {
        taken = true
        return frame
      },
      release() {
        if (!taken) frame.close()
        taken = true
      },
    }
    receive(texture, metadata)
  }

  worker.onmessage = ({ data }: MessageEvent<{ readonly number: number; readonly frame: VideoFrame } | null>) => {
    if (data) arrive(data.number, data.frame)
    else link.send(FrameChannel.File, { mark, road: TEXTURES } satisfies FileNotice)
  }
  const silence = link.on(FrameChannel.Texture, (payload) => {
    const notice = payload as TextureNotice
    notices.set(notice.number, notice)
    worker.postMessage({ ...notice, metadata: undefined })
  })
  return () => {
    silence()
    worker.terminate()
  }
}
