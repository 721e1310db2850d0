import { outputCompositorRate } from '#application/output/compositor-rates.ts'
import { MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import { loadFrameRelay, type FrameRelayComponent } from '#native/frame-relay/index.ts'
import { loadFrameTagReader, type FrameTagReader } from '#native/frame-tag/index.ts'
import { createBlackProvider } from '#native/output-view/black.ts'
import { loadOutputView, type OutputView } from '#native/output-view/index.ts'
import { loadProgramCompositor, type ProgramCompositorComponent } from '#native/program-compositor/index.ts'
import { joinNativeSourceOwners } from '../../adapters/frame/native-source-owners.ts'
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
  }
}

function createProgram(root: Root, directionId: DirectionId): DirectionProgram {
  const { compositor, relay, view } = root.need('nativeFrames')
  const isMain = directionId === MAIN_DIRECTION_ID
  const resolution = root.need('mainOutputResolution')
  const sources = joinNativeSourceOwners(() => root.contributions('nativeSourceOwners'))
  return createNativeProgramCompositor({
    core: compositor.createInstance(),
    view,
    createRelay: relay.create,
    createAssetCompositor: root.need('createAssetCompositor'),
    createBlackProvider: (width, height) => createBlackProvider(view, width, height),
    async getNativeProvider(sourceId) {
      await sources.ensure(sourceId, 30, 'bgra', 0)
      return sources.getFrameProviderHandle(sourceId) ?? undefined
    },
    retainNativeSource: sources.retainForComposition,
    sharedTexture: root.shell.textures,
    waitForConsumption: root.need('frameAcknowledgements').wait,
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
  root.contribute('finalFrameSenders', 1, () => {
    for (const program of [main, ...further.values()]) program.resumeConsumers()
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
