import { codedError } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { ProgramFrameOrigin } from '#contracts/frame/final-frame-metadata.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { PreparedProgram, ProgramRequest, StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import { CUT, SCENE_SUPERSEDED, type SceneTransition } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import type { OutputView } from '#native/output-view/index.ts'
import type { ProgramCore } from '#native/program-compositor/index.ts'
import type { SharedTextures } from '#platform/shell.ts'
import type { PageCompositor } from '../compositor/page-compositor.ts'
import { createSignal } from '../compositor/signal.ts'
import type { StagedFrame } from '../frame/frame-distribution.ts'
import type { WaitForConsumption } from '../frame/gpu-consumption-acks.ts'
import { safeReport, type ReportError } from '../frame/safe-report.ts'
import { createAssetHosts, type AssetHostKind } from './asset-hosts.ts'
import type { DirectionProgram, PictureSize } from './direction-program.ts'
import { createProgramFrames, type ReadyFrame } from './program-frames.ts'
import { createProgramOverlays } from './program-overlays.ts'
import { rasterOnPage, type Raster } from './raster.ts'

export interface NativeProgramCompositorOptions {
  readonly core: ProgramCore
  readonly view: Pick<OutputView, 'acquireFrameProviderSharedTexture'>
  readonly createRelay: () => FrameRelay
  readonly createAssetCompositor: (kind: AssetHostKind) => PageCompositor
  readonly createBlackProvider: (width: number, height: number) => FrameProviderHandle
  /** Where a film or a slide show has its pictures. */
  readonly getNativeProvider: (sourceId: string, presentation: MaterialPresentation) => Promise<FrameProviderHandle | undefined>
  /** Keeps a film or a slide show running while it is shown. */
  readonly retainNativeSource: (sourceId: string) => Promise<ResourceLease>
  readonly sharedTexture: SharedTextures | undefined
  readonly waitForConsumption: WaitForConsumption
  readonly onError?: ReportError
  readonly width?: number
  readonly height?: number
  readonly fps?: number
  readonly timeoutMs?: number
  /** Pages opened ahead of their first use. */
  readonly prewarmAssetHosts?: number
  /** Whether overlays are expected, so that their page is opened ahead too. */
  readonly overlaysEnabled?: boolean
}

type EntryStatus = 'warm' | 'prepared' | 'committing' | 'active' | 'retired' | 'rejected'

/** One prepared program picture. */
interface Entry {
  readonly id: number
  readonly materialId: string | null
  presentation: MaterialPresentation | null
  metadata: ProgramFrameOrigin
  readonly size: PictureSize
  transform: Readonly<Record<string, unknown>>
  handle: FrameProviderHandle
  status: EntryStatus
  /** Of the preparation that made it; null when no command can supersede it. */
  epoch: number | null
  raster?: Raster
  lease?: ResourceLease
  transition: SceneTransition
  frameToken: number
  ready?: ReadyFrame
  wake: () => void
  /** When its staged commit has shown it, or ended. */
  published: ReturnType<typeof createSignal>
  closing?: Promise<void>
}

interface Preparation {
  readonly epoch: number | null
  readonly size: PictureSize
  readonly optional: boolean
}

interface WarmCandidate {
  readonly key: string
  readonly entry: Entry
}

/** Besides the one on air: the next picture, and one that is being prepared ahead. */
const MOST_WAITING = 2
const PREWARMED: readonly string[] = ['image', 'pdf', 'image-folder', 'pptx-static']
const STRETCHED = Object.freeze({ fit: 'stretch' })
const LOOK_MS = 5

/** The code says all: what an operator reads is made where the take failed. */
const failure = (code: string, message = code) => codedError(code, message)

function nativeSourceOf(presentation: MaterialPresentation): string | undefined {
  const source = ownField(presentation, presentation.kind === 'pptx' ? 'captureId' : 'nativeSourceId')
  return typeof source === 'string' && source !== '' ? source : undefined
}

function transformOf({ settings, ...presentation }: MaterialPresentation): Readonly<Record<string, unknown>> {
  return { ...settings, fit: ownField(presentation, 'fit') ?? settings?.['fit'] ?? 'contain' }
}

/**
 * The program of one direction. The core paints it on threads of its own; here it is decided what it paints. Films go to it
 * directly, everything else is drawn by hidden pages. What is on air stays until the next picture can really be shown.
 */
