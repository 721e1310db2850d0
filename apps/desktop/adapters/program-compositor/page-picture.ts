import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import { createSignal } from '../compositor/signal.ts'
import type { AssetHostKind, AssetHosts } from './asset-hosts.ts'
import type { PreparationIntent } from './preparation-intents.ts'
import { WHOLE_CANVAS, type SinglePicture } from './program-picture.ts'
import { createPictureRelay } from './relay-pictures.ts'

export interface PagePictureOptions {
  readonly hosts: AssetHosts
  readonly createRelay: () => FrameRelay
  readonly intent: PreparationIntent
}

export interface PagePictureWish extends AssetHostKind {
  /** Marks the frames of this picture among all that the page paints. */
  readonly assetToken: string
  readonly materialId: string | null
  readonly presentation: MaterialPresentation
  /** Not worth waiting for a page. */
  readonly optional: boolean
}

/** Has a hidden page draw a picture, and answers once its first frame is there. `mayRetry`: on another page if this one dies. */
export async function drawOnPage(
  options: PagePictureOptions,
  wish: PagePictureWish,
  { mayRetry = true } = {},
): Promise<SinglePicture> {
  const { hosts, createRelay, intent } = options
  const { assetToken, materialId, presentation, optional, ...kind } = wish
  const host = await intent.step(
    'NATIVE_PROGRAM_ASSET_RESET_TIMEOUT',
    () => hosts.borrow(kind, { optional }),
    (late) => hosts.giveBack(late),
  )
  const { page } = host
  const pictures = createPictureRelay(createRelay())
  const first = createSignal()
  const detach = page.attachNative(assetToken, async (frame) => {
    if (frame.metadata.assetToken === assetToken && (await pictures.copy(frame))) first.give()
  })
  /** What the page was told last: it may still be at it when nobody wants the picture any more. */
  let asked: Promise<unknown> | undefined

  function ask<Answer>(work: () => Promise<Answer>): () => Promise<Answer> {
    return () => {
      const answer = work()
      asked = answer
      return answer
    }
  }

  async function close(): Promise<void> {
    detach()
    await hosts.giveBack(host, Promise.allSettled([pictures.close(), asked]))
  }

  try {
    await intent.step('NATIVE_PROGRAM_ASSET_START_TIMEOUT', () => host.opened)
    const prepared = await intent.step(
      'NATIVE_PROGRAM_ASSET_PREPARE_TIMEOUT',
      ask(() => page.prepare({ materialId, presentation, metadata: { sceneRevision: 0, assetToken } })),
      (late) => page.discard(late),
    )
    await intent.step(
      'NATIVE_PROGRAM_ASSET_COMMIT_TIMEOUT',
      ask(() => page.commit(prepared)),
    )
    await intent.step('NATIVE_PROGRAM_ASSET_TIMEOUT', () => first.given)
  } catch (error) {
    // Nobody waits for what a replaced wish leaves behind.
    const closed = close().catch(() => undefined)
    if (intent.isWanted()) await closed
    if (host.lost && mayRetry && intent.isWanted()) return drawOnPage(options, wish, { mayRetry: false })
    throw error
  }
  return Object.freeze({
    get provider() {
      return pictures.handle()
    },
    transform: WHOLE_CANVAS,
    whenLost(callback) {
      host.onLost = callback
      if (host.lost) callback()
    },
    previewMaterial: page.previewMaterial,
    close,
  } satisfies SinglePicture)
}
