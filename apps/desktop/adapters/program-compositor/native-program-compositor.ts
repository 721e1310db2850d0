import { codedError } from '#contracts/core/coded-error.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import { CUT } from '#contracts/scene/scene-event.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import type { FrameRelay } from '#native/frame-relay/index.ts'
import type { OutputView } from '#native/output-view/index.ts'
import type { ProgramCore } from '#native/program-compositor/index.ts'
import type { SharedTextures } from '#platform/shell.ts'
import type { PageCompositor } from '../compositor/page-compositor.ts'
import type { WaitForConsumption } from '../frame/gpu-consumption-acks.ts'
import { safeReport, type ReportError } from '../frame/safe-report.ts'
import { createAssetHosts, type AssetHostKind, type Limited } from './asset-hosts.ts'
import { createConfiguredCore } from './configured-core.ts'
import type { DirectionProgram, PictureSize } from './direction-program.ts'
import type { NativeSources } from './native-picture.ts'
import { createPreparationIntents, type PreparationIntent } from './preparation-intents.ts'
import { createEntry, type ProgramEntry } from './program-entry.ts'
import { createProgramFrames } from './program-frames.ts'
import { createProgramOverlays } from './program-overlays.ts'
import { WHOLE_CANVAS, type ProgramPicture } from './program-picture.ts'
import { createProgramPictures } from './program-pictures.ts'
import { createProgramPreparation } from './program-preparation.ts'
import { createProgramStaging } from './program-staging.ts'
import type { StillPictures } from './still-picture.ts'
import { waitForCore } from './wait-for-core.ts'

export interface NativeProgramCompositorOptions extends NativeSources, StillPictures {
  /** The first one mixes the program, further ones what needs more than one picture. */
  readonly createCore: () => ProgramCore
  readonly view: Pick<OutputView, 'acquireFrameProviderSharedTexture'>
  readonly createRelay: () => FrameRelay
  readonly createAssetCompositor: (kind: AssetHostKind) => PageCompositor
  readonly createBlackProvider: (width: number, height: number) => FrameProviderHandle
  readonly sharedTexture: SharedTextures | undefined
  readonly waitForConsumption: WaitForConsumption
  readonly onError?: ReportError
  readonly width?: number
  readonly height?: number
  readonly fps?: number
  readonly timeoutMs?: number
  /** Pages kept open ahead of their use. */
  readonly prewarmAssetHosts?: number
  /** Whether overlays are expected, so that their page is opened ahead too. */
  readonly overlaysEnabled?: boolean
}

const RENEWAL_PAUSE_MS = 1000

const closedError = () => codedError('NATIVE_PROGRAM_CLOSED', 'NATIVE_PROGRAM_CLOSED')

/**
 * The program of one direction. The core paints it on threads of its own; here it is decided what it paints. What is on air
 * stays until the next picture can really be shown.
 */
