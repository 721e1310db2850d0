import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import type { FrameTransport } from '#native/frame-transport/index.ts'
import type { PageFrames, PaintedPage } from '#native/page-frames/index.ts'
import type { Page, PagePainting } from '../shell.ts'
import { FrameChannel, PAINTING, type PaintingWish } from './frame-messages.ts'
import type { PageFiles } from './page-files.ts'

export interface PaintedPageOptions {
  readonly page: Page
  readonly wish: PaintingWish
  readonly files: PageFiles
  readonly frames: Pick<PageFrames, 'openPaintedPage'>
  readonly transport: Pick<FrameTransport, 'follow'>
}

/** The pictures of a hidden page, from its first one on. A page that loads anew goes on under the same listeners. */
export function followPainting({ page, wish, files, frames, transport }: PaintedPageOptions): PagePainting {
  let listener: ((texture: FrameTexture) => void) | undefined
  let frameRate = wish.frameRate
  let painted: PaintedPage | undefined
  let silence = () => {}

  function end(): void {
    silence()
    painted?.close()
    painted = undefined
  }
  const unfollow = files.follow(page, PAINTING, (path) => {
    end()
    painted = frames.openPaintedPage(path, frameRate, !wish.transparent, wish.steady)
    page.send(FrameChannel.PaintRate, frameRate)
    silence = transport.follow(painted.handle, (texture) => {
      if (listener) listener(texture)
      else texture.release()
    })
  })

  function stop(): void {
    unfollow()
    end()
  }
  page.on('destroyed', stop)

  return Object.freeze({
    setFrameRate(wanted: number) {
      frameRate = wanted
      painted?.setFrameRate(wanted)
      page.send(FrameChannel.PaintRate, wanted)
    },
    onPaint(next: (texture: FrameTexture) => void) {
      listener = next
      return () => {
        if (listener === next) listener = undefined
      }
    },
    stop,
  })
}