export function createNativeProgramCompositor({
  core,
  view,
  createRelay,
  createAssetCompositor,
  createBlackProvider,
  getNativeProvider,
  retainNativeSource,
  sharedTexture,
  waitForConsumption,
  onError = () => {},
  width = 1920,
  height = 1080,
  fps = 60,
  timeoutMs = 15_000,
  prewarmAssetHosts = 0,
  overlaysEnabled = true,
}: NativeProgramCompositorOptions): DirectionProgram {
  const report = safeReport(onError)
  const boundary = createOperationBoundary({ timeoutMs, onError: (error) => report(error, { operation: 'late-release' }) })
  let canvas: PictureSize = { width, height }
  let frameRate = fps
  let black: FrameProviderHandle | undefined

  const entries = new Map<number, Entry>()
  let lastEntry = 0
  let lastToken = 0
  let active: Entry | undefined
  /** What the core was last started with. */
  let configured: Entry | undefined
  const staged = new Set<StagedFrameCommit>()
  let stageTurn: Promise<unknown> = Promise.resolve()

  let epoch = 0
  let superseded: unknown = failure(SCENE_SUPERSEDED, 'Подготовка Program заменена новой командой.')
  let warm: WarmCandidate | undefined
  let warming: { readonly key: string; readonly job: Promise<boolean> } | undefined
  let warmGeneration = 0
  let warmTurn: Promise<unknown> = Promise.resolve()

  let starting: Promise<true> | undefined
  let disposing: Promise<void> | undefined
  let closed = false

  const assertOpen = () => {
    if (closed) throw failure('NATIVE_PROGRAM_CLOSED')
  }
  /** Pages and their relays are looked after to the very end, when nothing is prepared any more. */
  const housekeeping = createOperationBoundary({ timeoutMs })
  const limited = <Result>(code: string, step: () => Promise<Result>): Promise<Result> =>
    housekeeping.run(step, { code, message: code })

  const hosts = createAssetHosts({ create: createAssetCompositor, limited, report })
  const frames = createProgramFrames<Entry>({
    core,
    view,
    createRelay,
    sharedTexture,
    waitForConsumption,
    isStaging: () => configured?.status === 'committing',
    isAwaited: ({ status, closing }) => status === 'committing' && !closing,
    isOnAir: (entry) => entry === active,
    onReady(entry, frame) {
      if (entry.ready) frames.release(entry.ready)
      entry.ready = frame
      entry.wake()
    },
    report,
  })
  const overlays = createProgramOverlays({
    createPage: () => createAssetCompositor({ ...canvas, transparent: true }),
    createRelay,
    limited,
    async whenCalm() {
      await start()
      if (configured?.status === 'committing') await configured.published.given
      assertOpen()
    },
    changed() {
      whenPublished()
        .then(() => configured && !closed && configure(configured))
        .catch((error: unknown) => report(error, { operation: 'overlay-change' }))
    },
    report,
  })

  /* ------------------------------------------------------------ the core */

  const blackEntry = (): Entry => ({
    id: 0,
    materialId: null,
    presentation: null,
    metadata: { sceneRevision: 0 },
    size: canvas,
    transform: STRETCHED,
    handle: (black ??= createBlackProvider(canvas.width, canvas.height)),
    status: 'warm',
    epoch: null,
    transition: CUT,
    frameToken: 0,
    wake: () => {},
    published: createSignal(),
  })

  /** Starts the core on an entry. What is on air already, and black, shows at once; a staged one waits for its take. */
  function configure(entry: Entry): void {
    const token = ++lastToken
    const { materialId, metadata, size, transition } = entry
    frames.configure(token, entry, {
      ...deepCopy(metadata),
      kind: 'final-frame',
      token: String(token),
      materialId,
      overlayRevision: overlays.revision(),
      frameSize: size,
    })
    const { ok, message } = core.start(
      entry.raster?.handle ?? entry.handle,
      overlays.handle(),
      size.width,
      size.height,
      frameRate,
      {
        transform: entry.transform,
        frameToken: token,
        transactionId: entry.id,
        transitionId: entry.status === 'committing' ? transition.type : 'cut',
        durationMs: entry.status === 'committing' ? transition.durationMs : 0,
        deferTransition: entry.status === 'committing',
        liveOverlay: overlays.isLive(),
      },
    )
    if (!ok) throw failure('NATIVE_COMPOSITION_FAILED', message ?? 'NATIVE_COMPOSITION_FAILED')
    entry.frameToken = token
    configured = entry
    if (entry.status === 'active' || entry.status === 'warm') core.accept(token)
  }

  async function waitForCore(limitMs: number, code: string, isDone: () => boolean): Promise<void> {
    for (const deadline = performance.now() + limitMs; !isDone();) {
      if (performance.now() > deadline) throw failure(code)
      await new Promise((resolve) => setTimeout(resolve, LOOK_MS))
    }
  }

  async function open(): Promise<true> {
    assertOpen()
    configure(blackEntry())
    frames.start()
    await waitForCore(timeoutMs, 'NATIVE_PROGRAM_WARM_TIMEOUT', () => {
      assertOpen()
      return core.getFrame().ok
    })
    core.accept(lastToken)
    await Promise.all([
      hosts.warmUp({ ...canvas, transparent: false }, prewarmAssetHosts),
      overlaysEnabled ? overlays.warmUp() : undefined,
    ])
    return true
  }

  /** A first start that failed, on a machine that was busy, must not cost the direction its program. */
  function start(): Promise<true> {
    const own = (starting ??= open())
    own.catch(() => {
      if (starting === own && !closed) starting = undefined
    })
    return own
  }

  /* ------------------------------------------------------------ preparing */

  function assertWanted({ epoch: own }: Pick<Preparation, 'epoch'>): void {
    if (own !== null && own !== epoch) throw superseded
    assertOpen()
  }

  const stepOf =
    ({ epoch: own }: Pick<Preparation, 'epoch'>) =>
    <Result>(code: string, work: () => Promise<Result>, onLateValue?: (value: Result) => unknown, message = code) =>
      boundary.run(work, { code, message, preemptible: own !== null, ...(onLateValue && { onLateValue }) })

  function closeEntry(entry: Entry, { failed = false } = {}): Promise<void> {
    entry.closing ??= (async () => {
      entries.delete(entry.id)
      if (entry.ready) frames.release(entry.ready)
      delete entry.ready
      entry.wake()
      try {
        await entry.lease?.release()
      } finally {
        await entry.raster?.close({ failed })
      }
    })()
    return entry.closing
  }

  const closeLater = (entry: Entry, operation: string, how?: { failed: boolean }) =>
    closeEntry(entry, how).catch((error: unknown) => report(error, { operation }))

  async function feed(entry: Entry, presentation: MaterialPresentation, preparation: Preparation): Promise<void> {
    const step = stepOf(preparation)
    const sourceId = nativeSourceOf(presentation)
    if (sourceId !== undefined) {
      const release = (lease: ResourceLease) => lease.release()
      entry.lease = await step(
        'NATIVE_PROGRAM_RETAIN_TIMEOUT',
        () => retainNativeSource(sourceId),
        release,
        'Источник Program не подтвердил удержание ресурса.',
      )
      assertWanted(preparation)
      const provider = await step(
        'NATIVE_PROGRAM_PROVIDER_TIMEOUT',
        () => getNativeProvider(sourceId, presentation),
        undefined,
        'Источник Program не предоставил готовую поверхность.',
      )
      assertWanted(preparation)
      if (provider === undefined) throw failure('NATIVE_PROGRAM_SOURCE_PROVIDER_MISSING')
      entry.handle = provider
      entry.transform = transformOf(presentation)
      return
    }
    entry.raster = await rasterOnPage(
      { hosts, createRelay, step },
      {
        ...preparation.size,
        transparent: false,
        token: `asset-${entry.id}`,
        materialId: entry.materialId,
        presentation,
        optional: preparation.optional,
      },
    )
    void entry.raster.lost.then(() => renew(entry))
  }

  async function prepareEntry(request: ProgramRequest, preparation: Preparation): Promise<Entry> {
    assertWanted(preparation)
    await stepOf(preparation)('NATIVE_PROGRAM_START_TIMEOUT', start)
    assertWanted(preparation)
    if ([...entries.values()].filter((entry) => entry !== active).length >= MOST_WAITING) throw failure('COMPOSITION_STAGE_LIMIT')
    const { materialId, presentation, metadata } = deepCopy(request)
    const entry: Entry = {
      ...blackEntry(),
      id: ++lastEntry,
      materialId,
      presentation,
      metadata,
      size: preparation.size,
      status: 'prepared',
      epoch: preparation.epoch,
    }
    entries.set(entry.id, entry)
    try {
      if (presentation) await feed(entry, presentation, preparation)
      assertWanted(preparation)
      return entry
    } catch (error) {
      const release = closeLater(entry, 'rejected-entry-release', { failed: true })
      // Whoever was superseded has been replaced already: nobody waits for what he leaves behind.
      if (error !== superseded) await release
      throw error
    }
  }

  const prepared = ({ id, materialId }: Entry): PreparedProgram => Object.freeze({ token: String(id), materialId })
  const current = (): Preparation => ({ epoch, size: canvas, optional: false })

  /* ------------------------------------------------------------ preparing ahead */

  function warmKey({ presentation, materialId, metadata }: ProgramRequest): string {
    const { surfaceId: _, ...look } = (presentation ?? {}) as Record<string, unknown>
    const own = presentation?.kind === 'image-folder' ? { ...look, url: null } : look
    return JSON.stringify([canvas.width, canvas.height, metadata.projectSession ?? null, materialId, own])
  }

  function dropWarm(): void {
    warmGeneration++
    if (warm) void closeLater(warm.entry, 'warm-release')
    warm = undefined
  }

  async function warmUp(key: string, request: ProgramRequest, own: number): Promise<boolean> {
    if (closed || own !== warmGeneration) return false
    if (warm) await closeEntry(warm.entry)
    warm = undefined
    if (!request.presentation || !PREWARMED.includes(request.presentation.kind)) return false
    try {
      const entry = await prepareEntry(request, { epoch: null, size: canvas, optional: true })
      if (closed || own !== warmGeneration) {
        await closeEntry(entry)
        return false
      }
      warm = { key, entry }
      return true
    } catch (error) {
      const code = ownField(error, 'code')
      if (code === 'COMPOSITION_STAGE_LIMIT' || code === 'NATIVE_PROGRAM_ASSET_LIMIT') return false
      throw error
    }
  }

  function prewarm(request: ProgramRequest): Promise<boolean> {
    const key = warmKey(request)
    if (warm?.key === key) return Promise.resolve(true)
    if (warming?.key === key) return warming.job
    const own = ++warmGeneration
    const job = warmTurn.then(() => warmUp(key, request, own))
    warmTurn = job.catch(() => undefined)
    const mine = { key, job }
    warming = mine
    void warmTurn.then(() => {
      if (warming === mine) warming = undefined
    })
    return job
  }

  async function prepare(request: ProgramRequest): Promise<PreparedProgram> {
    const preparation = current()
    const key = warmKey(request)
    if (warming?.key === key) {
      const { job } = warming
      await stepOf(preparation)('NATIVE_PROGRAM_WARM_TIMEOUT', () => job.catch(() => false))
      assertWanted(preparation)
    }
    const ahead = warm?.key === key ? warm.entry : undefined
    if (ahead && !ahead.closing) {
      warm = undefined
      warmGeneration++
      ahead.metadata = deepCopy(request.metadata)
      ahead.epoch = preparation.epoch
      return prepared(ahead)
    }
    dropWarm()
    return prepared(await prepareEntry(request, preparation))
  }

  /* ------------------------------------------------------------ taking */

  async function firstFrame(entry: Entry): Promise<ReadyFrame> {
    const woken = createSignal()
    entry.wake = woken.give
    if (!entry.ready) await stepOf(entry)('NATIVE_PROGRAM_FRAME_TIMEOUT', () => woken.given)
    assertOpen()
    const { ready } = entry
    if (!ready) throw failure('NATIVE_PROGRAM_FRAME_STALE')
    delete entry.ready
    return ready
  }

  async function stage(entry: Entry, transition: SceneTransition, ended: () => void): Promise<StagedFrameCommit> {
    const previous = active
    let held: { readonly frame: ReadyFrame; readonly picture: StagedFrame } | undefined
    let isCommitted = false
    let ending: Promise<unknown> | undefined
    const done = createSignal()

    /** Takes a frame for the take, instead of an older one. */
    function hold(frame: ReadyFrame): void {
      const picture = frames.stage(frame)
      if (!picture) {
        core.releaseReservation(frame.pixels)
        throw failure('NATIVE_PROGRAM_IMPORT_FAILED')
      }
      letGo()
      held = { frame, picture }
    }

    function letGo(): void {
      held?.picture.discard()
      if (held) core.releaseReservation(held.frame.pixels)
      held = undefined
    }

    function end(): void {
      staged.delete(commit)
      entry.published.give()
      done.give()
      ended()
    }

    function assertReady(): NonNullable<typeof held> {
      if (closed || ending || isCommitted || !held || configured !== entry) throw failure('NATIVE_PROGRAM_FRAME_STALE')
      const { ready } = entry
      if (ready && ready.metadata.token === held.frame.metadata.token) {
        delete entry.ready
        hold(ready)
      }
      if (held.frame.metadata.token !== String(entry.frameToken)) throw failure('NATIVE_PROGRAM_FRAME_STALE')
      return held
    }

    const commit: StagedFrameCommit = Object.freeze({
      done: done.given,
      assertReady: () => void assertReady(),
      commit<Result>(commitState: () => Result = () => undefined as Result) {
        const { frame, picture } = assertReady()
        const result = commitState()
        if (typeof ownField(result, 'then') === 'function' || result instanceof Promise)
          throw failure('NATIVE_PROGRAM_ASYNC_COMMIT')
        isCommitted = true
        active = entry
        entry.status = 'active'
        if (entry.ready) frames.release(entry.ready)
        delete entry.ready
        if (previous && previous !== entry) previous.status = 'retired'
        const isTimed = transition.type !== 'cut' && transition.durationMs > 0
        if (isTimed && core.acceptTransition(entry.frameToken, frame.pixels)) {
          picture.discard()
        } else {
          const generation = core.accept(entry.frameToken, frame.pixels)
          picture.commit()
          frames.shown(frame.metadata, generation)
          core.begin()
        }
        core.releaseReservation(frame.pixels)
        held = undefined
        frames.trim()
        entry.published.give()
        return { token: String(entry.id), result }
      },
      finalize: () => (ending ??= isCommitted ? finish() : Promise.reject(failure('NATIVE_PROGRAM_UNCOMMITTED'))),
      rollback: () => (ending ??= isCommitted ? finish() : takeBack()),
    })

    async function finish(): Promise<void> {
      try {
        if (transition.type !== 'cut' && transition.durationMs > 0)
          await waitForCore(
            transition.durationMs + timeoutMs,
            'NATIVE_PROGRAM_TRANSITION_TIMEOUT',
            () => closed || !core.diagnostics().transitionActive,
          )
      } finally {
        const release = previous && previous !== entry ? closeEntry(previous) : undefined
        end()
        await release
      }
    }

    async function takeBack(): Promise<void> {
      try {
        letGo()
        entry.status = 'rejected'
        if (!closed) configure(active ?? blackEntry())
      } finally {
        const release = closeEntry(entry)
        end()
        await release
      }
    }

    staged.add(commit)
    try {
      entry.status = 'committing'
      entry.transition = transition
      entry.published = createSignal()
      configure(entry)
      hold(await firstFrame(entry))
      return commit
    } catch (error) {
      const cleared = commit.rollback().catch((problem: unknown) => report(problem, { operation: 'cancelled-frame-release' }))
      if (error !== superseded) await cleared
      throw error
    }
  }

  async function stageEntry(token: string, transition: SceneTransition): Promise<StagedFrameCommit> {
    let ended = () => {}
    const turn = stageTurn
    stageTurn = new Promise<void>((resolve) => (ended = resolve))
    await turn
    try {
      const entry = entries.get(Number(token))
      if (closed || entry?.status !== 'prepared') throw failure('NATIVE_PROGRAM_CANDIDATE_STALE')
      if (entry.epoch !== null && entry.epoch !== epoch) {
        void closeLater(entry, 'stale-entry-release')
        throw superseded
      }
      return await stage(entry, transition, ended)
    } catch (error) {
      ended()
      throw error
    }
  }

  const stageCommit: DirectionProgram['stageCommit'] = ({ token }, { transition = CUT } = {}) => stageEntry(token, transition)

  /** The page behind the picture on air ended. Its last picture stays until another page has drawn it anew. */
  async function renew(entry: Entry): Promise<void> {
    if (closed || entry !== active || entry.closing) return
    try {
      const { presentation, materialId, metadata, size } = entry
      const next = await prepareEntry({ presentation, materialId, metadata }, { epoch: null, size, optional: false })
      if (active !== entry) return await closeEntry(next)
      const commit = await stageEntry(String(next.id), CUT)
      if (active !== entry) {
        await commit.rollback()
        return
      }
      commit.commit()
      await commit.finalize()
    } catch (error) {
      report(error, { operation: 'asset-renewal' })
    }
  }

  /* ------------------------------------------------------------ changes of what is on air */

  /** While a take is on its way the core belongs to it. */
  async function whenPublished(): Promise<void> {
    if (configured?.status === 'committing') await configured.published.given
  }

  async function resize(size: PictureSize, beforeCommit: () => Promise<unknown> = async () => {}): Promise<void> {
    if (size.width === canvas.width && size.height === canvas.height) return
    await start()
    dropWarm()
    const { presentation = null, materialId = null, metadata = { sceneRevision: 0 } } = active ?? {}
    const entry = await prepareEntry({ presentation, materialId, metadata }, { epoch: null, size, optional: false })
    const commit = await stageEntry(String(entry.id), CUT)
    try {
      await beforeCommit()
      commit.commit(() => {
        canvas = size
      })
    } catch (error) {
      await commit.rollback()
      throw error
    }
    await commit.finalize().catch((error: unknown) => report(error, { operation: 'resolution-release' }))
    await hosts.keepSize(size)
  }

  async function previewMaterial({ materialId, settings }: Parameters<DirectionProgram['previewMaterial']>[0]): Promise<boolean> {
    await whenPublished()
    const entry = active
    if (!entry?.presentation || entry.materialId !== materialId || closed) return false
    entry.presentation = { ...entry.presentation, settings: { ...entry.presentation.settings, ...settings } }
    if (entry.raster) return entry.raster.host.page.previewMaterial({ materialId, settings })
    entry.transform = { ...entry.transform, ...settings }
    configure(entry)
    return true
  }

  function setFrameRate(wanted: number): number {
    if (wanted !== 30 && wanted !== 60)
      throw failure('COMPOSITION_FRAME_RATE_INVALID', 'Частота кадров композитора должна быть 30 или 60.')
    if (wanted === frameRate) return wanted
    frameRate = wanted
    whenPublished()
      .then(() => configured && !closed && configure(configured))
      .catch((error: unknown) => report(error, { operation: 'deferred-frame-rate' }))
    return wanted
  }

  async function dispose(): Promise<void> {
    closed = true
    boundary.dispose(failure('NATIVE_PROGRAM_CLOSED'))
    warmGeneration++
    for (const entry of entries.values()) entry.wake()
    await starting?.catch(() => undefined)
    await Promise.allSettled([...staged].map((commit) => commit.rollback()))
    await Promise.allSettled([warmTurn])
    await frames.dispose()
    await core.stopAsync()
    const outcomes = await Promise.allSettled([...entries.values()].map((entry) => closeEntry(entry, { failed: true })))
    await overlays.dispose().catch((error: unknown) => report(error, { operation: 'overlay-dispose' }))
    await hosts.dispose()
    for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason
  }

  return Object.freeze({
    frameProvider: core.getCommittedHandle(),
    start,
    prepare,
    prewarm,
    cancelPreparation(error: unknown = superseded) {
      epoch++
      superseded = error
      boundary.cancelPending(error, { preemptibleOnly: true })
    },
    stageCommit,
    async discard({ token }) {
      const entry = entries.get(Number(token))
      if (!entry) return
      if (entry === active || entry.status === 'committing') throw failure('NATIVE_PROGRAM_ACTIVE_DISCARD')
      await closeEntry(entry)
    },
    async paintOverlays(layers: readonly OverlayLayer[], { revision }) {
      if (revision === overlays.revision()) return true
      return overlays.paint(layers, revision)
    },
    setCover: overlays.setCover,
    prewarmOverlays: async (layers: readonly OverlayLayer[]) => {
      if (!overlaysEnabled || closed) return false
      await start()
      return overlays.prewarm(layers)
    },
    previewMaterial,
    resize,
    attach: frames.attach,
    attachNative: frames.attachNative,
    resumeConsumers: frames.resume,
    sampleCommittedFrame: frames.sample,
    setFrameRate,
    diagnostics: () => ({
      native: true,
      gpuInitialized: starting !== undefined,
      frameRate,
      overlayRevision: overlays.revision(),
      activeToken: active ? String(active.id) : null,
      compositions: entries.size,
      assetHostsCreated: hosts.made(),
      assetHosts: hosts.diagnostics(),
      ...frames.diagnostics(),
      nativeCore: core.diagnostics(),
      closed,
    }),
    dispose: () => (disposing ??= dispose()),
  } satisfies DirectionProgram & Record<string, unknown>)
}
