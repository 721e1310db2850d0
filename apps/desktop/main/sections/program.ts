import { outputCompositorRate } from '#application/output/compositor-rates.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import { MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { ScenePresentation } from '#contracts/scene/scene-source.ts'
import { loadFrameRelay, type FrameRelayComponent } from '#native/frame-relay/index.ts'
import { loadFrameTagReader, type FrameTagReader } from '#native/frame-tag/index.ts'
import { createBlackProvider } from '#native/output-view/black.ts'
import { loadOutputView, type OutputView } from '#native/output-view/index.ts'
import { loadProgramCompositor, type ProgramCompositorComponent } from '#native/program-compositor/index.ts'
import { joinNativeSourceOwners } from '../../adapters/frame/native-source-owners.ts'
import type { DirectionProgram } from '../../adapters/program-compositor/direction-program.ts'
import {
  createNativeProgramCompositor,
  type NativeProgramCompositorOptions,
} from '../../adapters/program-compositor/native-program-compositor.ts'
import { referencedDirection } from '../../adapters/stream/final-program-reference.ts'
import type { MainSection, Root } from '../root.ts'

/** Everything native that pictures pass through. */
export interface NativeFrames {
  readonly compositor: ProgramCompositorComponent
  readonly relay: FrameRelayComponent
  readonly view: OutputView
  readonly tag: FrameTagReader
}

export interface ProgramWish extends Pick<
  NativeProgramCompositorOptions,
  'width' | 'height' | 'fps' | 'prewarmAssetHosts' | 'overlaysEnabled'
> {
  /** Names it in the log. */
  readonly name: string
  /** Hears of each overlay whose file can't be shown. */
  readonly onOverlayFailed?: (error: unknown) => void
}

declare module '../root.ts' {
  interface Services {
    nativeFrames: NativeFrames
    /** Makes what mixes a program picture. It can show the programs of the directions, too. */
    createProgram: (wish: ProgramWish) => DirectionProgram
  }
}

function createProgram(root: Root, { name, onOverlayFailed, ...wish }: ProgramWish): DirectionProgram {
  const { compositor, relay, view } = root.need('nativeFrames')
  const sources = joinNativeSourceOwners(() => root.contributions('nativeSourceOwners'))
  return createNativeProgramCompositor({
    createCore: compositor.createInstance,
    view,
    createRelay: relay.create,
    createAssetCompositor: (kind) => root.need('createAssetCompositor')({ ...kind, ...(onOverlayFailed && { onOverlayFailed }) }),
    createBlackProvider: (width, height) => createBlackProvider(view, width, height),
    async getNativeProvider(sourceId) {
      const directionId = referencedDirection(sourceId)
      if (directionId) return root.need('directionCompositors').get(directionId).frameProvider
      await sources.prepare(sourceId, 30)
      return sources.getFrameProviderHandle(sourceId) ?? undefined
    },
    retainNativeSource: async (sourceId) =>
      referencedDirection(sourceId) ? { release: () => undefined } : sources.retainForComposition(sourceId),
    stillFileOf: root.need('stillFileOf'),
    openStill: (path, box) => root.need('stillPictures').open({ path, ...box }),
    sharedTexture: root.shell.textures,
    waitForConsumption: root.need('frameAcknowledgements').wait,
    onError: (error, details) => console.error('[LYR2 FINAL COMPOSITION FAILED]', name, details, error),
    ...wish,
  })
}

function createDirectionProgram(root: Root, directionId: DirectionId): DirectionProgram {
  const isMain = directionId === MAIN_DIRECTION_ID
  return root.need('createProgram')({
    name: directionId,
    ...(isMain ? root.need('mainOutputResolution').renderSize() : { width: 1920, height: 1080 }),
    fps: outputCompositorRate(directionId, root.find('outputs')?.snapshot() ?? []),
    prewarmAssetHosts: isMain ? 2 : 0,
    overlaysEnabled: isMain,
  })
}

function buildDirectionPrograms(root: Root): void {
  root.provide('createProgram', (wish) => createProgram(root, wish))
  const programs = new Map<DirectionId, DirectionProgram>()
  root.provide('directionCompositors', {
    has: (directionId) => programs.has(directionId),
    get(directionId) {
      const program = programs.get(directionId) ?? createDirectionProgram(root, directionId)
      programs.set(directionId, program)
      return program
    },
  })
  root.contribute('finalFrameSenders', 1, () => {
    for (const program of programs.values()) program.resumeConsumers()
  })
  root.atShutdown('final-composition', 1, () => settleOwners([...programs.values()].map((program) => program.dispose)))
}

/** What stands on Preview is most likely taken next: it is drawn while the operator still looks at it. */
function drawPreviewsAhead(root: Root): void {
  const { sessionToken } = root.need('projectCoordinator')

  function drawAhead(directionId: DirectionId, event: SceneEvent): void {
    const presentation = newPreviewOf(event)
    if (presentation === undefined) return
    const metadata = {
      sceneRevision: 0,
      projectSession: sessionToken() ?? null,
      ...(directionId !== MAIN_DIRECTION_ID && { directionId }),
    }
    const materialId = presentation?.materialId ?? null
    root
      .need('directionCompositors')
      .get(directionId)
      .prewarm?.({ presentation, materialId, metadata })
      .catch((error: unknown) => console.error('[LYR2 PROGRAM ASSET PREWARM FAILED]', directionId, error))
  }
  root.contribute('sceneFollowers', 7, (event) => drawAhead(MAIN_DIRECTION_ID, event))
  root.contribute('directionFollowers', 0, drawAhead)
}

/** Undefined when the event leaves Preview as it is. */
function newPreviewOf(event: SceneEvent): ScenePresentation | null | undefined {
  if (event.type === 'scene.preview.changed.v1') return event.presentation
  if (event.type === 'scene.program.committed.v1') return event.previewPresentation
  return event.type === 'scene.surface.refreshed.v1' && event.surface === 'preview' ? event.presentation : undefined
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
    56: withFrames(buildDirectionPrograms),
    57: withFrames((root) => {
      root.provide('mainCompositor', root.need('directionCompositors').get(MAIN_DIRECTION_ID))
      drawPreviewsAhead(root)
    }),
    /** Nobody waits for it: the desk can be used meanwhile, and the first take waits by itself. */
    78: withFrames((root) => {
      root
        .need('mainCompositor')
        .start()
        .catch((error: unknown) => console.error('[LYR2 FINAL COMPOSITION FAILED]', error))
    }),
  },
}
