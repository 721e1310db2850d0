import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import { isPreviewMaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import { loadFrameTagReader } from '#native/frame-tag/index.ts'
import { loadOutputView } from '#native/output-view/index.ts'
import {
  createCompositionSourceRouter,
  type CompositionSourceRouter,
} from '../../adapters/compositor/composition-source-router.ts'
import { createGpuProgramCompositor, type GpuProgramCompositorOptions } from '../../adapters/compositor/gpu-program-compositor.ts'
import {
  createLiveOverlaySourceOwner,
  type LiveOverlaySourceOwnerOptions,
} from '../../adapters/compositor/live-overlay-sources.ts'
import type { PageCompositor } from '../../adapters/compositor/page-compositor.ts'
import { createGpuConsumptionAcks, type GpuConsumptionAcks } from '../../adapters/frame/gpu-consumption-acks.ts'
import { createNativeSourceFramePump, type NativeSourceFramePump } from '../../adapters/frame/native-source-frame-pump.ts'
import { joinNativeSourceOwners, type NativeSourceOwner } from '../../adapters/frame/native-source-owners.ts'
import type { MainSection, Root } from '../root.ts'

/** How a page for program pictures has to be. */
export interface AssetCompositorWish extends Pick<GpuProgramCompositorOptions, 'transparent' | 'width' | 'height'> {
  /** Hears of each overlay whose file the page can't show. */
  readonly onOverlayFailed?: (error: unknown) => void
}

/** Brings a page what it can't draw by itself. */
export interface PageSourceRouter extends Pick<CompositionSourceRouter, 'prepare' | 'release'> {
  /** Whether anybody needs the page's pictures now. */
  readonly setActive?: (active: boolean) => void
  readonly dispose: () => Promise<unknown>
}

export interface PageCompositorWish extends AssetCompositorWish, Pick<GpuProgramCompositorOptions, 'fps' | 'steady'> {
  readonly consumerId: string
  /** Names its failures in the log. */
  readonly reports: string
  /** Whether its overlays may show captures. */
  readonly hasLiveOverlays: boolean
  /** Adds sources to the usual ones. */
  readonly routeSources?: (others: CompositionSourceRouter) => PageSourceRouter
}

declare module '../root.ts' {
  interface Services {
    frameAcknowledgements: GpuConsumptionAcks
    nativeSourceFrames: NativeSourceFramePump
    createPageCompositor: (wish: PageCompositorWish) => PageCompositor
    /** Makes a hidden page that draws the pictures of a program. */
    createAssetCompositor: (wish?: AssetCompositorWish) => PageCompositor
    /** Opens a capture that an overlay shows. */
    overlayCaptures: { readonly prepare: LiveOverlaySourceOwnerOptions['prepareSource'] }
  }
  interface Registries {
    nativeSourceOwners: NativeSourceOwner
    /** Who sends program frames to pages: binds those again that had been given up and live on. */
    finalFrameSenders: () => unknown
  }
}

function buildAcknowledgements(root: Root): void {
  const acknowledgements = createGpuConsumptionAcks({
    channels: root.shell.channels,
    onRecovered(metadata) {
      if (ownField(metadata, 'kind') === 'final-frame' || ownField(metadata, 'finalReference') === true)
        for (const resume of root.contributions('finalFrameSenders')) resume()
      else root.find('nativeSourceFrames')?.resumeConsumer(String(ownField(metadata, 'sourceId')))
    },
  })
  root.provide('frameAcknowledgements', acknowledgements)
  root.atShutdown('gpu-consumption', 1, acknowledgements.dispose)
}

function buildNativeSourceFrames(root: Root): void {
  const { shell } = root
  const sources = joinNativeSourceOwners(() => root.contributions('nativeSourceOwners'))
  const frames = createNativeSourceFramePump({
    runtime: sources,
    nativeOutput: loadOutputView(),
    sharedTexture: shell.textures,
    waitForConsumption: root.need('frameAcknowledgements').wait,
    getRenderer: () => root.find('operatorWindow')?.page,
    acquireFrame: sources.acquireFrame,
    subscribeFrames: sources.subscribeFrames,
    onError(error, context) {
      console.error('[LYR2 NATIVE SOURCE FRAME FAILED]', context, error)
      const { destinations } = context
      if (!destinations) return
      const code = errorCode(error) ?? 'NATIVE_SOURCE_FRAME_FAILED'
      root.find('operatorChannels')?.send('lyr2:native-source:error', { code, message: errorMessage(error), destinations })
    },
  })
  root.provide('nativeSourceFrames', frames)
  root.atShutdown('native-source-frames', 1, frames.dispose)
}

/** Lets a page with storage of its own have the media of the open project. */
function registerAssetProtocols(root: Root, partition: string) {
  const ends = root
    .contributions('mediaAddresses')
    .map(({ scheme, handler }) => root.shell.schemes.handle(scheme, handler, partition))
  return {
    dispose() {
      for (const end of ends) end()
    },
  }
}

function buildPageCompositors(root: Root): void {
  const { shell } = root
  const { retainForComposition, retainForPreview } = joinNativeSourceOwners(() => root.contributions('nativeSourceOwners'))

  const createPageCompositor = root.provide(
    'createPageCompositor',
    ({ consumerId, reports, hasLiveOverlays, onOverlayFailed, routeSources = (sources) => sources, ...size }) => {
      const onError = (error: unknown, context: unknown) => {
        console.error(`[LYR2 ${reports} FAILED]`, consumerId, context, error)
        if (errorCode(error) === 'OVERLAY_ASSET_UNAVAILABLE') onOverlayFailed?.(error)
      }
      const router: PageSourceRouter = routeSources(
        createCompositionSourceRouter({
          nativeFrames: root.need('nativeSourceFrames'),
          retainNativeSource: isPreviewMaterialSurface(consumerId) ? retainForPreview : retainForComposition,
          onError: (error) => console.error(`[LYR2 ${reports} SOURCE FAILED]`, consumerId, error),
          consumerId,
        }),
      )
      const compositor = createGpuProgramCompositor({
        ...size,
        createWindow: shell.createWindow,
        channels: shell.channels,
        sharedTexture: shell.textures,
        reader: loadFrameTagReader(),
        waitForConsumption: root.need('frameAcknowledgements').wait,
        registerAssetProtocols: (partition) => registerAssetProtocols(root, partition),
        onSourceRequired: router.prepare,
        onStageReleased: router.release,
        ...(router.setActive && { setInputActive: router.setActive }),
        ...(hasLiveOverlays && {
          liveOverlaySources: createLiveOverlaySourceOwner({
            prepareSource: async (materialId, options) => root.need('overlayCaptures').prepare(materialId, options),
            lateMaterials: root.need('lateMaterials'),
            nativeFrames: root.need('nativeSourceFrames'),
            retainNativeSource: retainForComposition,
            consumerId,
            onError,
          }),
        }),
        onError,
      })
      return Object.freeze({
        ...compositor,
        async dispose() {
          try {
            await compositor.dispose()
          } finally {
            await router.dispose()
          }
        },
      })
    },
  )

  let made = 0
  root.provide('createAssetCompositor', (wish = {}) =>
    createPageCompositor({
      ...wish,
      consumerId: `program-asset-${++made}`,
      reports: 'PROGRAM ASSET',
      fps: 60,
      hasLiveOverlays: wish.transparent === true,
    }),
  )
}

/** Without native pictures there is nobody to draw for. */
const withFrames = (step: (root: Root) => void) => (root: Root) => {
  if (root.shell.capabilities.nativeFrames) step(root)
}

export const framesSection: MainSection = {
  name: 'frames',
  steps: {
    53: withFrames(buildPageCompositors),
    54: withFrames(buildAcknowledgements),
    55: withFrames(buildNativeSourceFrames),
  },
}
