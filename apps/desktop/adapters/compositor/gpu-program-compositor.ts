import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isWholeNumberFrom } from '#contracts/core/shape.ts'
import type { CompositorSourceRequest } from '#contracts/composition/compositor-protocol.ts'
import type { FinalFrameMetadata } from '#contracts/frame/final-frame-metadata.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import type { PreparedProgram, ProgramRequest } from '#contracts/scene/program-compositor.ts'
import { CUT } from '#contracts/scene/scene-event.ts'
import type { FrameTagReader } from '#native/frame-tag/index.ts'
import type { Channels, Page, SharedTextures, Shell } from '#platform/shell.ts'
import { createConsumerBindings } from '../frame/consumer-bindings.ts'
import type { WaitForConsumption } from '../frame/gpu-consumption-acks.ts'
import { safeReport, type ReportError } from '../frame/safe-report.ts'
import { createSharedGpuFrameDistributor } from '../frame/shared-gpu-frame-distributor.ts'
import { createTaggedGpuFramePublisher } from '../frame/tagged-gpu-frame-publisher.ts'
import { CLOSED, createCompositorPage, TAG_ROWS } from './compositor-page.ts'
import { createCompositionStaging } from './composition-staging.ts'
import { createOverlayPaints } from './overlay-paints.ts'
import type { CompositorFrameRate, PageCompositor } from './page-compositor.ts'
import { createProgramCompositions, type Composition } from './program-compositions.ts'
import { createSignal } from './signal.ts'
import { takeAtOnce } from './take-at-once.ts'

/** A picture, or a layer of one, that the page can't draw by itself. */
export interface ExternalSourceRequest extends CompositorSourceRequest {
  /** The page that waits for it. */
  readonly target: Page
}

/** Keeps the captures open that the painted overlays show. */
export interface LiveOverlaySources {
  /** Nothing in place of a page that is gone. */
  setLayers(layers: readonly OverlayLayer[], page: Page | undefined): void
  dispose(): Promise<void>
}

export interface GpuProgramCompositorOptions {
  readonly createWindow: Shell['createWindow']
  readonly channels: Pick<Channels, 'on'>
  readonly sharedTexture: SharedTextures | undefined
  readonly reader: FrameTagReader
  readonly waitForConsumption: WaitForConsumption
  /** Lets the page of this partition have the media of the open project. */
  readonly registerAssetProtocols?: (partition: string) => { dispose(): unknown }
  readonly onSourceRequired?: (request: ExternalSourceRequest) => unknown
  readonly onStageReleased?: (token: string) => unknown
  /** Whether the page needs its outer sources now. */
  readonly setInputActive?: (active: boolean) => void
  readonly liveOverlaySources?: LiveOverlaySources
  readonly onError?: ReportError
  readonly width?: number
  readonly height?: number
  readonly fps?: CompositorFrameRate
  readonly transparent?: boolean
  /** Frames come at that rate also while nothing changes, as encoders need them. */
  readonly steady?: boolean
  readonly timeoutMs?: number
}

const isWidth = isWholeNumberFrom(128, 16_384)
const isHeight = isWholeNumberFrom(2, 16_384 - TAG_ROWS)

/**
 * Makes program pictures in a hidden page. The page says below each picture which composition it shows, so a take has its
 * first frame in hand before anybody sees it. A page that is lost stays lost: its owner makes a new compositor.
 */
