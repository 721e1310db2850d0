import { errorCode } from '#contracts/core/coded-error.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameTexture } from '#contracts/frame/frame-texture.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import type { OutputView } from '#native/output-view/index.ts'
import type { PixelReservation, ProgramCore } from '#native/program-compositor/index.ts'
import type { SharedTextures } from '#platform/shell.ts'
import { createConsumerBindings } from '../frame/consumer-bindings.ts'
import type { ConsumeFrame, Detach, NativeConsumerOptions } from '../frame/frame-distribution.ts'
import type { WaitForConsumption } from '../frame/gpu-consumption-acks.ts'
import type { ReportError } from '../frame/safe-report.ts'
import { createSharedGpuFrameDistributor } from '../frame/shared-gpu-frame-distributor.ts'
import { createPageCopies } from './page-copies.ts'
import { createSceneNotices, type ConsumeNotice } from './scene-notices.ts'

/** What every frame of one configuration of the core says; the rest comes from the frame itself. */
export type ConfigurationMetadata = Omit<FinalFrameMetadata, 'generation' | 'timestamp' | 'visibleRect' | 'topDown'>

/** A frame of a staged picture, its pixels kept for the moment it goes on air. */
export interface ReadyFrame {
  readonly token: number
  readonly pixels: PixelReservation
}

export interface ProgramFramesOptions<Entry> {
  readonly core: ProgramCore
  readonly view: Pick<OutputView, 'acquireFrameProviderSharedTexture'>
  readonly createRelay: () => FrameRelay
  readonly sharedTexture: SharedTextures | undefined
  readonly waitForConsumption: WaitForConsumption
  /** The staged entry that waits for its moment, if there is one. */
  readonly awaited: () => Entry | undefined
  readonly isOnAir: (entry: Entry) => boolean
  readonly onReady: (entry: Entry, frame: ReadyFrame) => void
  readonly report: ReportError
}

const MOST_CONFIGURATIONS = 512
/** Encoders want every frame, and several may have come between two looks. */
const MOST_READS = 3
const ORDERED_QUEUE = 3
const TICK_MS = 4
/** While nobody waits for pixels, only for word of what is on air: each look wakes the whole process. */
const QUIET_TICK_MS = 16

