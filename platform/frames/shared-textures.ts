import { codedError } from '#contracts/core/coded-error.ts'
import type { TextureInfo } from '#contracts/frame/frame-texture.ts'
import type { PageDelivery, PageFrames } from '#native/page-frames/index.ts'
import type { Channels, ImportedTexture, Page, SharedTextures } from '../shell.ts'
import { FrameChannel, halfOf, TEXTURES, type TextureNotice } from './frame-messages.ts'
import type { PageFiles } from './page-files.ts'

export interface SharedTexturesOptions {
  readonly channels: Pick<Channels, 'on'>
  readonly files: PageFiles
  readonly frames: Pick<PageFrames, 'openDelivery'>
}

interface Import extends ImportedTexture {
  readonly textureInfo: TextureInfo
  /** One more reference, until the answered function is called. */
  hold(): () => void
}

/** A page whose process ended may come back, but not with what was on its way. */
const isGone = (page: Page) => page.isDestroyed() || page.isCrashed()
const pageGone = () => codedError('PAGE_GONE', 'The page is gone.')

/** Sends pictures to one page, each when the page has taken the one before. */
function createRecipient(page: Page, { files, frames }: SharedTexturesOptions) {
  let delivery: PageDelivery | undefined
  let tail: Promise<unknown> = Promise.resolve()
  let wake = () => {}
  let pageWidth = Infinity
  const unfollow = files.follow(page, TEXTURES, (path) => {
    delivery = frames.openDelivery(path)
    // A page that has loaded anew knows nothing of the picture that was on its way.
    wake()
  })
  const change = () => new Promise<void>((resolve) => (wake = resolve))
  const silence = page.on('render-process-gone', () => {
    delivery = undefined
    wake()
  })

  async function deliver({ visibleRect, ...whole }: TextureInfo, metadata: unknown, isSmall: boolean): Promise<void> {
    while (!delivery && !isGone(page)) await change()
    const isHalf = isSmall && pageWidth <= whole.codedSize.width
    const number = await delivery?.write(whole, true, isHalf)
    if (number === undefined || isGone(page)) throw pageGone()
    const taken = change()
    const { width, height } = isHalf ? halfOf({ x: 0, y: 0, ...whole.codedSize }) : whole.codedSize
    const notice: TextureNotice = {
      number,
      width,
      height,
      ...(visibleRect && { visibleRect: isHalf ? halfOf(visibleRect) : visibleRect }),
      isHalf,
      timestamp: whole.timestamp ?? 0,
      metadata,
    }
    page.send(FrameChannel.Texture, notice)
    await taken
    if (isGone(page)) throw pageGone()
  }

  return {
    send(textureInfo: TextureInfo, metadata: unknown, isSmall: boolean): Promise<void> {
      const sent = tail.then(() => deliver(textureInfo, metadata, isSmall))
      tail = sent.catch(() => undefined)
      return sent
    },
    taken(width: unknown): void {
      pageWidth = Number(width)
      wake()
    },
    end() {
      silence()
      unfollow()
      wake()
    },
  }
}

/** Single pictures for pages, which get them as video frames. Each is copied once on the way. */
export function createSharedTextures(options: SharedTexturesOptions): SharedTextures {
  const recipients = new Map<Page, ReturnType<typeof createRecipient>>()
  options.channels.on(FrameChannel.Texture, ({ page }, width) => recipients.get(page)?.taken(width))

  function recipientOf(page: Page) {
    const known = recipients.get(page)
    if (known) return known
    const recipient = createRecipient(page, options)
    recipients.set(page, recipient)
    page.on('destroyed', () => {
      recipients.delete(page)
      recipient.end()
    })
    return recipient
  }

  return Object.freeze({
    import(textureInfo: TextureInfo, allReleased: () => void): Import {
      let references = 0
      function hold() {
        references++
        let held = true
        return () => {
          if (!held) return
          held = false
          if (--references === 0) allReleased()
        }
      }
      return { textureInfo, hold, release: hold() }
    },
    async send(texture: ImportedTexture, page: Page, metadata: unknown, isSmall = false): Promise<void> {
      if (isGone(page)) throw pageGone()
      const { textureInfo, hold } = texture as Import
      const release = hold()
      try {
        await recipientOf(page).send(textureInfo, metadata, isSmall)
      } finally {
        release()
      }
    },
  })
}