export function createNativeProgramCompositor({
  createCore,
  view,
  createRelay,
  createAssetCompositor,
  createBlackProvider,
  getNativeProvider,
  retainNativeSource,
  stillFileOf,
  openStill,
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
  const core = createCore()
  const report = safeReport(onError)
  const reportAs = (operation: string) => (error: unknown) => report(error, { operation })
  const intents = createPreparationIntents({ timeoutMs, report })
  /** Pages and overlays are looked after to the very end, when nothing is prepared any more. */
  const housekeeping = createOperationBoundary({ timeoutMs })
  const limited: Limited = (code, step) => housekeeping.run(step, { code, message: code })

  let canvas: PictureSize = { width, height }
  let black: FrameProviderHandle | undefined
  let opening: Promise<void> | undefined
  let isWarm = false
  let disposing: Promise<void> | undefined
  let closed = false

  const hosts = createAssetHosts({ create: createAssetCompositor, limited, report })
  const frames = createProgramFrames<ProgramEntry>({
    core,
    view,
    createRelay,
    sharedTexture,
    waitForConsumption,
    awaited() {
      const entry = configured.configured()
      return entry?.status === 'committing' && !entry.closing ? entry : undefined
    },
    isOnAir: (entry) => entry === staging.active(),
    onReady(entry, frame) {
      if (entry.ready) core.releaseReservation(entry.ready.pixels)
      entry.ready = frame
      entry.wake()
    },
    report,
  })
  const overlays = createProgramOverlays({
    createPage: () => createAssetCompositor({ ...canvas, transparent: true }),
    createRelay,
    blackProvider: () => blackProvider(),
    limited,
    async whenCalm() {
      await open()
      await configured.whenFree()
      if (closed) throw closedError()
    },
    changed: () => refresh('overlay-change'),
    report,
  })
  const configured = createConfiguredCore({ core, frames, overlays, frameRate: fps })
  const makePicture = createProgramPictures({
    hosts,
    createRelay,
    createCore,
    getNativeProvider,
    retainNativeSource,
    stillFileOf,
    openStill,
    timeoutMs,
    report,
  })
  const staging = createProgramStaging({
    core,
    configured,
    frames,
    black: createBlack,
    close: (entry) => preparation.close(entry),
    onTaken: (entry) => entry.picture.whenLost?.(() => void renew(entry)),
    isClosed: () => closed,
    timeoutMs,
    report,
  })
  const preparation = createProgramPreparation({
    core,
    intents,
    makePicture,
    blackPicture,
    open,
    canvas: () => canvas,
    frameRate: configured.frameRate,
    onAir: staging.active,
    limited,
    report,
  })

  const blackProvider = () => (black ??= createBlackProvider(canvas.width, canvas.height))

  function blackPicture(): ProgramPicture {
    return { provider: blackProvider(), transform: WHOLE_CANVAS, close: async () => {} }
  }

  function createBlack(): ProgramEntry {
    const nothing = { presentation: null, materialId: null, metadata: { sceneRevision: 0 } }
    return createEntry(nothing, { id: 0, size: canvas, picture: blackPicture(), intent: intents.lasting, status: 'black' })
  }

  /** Paints what is on air with what has changed around it, after the take that may be on its way. */
  function refresh(operation: string): void {
    configured
      .whenFree()
      .then(() => (closed ? undefined : configured.repeat()))
      .catch(reportAs(operation))
  }

  async function startCore(): Promise<void> {
    configured.configure(createBlack())
    frames.start()
    const isShown = () => {
      if (closed) throw closedError()
      return core.getFrame().ok
    }
    await waitForCore(isShown, timeoutMs, 'NATIVE_PROGRAM_WARM_TIMEOUT')
  }

  /** A first start that failed, on a machine that was busy, must not cost the direction its program. */
  async function open(): Promise<void> {
    if (closed) throw closedError()
    const own = (opening ??= startCore())
    try {
      await own
    } catch (error) {
      if (opening === own) opening = undefined
      throw error
    }
  }

  const keepPagesWarm = () =>
    void hosts.keepWarm({ ...canvas, transparent: false }, prewarmAssetHosts).catch(reportAs('asset-prewarm'))

  /** Resolves when there is a program to show. Pages take their time to open, and on a busy machine a long one: nobody waits for them. */
  async function start(): Promise<true> {
    await open()
    if (!isWarm) {
      isWarm = true
      keepPagesWarm()
      if (overlaysEnabled) void overlays.warmUp()
    }
    return true
  }

  /** Shows the same thing from a picture made anew. */
  async function remake(intent: PreparationIntent, size: PictureSize, beforeCommit?: () => Promise<unknown>): Promise<void> {
    const before = staging.active()
    const { presentation = null, materialId = null, metadata = { sceneRevision: 0 } } = before ?? {}
    const entry = await preparation.prepareEntry({ presentation, materialId, metadata }, intent, { size })
    const commit = await staging.stage(() => entry, CUT)
    try {
      await beforeCommit?.()
      if (staging.active() !== before) throw codedError('NATIVE_PROGRAM_CANDIDATE_STALE', 'NATIVE_PROGRAM_CANDIDATE_STALE')
      commit.commit(() => {
        canvas = size
      })
    } catch (error) {
      await commit.rollback()
      throw error
    }
    await commit.finalize().catch(reportAs('resolution-release'))
  }

  /** The page behind the picture on air ended. Its last frame stays until another page has drawn it anew. */
  async function renew(entry: ProgramEntry): Promise<void> {
    while (!closed && staging.active() === entry) {
      try {
        await remake(intents.ofCommand(), entry.size)
      } catch (error) {
        if (closed || staging.active() !== entry) return
        report(error, { operation: 'asset-renewal' })
        await new Promise((resolve) => setTimeout(resolve, RENEWAL_PAUSE_MS).unref())
      }
    }
  }

  async function resize(size: PictureSize, beforeCommit?: () => Promise<unknown>): Promise<void> {
    if (size.width === canvas.width && size.height === canvas.height) return
    preparation.dropAhead()
    await remake(intents.lasting, size, beforeCommit)
    keepPagesWarm()
  }

  async function previewMaterial({ materialId, settings }: Parameters<DirectionProgram['previewMaterial']>[0]): Promise<boolean> {
    await configured.whenFree()
    const entry = staging.active()
    if (!entry?.presentation || entry.materialId !== materialId || closed) return false
    entry.presentation = { ...entry.presentation, settings: { ...entry.presentation.settings, ...settings } }
    if (entry.picture.previewMaterial) return entry.picture.previewMaterial({ materialId, settings })
    entry.look = { ...entry.look, ...settings }
    configured.configure(entry)
    return true
  }

  function setFrameRate(wanted: number): number {
    if (wanted !== 30 && wanted !== 60)
      throw codedError('COMPOSITION_FRAME_RATE_INVALID', 'Частота кадров композитора должна быть 30 или 60.')
    if (wanted === configured.frameRate()) return wanted
    configured.setFrameRate(wanted)
    refresh('deferred-frame-rate')
    return wanted
  }

  async function dispose(): Promise<void> {
    closed = true
    intents.dispose(closedError())
    await opening?.catch(() => undefined)
    await staging.rollbackAll()
    await frames.dispose()
    try {
      // Pages end at once, whatever they are doing; what waits for them ends with them.
      await settleOwners([hosts.dispose, overlays.dispose, preparation.dispose])
    } finally {
      await core.stopAsync()
    }
  }

  return Object.freeze({
    frameProvider: core.getCommittedHandle(),
    start,
    prepare: preparation.prepare,
    prewarm: preparation.prepareAhead,
    cancelPreparation: intents.cancel,
    stageCommit: (prepared, { transition = CUT } = {}) => staging.stage(() => preparation.find(prepared), transition),
    async discard(prepared) {
      const entry = preparation.find(prepared)
      if (!entry) return
      if (entry === staging.active() || entry.status === 'committing')
        throw codedError('NATIVE_PROGRAM_ACTIVE_DISCARD', 'NATIVE_PROGRAM_ACTIVE_DISCARD')
      await preparation.close(entry)
    },
    paintOverlays: async (layers: readonly OverlayLayer[], { revision }) =>
      revision === overlays.revision() || overlays.paint(layers, revision),
    setCover: overlays.setCover,
    prewarmOverlays: async (layers: readonly OverlayLayer[]) => {
      if (!overlaysEnabled || closed) return false
      await open()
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
      gpuInitialized: opening !== undefined,
      frameRate: configured.frameRate(),
      overlayRevision: overlays.revision(),
      activeToken: staging.active() ? String(staging.active()?.id) : null,
      compositions: preparation.count(),
      assetHostsCreated: hosts.made(),
      assetHosts: hosts.diagnostics(),
      ...frames.diagnostics(),
      nativeCore: core.diagnostics(),
      closed,
    }),
    dispose: () => (disposing ??= dispose()),
  } satisfies DirectionProgram & Record<string, unknown>)
}
