import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import type { OutputView } from '#native/output-view/index.ts'
import type { PixelReservation, ProgramCore } from '#native/program-compositor/index.ts'
import type { Page, SharedTextures } from '#platform/shell.ts'
import type {
  ConsumeFrame,
  Detach,
  NativeConsumerOptions,
  PageConsumerOptions,
  StagedFrame,
} from '../frame/frame-distribution.ts'
import type { WaitForConsumption } from '../frame/gpu-consumption-acks.ts'
import type { ReportError } from '../frame/safe-report.ts'
import { createSharedGpuFrameDistributor } from '../frame/shared-gpu-frame-distributor.ts'

/** What every frame of one configuration of the core says; the rest comes from the frame itself. */
export type ConfigurationMetadata = Omit<FinalFrameMetadata, 'generation' | 'timestamp' | 'visibleRect' | 'topDown'>

/** The first frame of a staged picture, with its pixels kept for the moment it goes on air. */
export interface ReadyFrame {
  readonly texture: FrameTexture
  readonly metadata: FinalFrameMetadata
  readonly pixels: PixelReservation
}

export interface ProgramFramesOptions<Entry> {
  readonly core: ProgramCore
  readonly view: Pick<OutputView, 'acquireFrameProviderSharedTexture'>
  readonly createRelay: () => FrameRelay
  readonly sharedTexture: SharedTextures | undefined
  readonly waitForConsumption: WaitForConsumption
  readonly isStaging: () => boolean
  /** A staged entry that still waits for its moment. */
  readonly isAwaited: (entry: Entry) => boolean
  readonly isOnAir: (entry: Entry) => boolean
  readonly onReady: (entry: Entry, frame: ReadyFrame) => void
  readonly report: ReportError
}

type Notice = { readonly metadata: FinalFrameMetadata }

interface NoticeConsumer {
  readonly consume: (notice: Notice) => unknown
  toldKey?: string
}

const MOST_CONFIGURATIONS = 512
/** Encoders want every frame: several may have come between two looks. */
const ORDERED_READS = 3
const ORDERED_QUEUE = 3
const PAGES = 'internal-browser-copy'
const TICK_MS = 4
const BUSY = /READERS_BUSY|ADMISSION_REJECTED/

const keyOf = ({ sceneRevision, token }: FinalFrameMetadata) => `${sceneRevision}:${token}`

