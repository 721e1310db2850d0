import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { NativeFrame } from '../frame/frame-distribution.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import { createSignal } from '../compositor/signal.ts'
import type { AssetHost, AssetHostKind, AssetHosts } from './asset-hosts.ts'

/** A picture that a page draws, as the core gets it. */
export interface Raster {
  readonly host: AssetHost
  readonly handle: FrameProviderHandle
  /** Ends with the page; the last picture stays as long as the raster is open. */
  readonly lost: Promise<void>
  close(how: { readonly failed: boolean }): Promise<void>
}

export interface RasterOptions {
  readonly hosts: AssetHosts
  readonly createRelay: () => FrameRelay
  /** Fails with this code when the step takes too long or the picture is not wanted any more. */
  readonly step: <Result>(code: string, work: () => Promise<Result>, late?: (value: Result) => unknown) => Promise<Result>
}

export interface RasterWish extends AssetHostKind {
  readonly token: string
  readonly materialId: string | null
  readonly presentation: MaterialPresentation
  readonly optional: boolean
}

const BUSY = /READERS_BUSY|ADMISSION_REJECTED/

/** Copies every painted picture of a page that fits into a relay of our own. A busy relay misses one, and nothing more. */
export function relayFrames(relay: FrameRelay, isWanted: (metadata: FinalFrameMetadata) => boolean) {
  const first = createSignal()
  let copying: Promise<unknown> = Promise.resolve()
  return {
    first: first.given,
    settled: () => copying,
    consume: ({ textureInfo, metadata }: NativeFrame<FinalFrameMetadata>): Promise<unknown> | undefined => {
      if (!isWanted(metadata)) return undefined
      copying = relay.copy({ textureInfo, topDown: true }).then(first.give, (error: unknown) => {
        if (!BUSY.test(errorMessage(error))) throw error
      })
      return copying
    },
  }
}

export async function rasterOnPage({ hosts, createRelay, step }: RasterOptions, wish: RasterWish): Promise<Raster> {
  const { token, materialId, presentation, optional, ...kind } = wish
  const host = await hosts.borrow(kind, { optional })
  const relay = createRelay()
  const frames = relayFrames(relay, ({ assetToken }) => assetToken === token)
  const detach = host.page.attachNative(token, frames.consume)
  let closing: Promise<void> | undefined

  async function close(failed: boolean): Promise<void> {
    detach()
    await frames.settled().catch(() => undefined)
    relay.dispose()
    await hosts.giveBack(host, { failed })
  }

  try {
    const prepared = await step(
      'NATIVE_PROGRAM_ASSET_PREPARE_TIMEOUT',
      () => host.page.prepare({ materialId, presentation, metadata: { sceneRevision: 0, assetToken: token } }),
      (late) => host.page.discard(late),
    )
    host.ready = true
    await step('NATIVE_PROGRAM_ASSET_COMMIT_TIMEOUT', () => host.page.commit(prepared))
    await step('NATIVE_PROGRAM_ASSET_TIMEOUT', () => frames.first)
  } catch (error) {
    closing = close(true)
    await closing.catch(() => undefined)
    throw error
  }
  return Object.freeze({
    host,
    lost: host.page.lost,
    get handle() {
      return relay.handle
    },
    close: ({ failed }) => (closing ??= close(failed)),
  } satisfies Raster)
}
