import { outputCompositorRate } from '#application/output/compositor-rates.ts'
import { codedError } from '#contracts/core/coded-error.ts'
import type { ResourceLease } from '#contracts/core/envelopes.ts'
import type { FrameProviderHandle } from '#contracts/frame/frame-texture.ts'
import { MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import type { MaterialPresentation } from '#contracts/scene/scene-source.ts'
import { loadFrameRelay, type FrameRelayComponent } from '#native/frame-relay/index.ts'
import { loadFrameTagReader, type FrameTagReader } from '#native/frame-tag/index.ts'
import { createBlackProvider } from '#native/output-view/black.ts'
import { loadOutputView, type OutputView } from '#native/output-view/index.ts'
import { loadProgramCompositor, type ProgramCompositorComponent } from '#native/program-compositor/index.ts'
import { createGpuProgramCompositor } from '../../adapters/compositor/gpu-program-compositor.ts'
import type { PageCompositor } from '../../adapters/compositor/page-compositor.ts'
import { createGpuConsumptionAcks, type GpuConsumptionAcks } from '../../adapters/frame/gpu-consumption-acks.ts'
import type { AssetHostKind } from '../../adapters/program-compositor/asset-hosts.ts'
import type { DirectionProgram } from '../../adapters/program-compositor/direction-program.ts'
import { createNativeProgramCompositor } from '../../adapters/program-compositor/native-program-compositor.ts'
import type { MainSection, Root } from '../root.ts'

/** Everything native that pictures pass through. */
export interface NativeFrames {
  readonly compositor: ProgramCompositorComponent
  readonly relay: FrameRelayComponent
  readonly view: OutputView
  readonly tag: FrameTagReader
}

declare module '../root.ts' {
  interface Services {
    nativeFrames: NativeFrames
    gpuAcks: GpuConsumptionAcks
    /** Opens a hidden page that draws what the core can't. */
    createAssetCompositor: (kind: AssetHostKind) => PageCompositor
    /** Lets a hidden page have the media of the open project. */
    registerCompositionMedia: (partition: string) => { dispose(): void }
  }
  interface Registries {
    /** Who has pictures of his own for the core: films 1, slide shows 2. */
    nativeSources: {
      owns(sourceId: string): boolean
      retain(sourceId: string): Promise<ResourceLease>
      provider(sourceId: string, presentation: MaterialPresentation): Promise<FrameProviderHandle | undefined>
    }
  }
}

const PLAYER_SCHEME = 'lyr-player'

function nativeSource(root: Root, sourceId: string) {
  const owner = root.contributions('nativeSources').find((one) => one.owns(sourceId))
  if (!owner) throw codedError('NATIVE_PROGRAM_SOURCE_PROVIDER_MISSING', 'Источник изображения недоступен.')
  return owner
}

function buildAssetPages(root: Root): void {
  const { shell } = root
  const { tag } = root.need('nativeFrames')
  root.provide('registerCompositionMedia', (partition) => {
    const ends = root
      .contributions('mediaAddresses')
      .filter(({ scheme }) => scheme !== PLAYER_SCHEME)
      .map(({ scheme, handler }) => shell.schemes.handle(scheme, handler, partition))
    return { dispose: () => ends.forEach((end) => end()) }
  })
  root.provide('createAssetCompositor', ({ transparent, width, height }) =>
    createGpuProgramCompositor({
      createWindow: shell.createWindow,
      channels: shell.channels,
      sharedTexture: shell.textures,
      reader: tag,
      waitForConsumption: root.need('gpuAcks').wait,
      registerAssetProtocols: root.need('registerCompositionMedia'),
      onError: (error, details) => console.error('[LYR2 PROGRAM ASSET FAILED]', details, error),
      transparent,
      width,
      height,
      fps: 60,
    }),
  )
}

function createProgram(root: Root, directionId: DirectionId): DirectionProgram {
  const { compositor, relay, view } = root.need('nativeFrames')
  const isMain = directionId === MAIN_DIRECTION_ID
  const resolution = root.need('mainOutputResolution')
  return createNativeProgramCompositor({
    core: compositor.createInstance(),
    view,
    createRelay: relay.create,
    createAssetCompositor: root.need('createAssetCompositor'),
    createBlackProvider: (width, height) => createBlackProvider(view, width, height),
    getNativeProvider: (sourceId, presentation) => nativeSource(root, sourceId).provider(sourceId, presentation),
    retainNativeSource: (sourceId) => nativeSource(root, sourceId).retain(sourceId),
    sharedTexture: root.shell.textures,
    waitForConsumption: root.need('gpuAcks').wait,
    onError: (error, details) => console.error('[LYR2 FINAL COMPOSITION FAILED]', directionId, details, error),
    ...(isMain ? resolution.renderSize() : { width: 1920, height: 1080 }),
    fps: outputCompositorRate(directionId, root.find('outputs')?.snapshot() ?? []),
    prewarmAssetHosts: isMain && resolution.state().active === '1080p' ? 2 : 0,
    overlaysEnabled: isMain,
  })
}

function buildPrograms(root: Root): void {
  const main = root.provide('mainCompositor', createProgram(root, MAIN_DIRECTION_ID))
  const further = new Map<DirectionId, DirectionProgram>()
  root.provide('directionCompositors', {
    has: (directionId) => further.has(directionId),
    get(directionId) {
      if (directionId === MAIN_DIRECTION_ID) return main
      const program = further.get(directionId) ?? createProgram(root, directionId)
      further.set(directionId, program)
      return program
    },
  })
  root.atShutdown('final-composition', 1, async () => {
    await Promise.all([main, ...further.values()].map((program) => program.dispose()))
  })
}

const withFrames = (step: (root: Root) => unknown) => (root: Root) =>
  root.shell.capabilities.nativeFrames ? step(root) : undefined

export const programSection: MainSection = {
  name: 'program',
  steps: {
    26: withFrames((root) =>
      root.provide('nativeFrames', {
        compositor: loadProgramCompositor(),
        relay: loadFrameRelay(),
        view: loadOutputView(),
        tag: loadFrameTagReader(),
      }),
    ),
    54: withFrames((root) => {
      const acks = createGpuConsumptionAcks({
        channels: root.shell.channels,
        onRecovered() {
          root.find('mainCompositor')?.resumeConsumers()
        },
      })
      root.provide('gpuAcks', acks)
      root.atShutdown('gpu-consumption', 1, acks.dispose)
    }),
    56: withFrames(buildAssetPages),
    57: withFrames(buildPrograms),
    /** Nobody waits for it: the desk can be used meanwhile, and the first take waits by itself. */
    78: withFrames((root) => {
      root
        .need('mainCompositor')
        .start()
        .catch((error: unknown) => console.error('[LYR2 FINAL COMPOSITION FAILED]', error))
    }),
  },
}
