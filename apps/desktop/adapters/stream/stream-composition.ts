import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import { isAdditionalDirection, MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import type { StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import { CUT } from '#contracts/scene/scene-event.ts'
import { streamFrameMaterialId } from '#contracts/stream/stream-frame-material-id.ts'
import type { StreamStageRecord, StreamSurface } from '#contracts/stream/stream-views.ts'
import { visibleOverlays } from '#domain/overlay/overlay-layers.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { Page } from '#platform/shell.ts'
import type { CompositorFrameRate } from '../compositor/page-compositor.ts'
import { createSignal } from '../compositor/signal.ts'
import type { EncodedFrameWish } from '../encoder/video-encoder-host.ts'
import type { ConsumeFrame, Detach, PageConsumerOptions } from '../frame/frame-distribution.ts'
import type { DirectionProgram } from '../program-compositor/direction-program.ts'
import { createEncoderRoute, type EncoderRoute } from './encoder-route.ts'
import { createStagePage, type ShownView, type StageCompositor, type StagePage } from './stage-page.ts'
import { createViewerRoute, type ViewerRoute } from './viewer-route.ts'

type PictureSource = Pick<DirectionProgram, 'attach' | 'attachNative'>

export interface StreamCompositionOptions {
  /** Makes what draws this stage. */
  readonly createCompositor: () => StageCompositor
  /** What lies over the stage's picture. */
  readonly getOverlays?: () => OverlayState | undefined
  readonly sourceId?: StreamSurface
  /** Hears how often the encoders want a picture. */
  readonly onEncodingRate?: (rate: CompositorFrameRate) => void
  /** A direction's program, whose frames can be shown and encoded as they are. */
  readonly getProgram?: (directionId: DirectionId) => PictureSource | undefined
  readonly onError?: (error: unknown) => void
}

const MIRROR: StreamStageRecord = Object.freeze({
  mode: 'mirror',
  mixId: null,
  materialId: null,
  presentation: null,
  revision: 1,
  transition: null,
})
const BLACK: ShownView = { record: { ...MIRROR, mode: 'custom' }, name: { materialId: null, sceneRevision: 0 } }
const hasOwnPicture = ({ mode, presentation }: StreamStageRecord) => mode === 'custom' && presentation !== null

const RENEWAL_PAUSE_MS = 1000
/** A page takes fifty megabytes also while nobody needs it. */
const UNNEEDED_PAGE_MS = 20_000

/**
 * The picture of one stage of the stream, for its viewers and for the encoders. A stage that only repeats a program needs no
 * drawing: everybody then gets that program's own frames. The hidden page is opened when there is something to draw, and as soon
 * as somebody looks: his next take must not wait for it.
 */
export function createStreamComposition({
  createCompositor,
  getOverlays = () => undefined,
  sourceId = 'stream-program',
  onEncodingRate = () => {},
  getProgram = () => undefined,
  onError = () => {},
}: StreamCompositionOptions) {
  const changes = createSerialQueue()
  const staged = new Set<StagedFrameCommit>()
  const viewers = new Map<string, ViewerRoute>()
  const routes = new Map<string, { readonly route: EncoderRoute; readonly fps: number }>()
  let shown: ShownView | undefined
  let page: StagePage | undefined
  /** While the page is drawn for those who wait for its pictures. */
  let waking: Promise<void> | undefined
  /** Frames without these overlays must not be encoded any more, until the last of them has faded out. */
  let neededOverlays: { readonly revision: number; readonly fadeMs: number } | undefined
  let rate: CompositorFrameRate = 30
  let lastRoute = 0
  let lastPaint = 0
  let leaving: NodeJS.Timeout | undefined
  let disposing: Promise<void> | undefined

  function assertOpen(): void {
    if (disposing) throw new Error('STREAM_COMPOSITION_DISPOSED')
  }

  function openPage(): StagePage {
    if (page) return page
    const made = createStagePage(createCompositor(), getOverlays)
    const { compositor } = made
    page = made
    if (rate !== 30) compositor.setFrameRate(rate)
    void compositor.lost?.then(() => renew(made))
    compositor.start().catch((error: unknown) => renew(made, error))
    return made
  }

  function dropPage(dropped: StagePage): void {
    if (page !== dropped) return
    page = undefined
    for (const { route } of routes.values()) route.forget(dropped.compositor)
    dropped.compositor.dispose().catch(onError)
  }

  /** A page that ended or could not draw is replaced for as long as somebody needs it. */
  async function renew(lost: StagePage, error?: unknown): Promise<void> {
    if (page !== lost || disposing) return
    if (error !== undefined) {
      onError(error)
      await new Promise((resolve) => setTimeout(resolve, RENEWAL_PAUSE_MS).unref())
      // Another attempt may have succeeded.
      if (lost.picture !== 'old') return
    }
    dropPage(lost)
    if (disposing) return
    if (viewers.size > 0) openPage()
    followPicture()
  }

  /** Brings a page that nobody sees yet to what the stage shows. */
  async function drawShown(on: StagePage): Promise<void> {
    if (on !== page || on.picture !== 'old' || !shown) return
    await on.draw(shown)
    on.picture = 'ready'
  }

  /** Encoders wait for a picture with them: what a busy machine could not paint in time is painted again. */
  async function bringOverlays(on: StagePage): Promise<void> {
    if (on !== page) return
    await on.layOverlays().catch((error: unknown) => {
      onError(error)
      setTimeout(() => void bringOverlays(on), RENEWAL_PAUSE_MS).unref()
    })
  }

  async function wake(): Promise<void> {
    const on = openPage()
    await changes.run(() => drawShown(on)).catch((error: unknown) => renew(on, error))
    waking = undefined
    // A take that came first has brought the page, with the overlays of its beginning.
    if (on.picture === 'seen') void bringOverlays(on)
    followPicture()
  }

  /** Whoever opens the workspace again brings it back. With overlays up it stays, or they would be missing at first. */
  async function closeUnneeded(): Promise<void> {
    if (!page || page.picture === 'seen' || neededOverlays || waking || disposing) return
    if (viewers.size === 0) return dropPage(page)
    // It stays at hand for the next take, but mixes no old program for nobody.
    await page.draw(BLACK)
  }

  async function begin(record: StreamStageRecord): Promise<StagedFrameCommit> {
    assertOpen()
    const next: ShownView = { record, name: { sceneRevision: record.revision, materialId: streamFrameMaterialId(record) } }
    const on = page || hasOwnPicture(record) ? openPage() : undefined
    const frame = await on?.stage(next).catch((error: unknown) => {
      if (on.picture === 'old') dropPage(on)
      throw error
    })
    if (disposing) await frame?.rollback()
    assertOpen()
    return createStagedView(next, on, frame)
  }

  function createStagedView(next: ShownView, on: StagePage | undefined, frame: StagedFrameCommit | undefined): StagedFrameCommit {
    const done = createSignal()
    let ending: Promise<unknown> | undefined

    async function end(work: (() => Promise<unknown>) | undefined): Promise<void> {
      try {
        await work?.()
      } finally {
        staged.delete(view)
        done.give()
      }
    }
    const view: StagedFrameCommit = Object.freeze({
      done: done.given,
      assertReady() {
        if (disposing || ending || shown === next) throw new Error('STREAM_COMPOSITION_CANCELLED')
        frame?.assertReady()
      },
      commit<Result>(commitState?: () => Result) {
        view.assertReady()
        const committed = frame ? frame.commit(commitState) : { token: '0', result: commitState?.() as Result }
        shown = next
        if (on) on.picture = 'seen'
        followPicture()
        return committed
      },
      finalize: () => (ending ??= end(frame?.finalize)),
      rollback: () => (ending ??= end(frame?.rollback)),
    })
    staged.add(view)
    return view
  }

  /** The next stage begins when this one has ended either way. */
  function stage(record: StreamStageRecord): Promise<StagedFrameCommit> {
    return new Promise((resolve, reject) => {
      changes
        .run(async () => {
          const view = await begin(record)
          resolve(view)
          await view.done
        })
        .catch(reject)
    })
  }

  async function commit(record: StreamStageRecord, commitState?: () => unknown): Promise<StreamStageRecord> {
    const view = await stage(record)
    try {
      view.commit(commitState)
    } catch (error) {
      await view.rollback()
      throw error
    }
    await view.finalize()
    return record
  }

  async function begun(): Promise<void> {
    await changes.whenIdle()
    assertOpen()
    if (!shown) await commit(MIRROR)
  }

  async function ready(): Promise<true> {
    await begun()
    if (!repeatedProgram()) await changes.run(() => drawShown(openPage()))
    followPicture()
    assertOpen()
    return true
  }

  /** The program that this stage shows unchanged. */
  function repeatedProgram(): PictureSource | undefined {
    const { mode, mixId, transition } = shown?.record ?? MIRROR
    const overlays = getOverlays()
    const hasOverlays = neededOverlays || (overlays && visibleOverlays(overlays).length > 0)
    if (hasOverlays || (transition ?? CUT).type !== CUT.type) return undefined
    if (mode === 'mirror') return getProgram(MAIN_DIRECTION_ID)
    return mode === 'mix' && isAdditionalDirection(mixId) ? getProgram(mixId) : undefined
  }

  /** Leads everybody to whoever shows the stage now. */
  function followPicture(): void {
    if (!shown || disposing) return
    clearTimeout(leaving)
    leaving = setTimeout(() => void changes.run(closeUnneeded).catch(onError), UNNEEDED_PAGE_MS).unref()
    if (routes.size + viewers.size === 0) {
      // What a stage of its own shows stands as it is; a program goes on without those who don't look.
      if (page?.picture === 'seen' && !hasOwnPicture(shown.record)) page.picture = 'old'
      return
    }
    const program = repeatedProgram()
    if (program) {
      if (page) page.picture = 'old'
      return lead(shown, program, undefined)
    }
    if (!page || page.picture === 'old') {
      waking ??= wake().catch(onError)
      return
    }
    lead(shown, page.compositor, neededOverlays?.revision)
    if (page.picture === 'seen') return
    page.picture = 'seen'
    void bringOverlays(page)
  }

  function lead({ name }: ShownView, compositor: PictureSource, overlayRevision: number | undefined): void {
    for (const { route } of routes.values()) route.follow({ compositor, overlayRevision })
    for (const viewer of viewers.values()) viewer.follow({ compositor, name })
  }

  /** Among 60 frames a second an encoder of 25 finds every picture of a film, among 30 it misses some. */
  function updateRate(): void {
    const wanted = [...routes.values()].some(({ fps }) => fps !== 30) ? 60 : 30
    if (wanted === rate) return
    rate = wanted
    page?.compositor.setFrameRate(rate)
    onEncodingRate(rate)
  }

  function attachNative(
    encoderId: string,
    consume: ConsumeFrame<FinalFrameMetadata>,
    { fps = 30 }: Partial<EncodedFrameWish> = {},
  ): Detach {
    if (!shown || disposing) throw new Error('STREAM_COMPOSITION_NOT_READY')
    const end = (): void => {
      if (routes.get(encoderId) !== own) return
      own.route.end()
      routes.delete(encoderId)
      followPicture()
      if (!disposing) updateRate()
    }
    routes.get(encoderId)?.route.end()
    const own = { fps, route: createEncoderRoute({ encoderId, consume, nextNumber: () => ++lastRoute }) }
    routes.set(encoderId, own)
    try {
      updateRate()
      followPicture()
    } catch (error) {
      end()
      throw error
    }
    return end
  }

  function needOverlays(needed: typeof neededOverlays): void {
    neededOverlays = needed
    followPicture()
  }

  /** Encoders go on with the old picture until one with the new overlays is there, and see the last overlay fade out. */
  async function paintOverlays(): Promise<void> {
    const overlays = getOverlays()
    if (!overlays || disposing) return
    const { revision } = overlays
    const layers = visibleOverlays(overlays)
    const before = neededOverlays
    const paint = ++lastPaint
    const isNewest = () => paint === lastPaint
    const fadeMs = 1000 * Math.max(...layers.map(({ transitionDuration }) => transitionDuration))
    try {
      needOverlays(layers.length > 0 ? { revision, fadeMs } : before)
      await waking
      await page?.compositor.paintOverlays(layers, { revision })
      if (layers.length === 0 && before) setTimeout(() => isNewest() && needOverlays(undefined), before.fadeMs).unref()
    } catch (error) {
      if (isNewest()) needOverlays(before)
      throw error
    }
  }

  async function dispose(): Promise<void> {
    clearTimeout(leaving)
    for (const { route } of routes.values()) route.end()
    routes.clear()
    await Promise.allSettled([...staged].map((view) => view.rollback()))
    await changes.whenEmpty()
    const last = page
    page = undefined
    shown = undefined
    await last?.compositor.dispose()
  }

  return Object.freeze({
    /** Resolves when it is known what the stage shows, though its page may still have to draw it. */
    begun,
    /** Resolves when there is a picture; the main program's, when nobody has chosen another. */
    ready,
    stage,
    commit,
    /** Names the shown picture; null before there is one. */
    frameReference: () =>
      shown ? Object.freeze({ sourceId, revision: shown.record.revision, materialId: shown.name.materialId }) : null,
    attach(id: string, target: Page, options?: PageConsumerOptions<FinalFrameMetadata>): Detach {
      if (!shown || disposing) throw new Error('STREAM_COMPOSITION_NOT_READY')
      viewers.get(id)?.end()
      const viewer = createViewerRoute(id, target, options)
      viewers.set(id, viewer)
      openPage()
      followPicture()
      return () => {
        viewer.end()
        if (viewers.get(id) === viewer) viewers.delete(id)
        followPicture()
      }
    },
    attachNative,
    paintOverlays,
    resumeConsumers: () => page?.compositor.resumeConsumers(),
    dispose: () => (disposing ??= dispose()),
    diagnostics: () => ({
      ready: shown !== undefined,
      mode: shown?.record.mode ?? null,
      closed: disposing !== undefined,
      compositor: page?.compositor.diagnostics() ?? null,
    }),
  })
}

export type StreamComposition = ReturnType<typeof createStreamComposition>