export function createGpuProgramCompositor({
  createWindow,
  channels,
  sharedTexture,
  reader,
  waitForConsumption,
  registerAssetProtocols = () => ({ dispose() {} }),
  onSourceRequired = () => {},
  onStageReleased = () => {},
  setInputActive = () => {},
  liveOverlaySources,
  onError = () => {},
  width = 1920,
  height = 1080,
  fps = 30,
  transparent = false,
  steady = false,
  timeoutMs = 15_000,
}: GpuProgramCompositorOptions): PageCompositor {
  if (!isWidth(width) || !isHeight(height) || height % 2 !== 0) throw new RangeError('Неверный размер композиции.')
  const report = safeReport(onError)
  let gpuInitialized = false
  let startupRejected = 0
  let starting: Promise<void> | undefined
  let closing: Promise<void> | undefined
  const firstTag = createSignal()
  const lost = createSignal()

  const distributor = createSharedGpuFrameDistributor<FinalFrameMetadata>({
    sharedTexture,
    waitForConsumption,
    deferNativeImport: true,
    onError: report,
  })
  const compositions = createProgramCompositions({ publish: distributor.publish })
  const consumers = createConsumerBindings(distributor, updateInputs)
  const publisher = createTaggedGpuFramePublisher({
    reader,
    tagRows: TAG_ROWS,
    lookupComposition: (token) => compositions.get(token)?.metadata,
    onFrame: (frame, metadata) => closing === undefined && compositions.take(frame, metadata),
    onValidatedTag(token) {
      if (token !== '0') return
      gpuInitialized = true
      firstTag.give()
    },
    onError(error, context) {
      // A page that still starts paints pictures without a tag.
      if (!gpuInitialized && errorCode(error) === 'GPU_FRAME_TAG_INVALID') startupRejected++
      else report(error, context)
    },
  })
  const page = createCompositorPage({
    createWindow,
    channels,
    registerAssetProtocols,
    width,
    height,
    transparent,
    frameRate: fps,
    steady,
    timeoutMs,
    onPaint(texture) {
      const isWatched = !gpuInitialized || compositions.all().some(({ status }) => status !== 'prepared')
      if (isWatched) publisher.submit(texture)
      else texture.release()
    },
    onSourceRequired: (request, target) => setImmediate(() => void bringSource(request, target)),
    onError: (error) => report(error, {}),
    onGone(error) {
      liveOverlaySources?.setLayers([], undefined)
      report(error, {})
      lost.give()
    },
  })
  const overlays = createOverlayPaints({
    page,
    compositions,
    onPainted: (layers) => liveOverlaySources?.setLayers(layers, page.live()),
  })
  const staging = createCompositionStaging({
    page,
    compositions,
    distributor,
    overlays,
    isClosed: () => closing !== undefined,
    releaseStage,
    onEnded: updateInputs,
    onFailure: (error, operation) => report(error, { operation }),
  })

  function updateInputs(): void {
    if (closing) return
    const isAwaited = compositions.all().some(({ status }) => status === 'prepared' || status === 'committing')
    setInputActive(isAwaited || consumers.size() > 0)
  }

  async function bringSource(request: CompositorSourceRequest, target: Page): Promise<void> {
    const { token } = request
    try {
      await onSourceRequired({ ...request, target })
    } catch (error) {
      report(error, { operation: 'prepare-composition-source', token })
      // The preparation in the page ends with it.
      await page.command('discard', { token }).catch(() => undefined)
    }
  }

  async function releaseStage(token: string): Promise<void> {
    try {
      await onStageReleased(token)
    } catch (error) {
      report(error, { operation: 'release-composition-source', token })
    }
  }

  async function open(): Promise<void> {
    try {
      await page.open()
      await Promise.all([
        page.expect(firstTag.given, 'COMPOSITION_GPU_INITIALIZATION_TIMEOUT', 'Не подтверждён исходный GPU-кадр композитора.'),
        page.command('configure', { transparent }),
      ])
    } catch (error) {
      report(error, { operation: 'start-compositor' })
      throw error
    }
  }

  async function start(): Promise<void> {
    if (closing) throw new Error(CLOSED)
    await (starting ??= open())
    if (closing) throw new Error(CLOSED)
  }

  async function prepare({ presentation, materialId, metadata }: ProgramRequest): Promise<PreparedProgram> {
    await start()
    const own = { ...deepCopy(metadata), materialId, overlayRevision: overlays.revision() }
    const composition = compositions.add('prepared', own)
    const { token } = composition
    updateInputs()
    try {
      await page.command('prepare', { token, presentation, materialId })
      return Object.freeze({ token, materialId })
    } catch (error) {
      await drop(composition)
      throw error
    }
  }

  async function drop(composition: Composition): Promise<void> {
    const { token } = composition
    compositions.remove(composition)
    updateInputs()
    await page.command('discard', { token }).catch(() => undefined)
    await releaseStage(token)
  }

  const stageCommit: PageCompositor['stageCommit'] = ({ token }, { transition = CUT } = {}) => staging.stage(token, transition)

  async function dispose(): Promise<void> {
    page.close()
    await starting?.catch(() => undefined)
    await staging.rollbackAll()
    await liveOverlaySources?.dispose()
    await publisher.dispose()
    distributor.dispose()
    for (const composition of compositions.all()) {
      compositions.remove(composition)
      await releaseStage(composition.stageToken)
    }
    await page.dispose()
  }

  return Object.freeze({
    lost: lost.given,
    start,
    prepare,
    stageCommit,
    commit: (prepared, take) => takeAtOnce({ stageCommit }, prepared, take),
    async discard({ token }) {
      const composition = compositions.get(token)
      if (!composition) return
      if (composition.status !== 'prepared') throw new Error('Активная композиция не может быть удалена.')
      await drop(composition)
    },
    async paintOverlays(layers, { revision }) {
      await start()
      return overlays.paint(layers, revision)
    },
    async prewarmOverlays(layers) {
      await start()
      return page.command('prepare-overlays', { layers })
    },
    previewMaterial: (change) => page.command('material-preview', change),
    attach: (id, target, options) => consumers.bind(id, () => distributor.attach(id, target, options)),
    attachNative: (id, consume) => consumers.bind(id, () => distributor.attachNative(id, consume)),
    resumeConsumers: consumers.resume,
    setFrameRate(wanted) {
      if (wanted !== 30 && wanted !== 60)
        throw codedError('COMPOSITION_FRAME_RATE_INVALID', 'Частота кадров композитора должна быть 30 или 60.')
      if (closing) throw new Error(CLOSED)
      page.setFrameRate(wanted)
      return wanted
    },
    diagnostics: () => ({
      frameRate: page.frameRate(),
      gpuInitialized,
      startupRejected,
      overlayRevision: overlays.revision(),
      activeToken: compositions.active()?.token ?? null,
      compositions: compositions.all().length,
      commands: page.commands(),
      frames: publisher.diagnostics(),
      distribution: distributor.diagnostics(),
      closed: closing !== undefined,
    }),
    dispose: () => (closing ??= dispose()),
  } satisfies PageCompositor)
}
