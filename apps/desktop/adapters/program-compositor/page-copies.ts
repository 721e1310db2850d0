import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import type { OutputView } from '#native/output-view/index.ts'
import type { Page } from '#platform/shell.ts'
import { createConsumerBindings } from '../frame/consumer-bindings.ts'
import type { Detach, NativeFrame, PageConsumerOptions } from '../frame/frame-distribution.ts'
import type { ReportError } from '../frame/safe-report.ts'
import { createSharedGpuFrameDistributor, type SharedGpuFrameDistributorOptions } from '../frame/shared-gpu-frame-distributor.ts'
import { isRelayBusy } from './relay-pictures.ts'

export interface PageCopiesOptions {
  readonly view: Pick<OutputView, 'acquireFrameProviderSharedTexture'>
  readonly createRelay: () => FrameRelay
  readonly distribution: Pick<SharedGpuFrameDistributorOptions, 'sharedTexture' | 'waitForConsumption' | 'onError'>
  /** Whether any page watches. */
  readonly onDemand: (isWatched: boolean) => void
  readonly report: ReportError
}

/** Program pictures for pages: copies, since a page that keeps a picture must not keep one of the program's few. */
export function createPageCopies({ view, createRelay, distribution, onDemand, report }: PageCopiesOptions) {
  const distributor = createSharedGpuFrameDistributor<FinalFrameMetadata>(distribution)
  const watchers = createConsumerBindings(distributor, () => {
    // Whoever looks next must not get the last picture of this time first.
    if (watchers.size() === 0) {
      distributor.reset()
      void copies.whenIdle().then(endUnwatched)
    }
    onDemand(watchers.size() > 0)
  })
  const copies = createSerialQueue()
  let current: { readonly relay: FrameRelay; readonly size: string } | undefined
  let dropped = 0
  let closed = false

  const isWatched = () => !closed && watchers.size() > 0

  function endUnwatched(): void {
    if (isWatched()) return
    current?.relay.dispose()
    current = undefined
  }

  async function copy({ textureInfo, metadata }: NativeFrame<FinalFrameMetadata>): Promise<void> {
    const { width, height } = textureInfo.visibleRect ?? textureInfo.codedSize
    const size = `${width}x${height}`
    const relay = current?.size === size ? current.relay : createRelay()
    try {
      await relay.copy({ textureInfo, topDown: metadata.topDown !== false })
      const picture = isWatched() ? view.acquireFrameProviderSharedTexture(relay.handle) : null
      if (picture && distributor.publish(picture, metadata) && current?.relay !== relay) {
        current?.relay.dispose()
        current = { relay, size }
      }
    } catch (error) {
      if (isRelayBusy(error)) dropped++
      else if (isWatched()) report(error, { operation: 'browser-frame-copy' })
    } finally {
      if (current?.relay !== relay) relay.dispose()
    }
  }

  return Object.freeze({
    /** Takes one frame at a time; what comes meanwhile is skipped. */
    consume: (frame: NativeFrame<FinalFrameMetadata>): Promise<void> => copies.run(() => copy(frame)),
    attach: (id: string, target: Page, options?: PageConsumerOptions<FinalFrameMetadata>): Detach =>
      watchers.bind(id, () => distributor.attach(id, target, options)),
    resume: watchers.resume,
    async dispose(): Promise<void> {
      closed = true
      distributor.dispose()
      await copies.whenIdle()
      current?.relay.dispose()
    },
    diagnostics: () => ({ browserDistribution: distributor.diagnostics(), browserDrops: dropped }),
  })
}
