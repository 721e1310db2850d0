import { isRecord, isText } from '#contracts/core/shape.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { FrameTransport } from '#native/frame-transport/index.ts'
import type { PageFrames } from '#native/page-frames/index.ts'
import type { Channels, DisplayCapture, Page, PageVideos } from '../shell.ts'
import { FrameChannel, type VideoWish } from './frame-messages.ts'
import type { PageFiles } from './page-files.ts'

export interface PageVideosOptions {
  readonly channels: Pick<Channels, 'handle' | 'on'>
  readonly files: PageFiles
  readonly frames: Pick<PageFrames, 'openPaintedPage' | 'openSurface'>
  readonly transport: Pick<FrameTransport, 'createReceiver' | 'openNativeSource' | 'closeNativeSource' | 'showAt'>
}

/** Something captured for a page. It goes on as long as the page shows it, or somebody holds a video of it. */
interface Capture {
  readonly provider: FrameProviderHandle
  hold(): () => void
}

/** A video that a page offers. */
interface Offer {
  page: Page
  readonly place: FrameProviderHandle
  holds: number
  /** Lets go of where its pictures come from now. */
  leave: () => void
  isCapture: boolean
  ended: boolean
}

/** Cameras give 60 pictures a second at most, and pages need no more of a captured window than its usual 30. */
const CAMERA_RATE = 60
const PAGE_RATE = 30

const once = (end: () => void) => {
  let ended = false
  return () => {
    if (ended) return
    ended = true
    end()
  }
}

/** Takes videos out of pages and brings captured displays into them. What a page only captured is read where it was captured. */
export function createPageVideos({ channels, files, frames, transport }: PageVideosOptions): PageVideos {
  const receiver = transport.createReceiver()
  const captures = new Map<string, Capture>()
  const offers = new Map<string, Offer>()
  const leaving = new Map<Page, Set<() => void>>()
  let choose: ((page: Page) => Promise<DisplayCapture | null>) | undefined

  /** A page that is gone, or begins anew, shows nothing any more. */
  function whenLeft(page: Page, leave: () => void): () => void {
    const all = leaving.get(page) ?? new Set()
    if (!leaving.has(page)) {
      leaving.set(page, all)
      const left = () => {
        for (const one of [...all]) one()
      }
      page.on('render-process-gone', left)
      page.on('destroyed', () => {
        left()
        leaving.delete(page)
      })
    }
    all.add(leave)
    return () => void all.delete(leave)
  }

  /* ------------------------------------------------------------ into pages */

  /** By the name of the file in which their pictures reach the page. */
  const shown = new Map<string, () => void>()

  function bringIn(page: Page, id: string, { provider, onEnded, release }: DisplayCapture): void {
    let holds = 0
    let silence = () => {}
    const end = once(() => {
      captures.delete(id)
      silence()
      release()
    })
    const hold = () => {
      holds++
      return once(() => {
        if (--holds === 0) end()
      })
    }
    captures.set(id, { provider, hold })

    let surface: ReturnType<typeof frames.openSurface> | undefined
    const unfollow = files.follow(page, id, (path) => {
      surface = frames.openSurface(path)
      surface.show(provider, { width: 0, height: 0, ownSize: true, framesPerSecond: PAGE_RATE })
    })
    const letGo = hold()
    const leave = once(() => {
      stay()
      unfollow()
      surface?.close()
      shown.delete(id)
      letGo()
    })
    const stay = whenLeft(page, leave)
    shown.set(id, leave)
    silence = onEnded(() => {
      page.send(FrameChannel.CaptureEnded, id)
      leave()
      // Who holds a video of it keeps its last picture; what it captured may be wanted anew at once.
      end()
    })
  }

  channels.handle(FrameChannel.Capture, async ({ page, mainFrame }, id) => {
    if (!mainFrame || !isText(id)) throw new Error('DISPLAY_CAPTURE_DENIED')
    const capture = await choose?.(page)
    if (!capture) return false
    if (page.isDestroyed()) capture.release()
    else bringIn(page, id, capture)
    return true
  })
  channels.on(FrameChannel.CaptureEnded, (_sender, id) => shown.get(String(id))?.())

  /* ------------------------------------------------------------ out of pages */

  function tellWish(name: string, { page, holds }: Offer): void {
    page.send(FrameChannel.Video, { name, wanted: holds > 0 } satisfies VideoWish)
  }

  function followFile(name: string, offer: Offer): void {
    let painted: ReturnType<typeof frames.openPaintedPage> | undefined
    const unfollow = files.follow(offer.page, name, (path) => {
      painted?.close()
      painted = frames.openPaintedPage(path, CAMERA_RATE, true, true)
      transport.showAt(offer.place, painted.handle)
    })
    offer.leave = once(() => {
      unfollow()
      painted?.close()
    })
  }

  function drop(name: string, offer: Offer): void {
    if (offer.holds > 0 || !offer.ended) return
    offer.leave()
    if (offers.get(name) !== offer) return
    offers.delete(name)
    transport.closeNativeSource(receiver, name)
  }

  function arrange(page: Page, name: string, captured: Capture | undefined): void {
    const known = offers.get(name)
    const place = known?.place ?? transport.openNativeSource(receiver, name)
    const offer: Offer = known ?? { page, place, holds: 0, leave: () => {}, isCapture: false, ended: false }
    offers.set(name, offer)
    offer.page = page
    if (captured) {
      const letGo = captured.hold()
      const leave = offer.leave
      transport.showAt(place, captured.provider)
      leave()
      offer.leave = letGo
    } else if (offer.isCapture || !known) {
      offer.leave()
      if (offer.holds > 0) followFile(name, offer)
      tellWish(name, offer)
    }
    offer.isCapture = captured !== undefined
    if (!known)
      whenLeft(page, () => {
        offer.ended = true
        drop(name, offer)
      })
  }

  channels.on(FrameChannel.Video, ({ page, mainFrame }, notice) => {
    if (!mainFrame || !isRecord(notice) || !isText(notice['name'])) return
    const { name, capture, ended } = notice
    const offer = offers.get(name)
    if (offer && offer.page !== page) return
    if (ended !== true) return arrange(page, name, isText(capture) ? captures.get(capture) : undefined)
    if (!offer) return
    offer.ended = true
    drop(name, offer)
  })

  function hold(name: string) {
    const offer = offers.get(name)
    if (!offer) return undefined
    if (++offer.holds === 1 && !offer.isCapture) {
      followFile(name, offer)
      tellWish(name, offer)
    }
    return {
      release: once(() => {
        if (--offer.holds > 0) return
        if (!offer.isCapture) {
          offer.leave()
          tellWish(name, offer)
        }
        drop(name, offer)
      }),
    }
  }

  return Object.freeze({
    answerCaptures(next) {
      choose = next
      return () => {
        if (choose === next) choose = undefined
      }
    },
    providerOf: (name) => offers.get(name)?.place,
    hold,
  } satisfies PageVideos)
}
