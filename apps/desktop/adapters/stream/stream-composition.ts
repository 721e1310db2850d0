import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import { isAdditionalDirection, MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import type { OverlayState } from '#contracts/overlay/overlay-state.ts'
import type { PreparedProgram, ProgramCompositor, StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import { CUT } from '#contracts/scene/scene-event.ts'
import { streamFrameMaterialId } from '#contracts/stream/stream-frame-material-id.ts'
import type { StreamStageRecord, StreamSurface } from '#contracts/stream/stream-views.ts'
import { visibleOverlays } from '#domain/overlay/overlay-layers.ts'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import type { Page } from '#platform/shell.ts'
import type { CompositorFrameRate, PageCompositor } from '../compositor/page-compositor.ts'
import { createSignal } from '../compositor/signal.ts'
import { takeAtOnce } from '../compositor/take-at-once.ts'
import type { EncodedFrameWish } from '../encoder/video-encoder-host.ts'
import type { ConsumeFrame, Detach, PageConsumerOptions } from '../frame/frame-distribution.ts'
import type { DirectionProgram } from '../program-compositor/direction-program.ts'
import { createEncoderRoute, type EncoderRoute } from './encoder-route.ts'
import { finalProgramReference } from './final-program-reference.ts'
import { createViewerRoute, type ViewedPicture, type ViewerRoute } from './viewer-route.ts'

/** What draws a stage: a hidden page, or a program like those of the directions, which looks after its pages itself. */
export type StageCompositor = ProgramCompositor &
  Pick<PageCompositor, 'attach' | 'attachNative' | 'resumeConsumers'> &
  Partial<Pick<PageCompositor, 'lost'>> & { setFrameRate(framesPerSecond: number): number }

export interface StreamCompositionOptions {
  /** Makes what draws this stage. */
  readonly createCompositor: () => StageCompositor
  /** What lies over the stage's picture. */
  readonly getOverlays?: () => OverlayState | undefined
  readonly sourceId?: StreamSurface
  /** Hears how often the encoders want a picture. */
  readonly onEncodingRate?: (rate: CompositorFrameRate) => void
  /** A direction's program, whose frames can be shown and encoded as they are. */
  readonly getProgram?: (directionId: DirectionId) => Pick<DirectionProgram, 'attach' | 'attachNative'> | undefined
  readonly onError?: (error: unknown) => void
}

interface ShownView {
  readonly record: StreamStageRecord
  /** How its frames name what they show. */
  readonly name: ViewedPicture['name']
}

const MIRROR: StreamStageRecord = Object.freeze({
  mode: 'mirror',
  mixId: null,
  materialId: null,
  presentation: null,
  revision: 1,
  transition: null,
})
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
  let page: StageCompositor | undefined
  /** What the page shows; behind `shown` while it opens. */
  let drawn: ShownView | undefined
  /** The page while somebody gets its pictures. One that rests shows an old program: it is drawn anew before it is seen. */
  let awake: StageCompositor | undefined
  let waking: Promise<unknown> | undefined
  /** Frames without these overlays must not be encoded any more. */
  let neededOverlays: number | undefined
  /** How long the overlays shown last take to leave. */
  let fadeMs = 0
  let rate: CompositorFrameRate = 30
  let lastRoute = 0
  let lastPaint = 0
  let disposing: Promise<void> | undefined
  let leaving: NodeJS.Timeout | undefined

  function assertOpen(): void {
    if (disposing) throw new Error('STREAM_COMPOSITION_DISPOSED')
  }

  const visibleLayers = () => {
    const state = getOverlays()
    return state ? visibleOverlays(state) : []
  }

  /* ------------------------------------------------------------ the page */

  function openPage(): StageCompositor {
    if (page) return page
    const made = createCompositor()
    page = made
    if (rate !== 30) made.setFrameRate(rate)
    void made.lost?.then(() => renew(made))
    made.start().catch((error: unknown) => renew(made, error))
    return made
  }

  async function wake(): Promise<void> {
    const on = openPage()
    await changes.run(() => drawShown(on)).catch((error: unknown) => renew(on, error))
    waking = undefined
    if (on === page) awake = on
    followPicture()
    await bringOverlays(on)
  }

  /** Encoders wait for a picture with them: what a busy machine could not paint in time is painted again. */
  async function bringOverlays(on: StageCompositor): Promise<void> {
    if (on !== page) return
    await layOverlays(on).catch((error: unknown) => {
      onError(error)
      setTimeout(() => void bringOverlays(on), RENEWAL_PAUSE_MS).unref()
    })
  }

  function rest(): void {
    awake = undefined
    drawn = undefined
    closeLater()
  }

  /** What a stage of its own shows stands as it is; a program goes on. */
  function restUnseen(): void {
    if (routes.size + viewers.size === 0 && !(shown && hasOwnPicture(shown.record))) rest()
    else closeLater()
  }

  function closeLater(): void {
    clearTimeout(leaving)
    leaving = setTimeout(() => void changes.run(closeUnneeded).catch(onError), UNNEEDED_PAGE_MS).unref()
  }

  /** Whoever opens the workspace again brings it back. With overlays up it stays, or they would be missing at first. */
  async function closeUnneeded(): Promise<void> {
    if (!page || neededOverlays !== undefined || awake || waking || disposing) return
    if (viewers.size === 0) return dropPage(page)
    // It stays at hand for the next take, but mixes no old program for nobody.
    await takeAtOnce(page, await page.prepare({ presentation: null, materialId: null, metadata: { sceneRevision: 0 } }))
  }

  async function layOverlays(on: StageCompositor): Promise<void> {
    const overlays = getOverlays()
    if (overlays) await on.paintOverlays(visibleOverlays(overlays), { revision: overlays.revision })
  }

  function dropPage(dropped: StageCompositor): void {
    if (page !== dropped) return
    page = undefined
    drawn = undefined
    for (const { route } of routes.values()) route.forget(dropped)
    dropped.dispose().catch(onError)
  }

  /** A page that ended or could not draw is replaced for as long as somebody needs it. */
  async function renew(lost: StageCompositor, error?: unknown): Promise<void> {
    if (page !== lost || disposing) return
    if (error !== undefined) {
      onError(error)
      await new Promise((resolve) => setTimeout(resolve, RENEWAL_PAUSE_MS).unref())
    }
    dropPage(lost)
    if (disposing) return
    if (viewers.size > 0) openPage()
    followPicture()
  }

  function prepare(on: StageCompositor, { record, name: { materialId, sceneRevision } }: ShownView): Promise<PreparedProgram> {
    const { mode, presentation } = record
    return on.prepare({
      materialId,
      presentation: mode === 'mirror' ? finalProgramReference() : presentation,
      metadata: { sceneRevision, streamMode: mode },
    })
  }

  /** Brings a page that nobody sees yet to what the stage shows. */
  async function drawShown(on: StageCompositor): Promise<void> {
    const view = shown
    if (on !== page || !view || view === drawn) return
    await takeAtOnce(on, await prepare(on, view))
    drawn = view
  }

  async function stageFrame(on: StageCompositor, next: ShownView): Promise<StagedFrameCommit> {
    let prepared: PreparedProgram | undefined
    try {
      await layOverlays(on)
      prepared = await prepare(on, next)
      return await on.stageCommit(prepared, { transition: next.record.transition ?? CUT })
    } catch (error) {
      if (prepared) await on.discard(prepared).catch(() => undefined)
      if (!drawn) dropPage(on)
      throw error
    }
  }

  /* ------------------------------------------------------------ the stage */

  const hasOwnPicture = ({ mode, presentation }: StreamStageRecord) => mode === 'custom' && presentation !== null

  async function begin(record: StreamStageRecord): Promise<StagedFrameCommit> {
    assertOpen()
    const next: ShownView = { record, name: { sceneRevision: record.revision, materialId: streamFrameMaterialId(record) } }
    const on = page || hasOwnPicture(record) ? openPage() : undefined
    const frame = on && (await stageFrame(on, next))
    if (disposing) await frame?.rollback()
    assertOpen()
    return createStagedView(next, on, frame)
  }

  function createStagedView(
    next: ShownView,
    on: StageCompositor | undefined,
    frame: StagedFrameCommit | undefined,
  ): StagedFrameCommit {
    const done = createSignal()
    let isCommitted = false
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
        if (disposing || isCommitted) throw new Error('STREAM_COMPOSITION_CANCELLED')
        frame?.assertReady()
      },
      commit<Result>(commitState?: () => Result) {
        view.assertReady()
        const committed = frame ? frame.commit(commitState) : { token: '0', result: commitState?.() as Result }
        isCommitted = true
        shown = next
        if (frame) {
          drawn = next
          awake = on
        }
        followPicture()
        restUnseen()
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
    assertOpen()
    return true
  }

  /* ------------------------------------------------------------ encoders */

  /** The program that this stage shows unchanged. */
  function repeatedProgram(): ReturnType<typeof getProgram> {
    const { mode, mixId, transition } = shown?.record ?? MIRROR
    const isUnchanged = neededOverlays === undefined && visibleLayers().length === 0 && (transition ?? CUT).type === CUT.type
    if (!isUnchanged) return undefined
    if (mode === 'mirror') return getProgram(MAIN_DIRECTION_ID)
    return mode === 'mix' && isAdditionalDirection(mixId) ? getProgram(mixId) : undefined
  }

  function followPicture(): void {
    if (!shown || routes.size + viewers.size === 0 || disposing) return
    const program = repeatedProgram()
    if (program) rest()
    else if (!awake || awake !== page) {
      waking ??= wake().catch(onError)
      return
    }
    const compositor = program ?? awake
    if (!compositor) return
    for (const { route } of routes.values()) route.follow({ compositor, overlayRevision: program ? undefined : neededOverlays })
    for (const viewer of viewers.values()) viewer.follow({ compositor, name: shown.name })
  }

  /** Among 60 frames a second an encoder of 25 finds every picture of a film, among 30 it misses some. */
  function updateRate(): void {
    const wanted = [...routes.values()].some(({ fps }) => fps !== 30) ? 60 : 30
    if (wanted === rate) return
    rate = wanted
    page?.setFrameRate(rate)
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
      restUnseen()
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

  function forgetOverlays(): void {
    neededOverlays = undefined
    followPicture()
    restUnseen()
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
    if (layers.length > 0) neededOverlays = revision
    try {
      followPicture()
      await waking
      await page?.paintOverlays(layers, { revision })
      if (layers.length > 0) fadeMs = 1000 * Math.max(...layers.map(({ transitionDuration }) => transitionDuration))
      else if (neededOverlays !== undefined) setTimeout(() => isNewest() && forgetOverlays(), fadeMs).unref()
    } catch (error) {
      if (isNewest()) neededOverlays = before
      throw error
    } finally {
      if (isNewest()) followPicture()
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
    await last?.dispose()
  }

  return Object.freeze({
    /** Resolves when it is known what the stage shows, though its page may still have to draw it. */
    begun,
    /** Resolves when there is a picture; the main program's, when nobody has chosen another. */
    ready,
    stage,
    commit,
    /** Names the shown picture; null before there is one. */
    frameReference: (): {
      readonly sourceId: StreamSurface
      readonly revision: number
      readonly materialId: string | null
    } | null => (shown ? Object.freeze({ sourceId, revision: shown.record.revision, materialId: shown.name.materialId }) : null),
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
        restUnseen()
      }
    },
    attachNative,
    paintOverlays,
    resumeConsumers: () => page?.resumeConsumers(),
    dispose: () => (disposing ??= dispose()),
    diagnostics: () => ({
      ready: shown !== undefined,
      mode: shown?.record.mode ?? null,
      closed: disposing !== undefined,
      compositor: page?.diagnostics() ?? null,
    }),
  })
}

export type StreamComposition = ReturnType<typeof createStreamComposition>