/** Finds the core's new frames and hands them to whoever wants them: notices, pixels in this process, copies for pages. */
export function createProgramFrames<Entry>({
  core,
  view,
  createRelay,
  sharedTexture,
  waitForConsumption,
  isStaging,
  isAwaited,
  isOnAir,
  onReady,
  report,
}: ProgramFramesOptions<Entry>) {
  const configurations = new Map<number, { readonly entry: Entry; readonly metadata: ConfigurationMetadata }>()
  const distribution = { sharedTexture, waitForConsumption, onError: report }
  const native = createSharedGpuFrameDistributor<FinalFrameMetadata>({
    ...distribution,
    deferNativeImport: true,
    orderedQueueLimit: ORDERED_QUEUE,
  })
  const pages = createSharedGpuFrameDistributor<FinalFrameMetadata>(distribution)
  const notices = new Map<string, NoticeConsumer>()
  /** How to bind each consumer of pixels again, and whether he wants every frame. */
  const pixels = new Map<string, { readonly bind: () => Detach; readonly ordered: boolean; detach: Detach }>()
  const watchers = new Map<string, { readonly bind: () => Detach; detach: Detach }>()

  let lastStaged = 0
  let lastCommitted = 0
  let lastNotice: FinalFrameMetadata | undefined
  let pageRelay: { readonly relay: FrameRelay; readonly size: string } | undefined
  let copying: Promise<unknown> = Promise.resolve()
  let browserDrops = 0
  let timer: NodeJS.Timeout | undefined
  let closed = false

  const wantsPixels = () => pixels.size > 0

  /* ------------------------------------------------------------ reading the core */

  function metadataOf(texture: FrameTexture, metadata: ConfigurationMetadata): FinalFrameMetadata {
    return {
      ...metadata,
      generation: texture.generation,
      timestamp: texture.textureInfo.timestamp ?? Math.round(performance.now() * 1000),
      visibleRect: { x: 0, y: 0, ...metadata.frameSize },
      topDown: texture.topDown,
    }
  }

  /** True when there was a frame, whatever became of it. */
  function readStaged(): boolean {
    const texture = view.acquireFrameProviderSharedTexture(core.getHandle(), lastStaged)
    if (!texture) return false
    const { generation } = texture
    const known = generation === lastStaged ? undefined : configurations.get(core.frameToken(generation) ?? -1)
    if (!known || !isAwaited(known.entry)) {
      lastStaged = generation
      texture.release()
      return false
    }
    try {
      const reservation = core.reserve(core.frameToken(generation) ?? 0, generation)
      lastStaged = generation
      onReady(known.entry, { texture, metadata: metadataOf(texture, known.metadata), pixels: reservation })
      return true
    } catch (error) {
      texture.release()
      // Gone already, or not yet to be had: the next frame is due at once.
      if (errorCode(error) !== 'PROGRAM_READY_PIXELS_UNAVAILABLE' && !errorMessage(error).includes('PROGRAM_READY_PIXELS'))
        report(error, { operation: 'native-program-tick' })
      return false
    }
  }

  function readCommitted(): boolean {
    const texture = view.acquireFrameProviderSharedTexture(core.getCommittedHandle(), lastCommitted)
    if (!texture) return false
    if (texture.generation === lastCommitted) {
      texture.release()
      return false
    }
    lastCommitted = texture.generation
    const known = configurations.get(core.frameToken(texture.generation) ?? -1)
    if (!known || !isOnAir(known.entry)) {
      texture.release()
      return true
    }
    const metadata = metadataOf(texture, known.metadata)
    notify(metadata)
    if (wantsPixels()) native.publish(texture, metadata)
    else texture.release()
    return true
  }

  function tick(): void {
    if (closed) return
    try {
      if (isStaging()) readStaged()
      const reads = [...pixels.values()].some(({ ordered }) => ordered) ? ORDERED_READS : 1
      for (let read = 0; read < reads && readCommitted(); read++);
    } catch (error) {
      report(error, { operation: 'native-program-tick' })
    }
  }

  /* ------------------------------------------------------------ notices */

  function tell(consumer: NoticeConsumer, metadata: FinalFrameMetadata): void {
    const key = keyOf(metadata)
    if (consumer.toldKey === key) return
    consumer.toldKey = key
    setImmediate(() => {
      Promise.resolve()
        .then(() => consumer.consume({ metadata: deepCopy(metadata) }))
        .catch((error: unknown) => report(error, { operation: 'presentation-notice' }))
    })
  }

  function notify(metadata: FinalFrameMetadata): void {
    lastNotice = metadata
    for (const consumer of notices.values()) tell(consumer, metadata)
  }

  /* ------------------------------------------------------------ consumers */

  function trim(): void {
    if (!wantsPixels()) native.reset()
  }

  function bindPixels(id: string, bind: () => Detach, ordered: boolean): Detach {
    // Somebody comes who has seen nothing yet: the present frame is read once more.
    if (!wantsPixels()) lastCommitted = 0
    pixels.get(id)?.detach()
    const binding = { bind, ordered, detach: bind() }
    pixels.set(id, binding)
    return () => {
      binding.detach()
      if (pixels.get(id) !== binding) return
      pixels.delete(id)
      trim()
    }
  }

  function attachNative(
    id: string,
    consume: ConsumeFrame<FinalFrameMetadata> | ((notice: Notice) => unknown),
    options: NativeConsumerOptions & { readonly metadataOnly?: boolean } = {},
  ): Detach {
    if (options.metadataOnly) {
      const consumer: NoticeConsumer = { consume: consume as NoticeConsumer['consume'] }
      notices.set(id, consumer)
      if (lastNotice) tell(consumer, lastNotice)
      return () => {
        if (notices.get(id) === consumer) notices.delete(id)
      }
    }
    const { ordered = false } = options
    const bind = () => native.attachNative(id, consume as ConsumeFrame<FinalFrameMetadata>, { ordered })
    return bindPixels(id, bind, ordered)
  }

  /** Pages get copies of their own: a page that keeps a picture must not keep one of the program's few. */
  async function copyForPages(frame: Parameters<ConsumeFrame<FinalFrameMetadata>>[0]): Promise<void> {
    const { textureInfo, metadata } = frame
    const { width, height } = textureInfo.visibleRect ?? textureInfo.codedSize
    const size = `${width}x${height}`
    const relay = pageRelay?.size === size ? pageRelay.relay : createRelay()
    try {
      await relay.copy({ textureInfo, topDown: metadata.topDown !== false })
      const copy = watchers.size > 0 && !closed ? view.acquireFrameProviderSharedTexture(relay.handle) : null
      if (copy && pages.publish(copy, metadata) && pageRelay?.relay !== relay) {
        pageRelay?.relay.dispose()
        pageRelay = { relay, size }
      }
    } catch (error) {
      if (BUSY.test(errorMessage(error))) browserDrops++
      else if (watchers.size > 0) report(error, { operation: 'browser-frame-copy' })
    } finally {
      if (pageRelay?.relay !== relay) relay.dispose()
    }
  }

  let endPageCopies: Detach | undefined

  function attach(id: string, target: Page, options?: PageConsumerOptions<FinalFrameMetadata>): Detach {
    watchers.get(id)?.detach()
    const bind = () => pages.attach(id, target, options)
    const watcher = { bind, detach: bind() }
    watchers.set(id, watcher)
    const copy: ConsumeFrame<FinalFrameMetadata> = (frame) => (copying = copyForPages(frame))
    endPageCopies ??= attachNative(PAGES, copy)
    return () => {
      watcher.detach()
      if (watchers.get(id) !== watcher) return
      watchers.delete(id)
      if (watchers.size > 0) return
      endPageCopies?.()
      endPageCopies = undefined
    }
  }

  return Object.freeze({
    start(): void {
      timer ??= setInterval(tick, TICK_MS).unref()
    },
    /** From now on frames of this token say this. */
    configure(token: number, entry: Entry, metadata: ConfigurationMetadata): void {
      configurations.set(token, { entry, metadata })
      const [oldest] = configurations.keys()
      if (configurations.size > MOST_CONFIGURATIONS && oldest !== undefined) configurations.delete(oldest)
    },
    release({ texture, pixels: reservation }: ReadyFrame): void {
      core.releaseReservation(reservation)
      texture.release()
    },
    /** Holds a frame for the consumers until the take. */
    stage: ({ texture, metadata }: ReadyFrame): StagedFrame | null => native.prepare(texture, metadata),
    /** A frame went on air without being read: the next one read is the one after it. */
    shown(metadata: FinalFrameMetadata, generation: number | undefined): void {
      notify(metadata)
      if (wantsPixels()) lastCommitted = generation ?? 0
    },
    trim,
    attach,
    attachNative,
    resume(): void {
      for (const id of native.diagnostics().failedConsumers) {
        const binding = pixels.get(id)
        if (binding) binding.detach = binding.bind()
      }
      for (const id of pages.diagnostics().failedConsumers) {
        const watcher = watchers.get(id)
        if (watcher) watcher.detach = watcher.bind()
      }
    },
    sample(): { readonly frame: FrameTexture; readonly metadata: FinalFrameMetadata } | null {
      const frame = closed ? null : view.acquireFrameProviderSharedTexture(core.getCommittedHandle())
      if (!frame) return null
      const known = configurations.get(core.frameToken(frame.generation) ?? -1)
      if (known && isOnAir(known.entry)) return { frame, metadata: metadataOf(frame, known.metadata) }
      frame.release()
      return null
    },
    async dispose(): Promise<void> {
      closed = true
      clearInterval(timer)
      endPageCopies?.()
      native.dispose()
      pages.dispose()
      await copying.catch(() => undefined)
      pageRelay?.relay.dispose()
      configurations.clear()
      notices.clear()
    },
    diagnostics: () => ({
      distribution: native.diagnostics(),
      browserDistribution: pages.diagnostics(),
      browserDrops,
    }),
  })
}

export type ProgramFrames<Entry> = ReturnType<typeof createProgramFrames<Entry>>