/** Finds the core's new frames and hands them to whoever wants them: notices, pixels in this process, copies for pages. */
export function createProgramFrames<Entry>({
  core,
  view,
  createRelay,
  sharedTexture,
  waitForConsumption,
  awaited,
  isOnAir,
  onReady,
  report,
}: ProgramFramesOptions<Entry>) {
  const configurations = new Map<number, { readonly entry: Entry; readonly metadata: ConfigurationMetadata }>()
  const distribution = { sharedTexture, waitForConsumption, onError: report }
  const distributor = createSharedGpuFrameDistributor<FinalFrameMetadata>({
    ...distribution,
    deferNativeImport: true,
    orderedQueueLimit: ORDERED_QUEUE,
  })
  const consumers = createConsumerBindings(distributor, () => {
    if (consumers.size() === 0) distributor.reset()
  })
  const notices = createSceneNotices(report)
  let endPageCopies = () => {}
  const pages = createPageCopies({
    view,
    createRelay,
    distribution,
    onDemand(isWatched) {
      endPageCopies()
      endPageCopies = isWatched ? attachPixels('internal-browser-copy', pages.consume) : () => {}
    },
    report,
  })

  let lastStaged = 0
  let lastCommitted = 0
  /** Of the newest configuration, and of the last frame that was read: once they are one, frames have no more news. */
  let newestToken = 0
  let shownToken = 0
  let timer: NodeJS.Timeout | undefined
  let isRunning = false
  let closed = false

  const metadataOf = (
    { generation, textureInfo, topDown }: FrameTexture,
    metadata: ConfigurationMetadata,
  ): FinalFrameMetadata => ({
    ...metadata,
    generation,
    timestamp: textureInfo.timestamp ?? Math.round(performance.now() * 1000),
    visibleRect: { x: 0, y: 0, ...metadata.frameSize },
    topDown,
  })

  function readStaged(entry: Entry): void {
    const texture = view.acquireFrameProviderSharedTexture(core.getHandle(), lastStaged)
    if (!texture) return
    try {
      const { generation } = texture
      const token = core.frameToken(generation)
      if (token !== undefined && configurations.get(token)?.entry === entry)
        onReady(entry, { token, pixels: core.reserve(token, generation) })
      lastStaged = generation
    } catch (error) {
      // Not to be had just now: the next look asks again.
      if (errorCode(error) !== 'PROGRAM_READY_PIXELS_UNAVAILABLE') throw error
    } finally {
      texture.release()
    }
  }

  /** True when there was a frame, whatever became of it. */
  function readCommitted(): boolean {
    const texture = view.acquireFrameProviderSharedTexture(core.getCommittedHandle(), lastCommitted)
    if (!texture) return false
    lastCommitted = texture.generation
    shownToken = core.frameToken(texture.generation) ?? 0
    const known = configurations.get(shownToken)
    if (!known || !isOnAir(known.entry)) {
      texture.release()
      return true
    }
    const metadata = metadataOf(texture, known.metadata)
    notices.give(metadata)
    if (consumers.size() > 0) distributor.publish(texture, metadata)
    else texture.release()
    return true
  }

  /** Hands on what has come since the last look. Never fails: a take may be just in that moment. */
  function catchUp(): void {
    try {
      for (let count = 0; count < MOST_READS && readCommitted(); count++);
    } catch (error) {
      report(error, { operation: 'native-program-tick' })
    }
  }

  function tick(): void {
    let isWanted = consumers.size() > 0
    try {
      const entry = awaited()
      isWanted ||= entry !== undefined
      if (entry !== undefined) readStaged(entry)
    } catch (error) {
      report(error, { operation: 'native-program-tick' })
    }
    catchUp()
    if (isWanted) tickIn(TICK_MS)
    else if (shownToken !== newestToken) tickIn(QUIET_TICK_MS)
  }

  function tickIn(milliseconds: number): void {
    clearTimeout(timer)
    if (isRunning) timer = setTimeout(tick, milliseconds).unref()
  }

  function attachPixels(id: string, consume: ConsumeFrame<FinalFrameMetadata>, options: NativeConsumerOptions = {}): Detach {
    // Somebody comes who has seen nothing yet: the present frame is read once more.
    if (consumers.size() === 0) lastCommitted = 0
    tickIn(TICK_MS)
    return consumers.bind(id, () => distributor.attachNative(id, consume, options))
  }

  return Object.freeze({
    start(): void {
      if (closed || isRunning) return
      isRunning = true
      tickIn(TICK_MS)
    },
    /** From now on frames of this token say this. */
    configure(token: number, entry: Entry, metadata: ConfigurationMetadata): void {
      newestToken = token
      configurations.set(token, { entry, metadata })
      const [oldest] = configurations.keys()
      if (configurations.size > MOST_CONFIGURATIONS && oldest !== undefined) configurations.delete(oldest)
      tickIn(TICK_MS)
    },
    catchUp,
    attach: pages.attach,
    attachNative: (
      id: string,
      consume: ConsumeFrame<FinalFrameMetadata> | ConsumeNotice,
      { metadataOnly = false, ...options }: NativeConsumerOptions & { readonly metadataOnly?: boolean } = {},
    ): Detach =>
      metadataOnly
        ? notices.attach(id, consume as ConsumeNotice)
        : attachPixels(id, consume as ConsumeFrame<FinalFrameMetadata>, options),
    resume(): void {
      consumers.resume()
      pages.resume()
    },
    sample(): { readonly frame: FrameTexture; readonly metadata: FinalFrameMetadata } | null {
      const frame = closed ? null : view.acquireFrameProviderSharedTexture(core.getCommittedHandle())
      if (!frame) return null
      const known = configurations.get(core.frameToken(frame.generation) ?? 0)
      if (known && isOnAir(known.entry)) return { frame, metadata: metadataOf(frame, known.metadata) }
      frame.release()
      return null
    },
    async dispose(): Promise<void> {
      closed = true
      isRunning = false
      clearTimeout(timer)
      distributor.dispose()
      notices.dispose()
      await pages.dispose()
      configurations.clear()
    },
    diagnostics: () => ({ distribution: distributor.diagnostics(), ...pages.diagnostics() }),
  })
}

export type ProgramFrames<Entry> = ReturnType<typeof createProgramFrames<Entry>>
