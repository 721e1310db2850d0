import { createPairedStreamFrameCommit } from '#application/stream/paired-stream-frame-commit.ts'
import { createStreamSceneCommandHandler } from '#application/stream/stream-scene-command-handler.ts'
import { createStreamSceneCoordinator, type StreamSceneCoordinator } from '#application/stream/stream-scene-coordinator.ts'
import { publishEvent } from '#application/core/publish-event.ts'
import { settleOwners } from '#application/core/settle-owners.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { ownField } from '#contracts/core/shape.ts'
import { isAdditionalDirection, MAIN_DIRECTION_ID, type DirectionId } from '#contracts/output/directions.ts'
import { overlayFailureEvent } from '#contracts/overlay/overlay-event.ts'
import type { StreamSceneEvent } from '#contracts/scene/stream-scene-event.ts'
import type { StreamSceneMode } from '#contracts/scene/scene-activation.ts'
import type { StreamStageRecord, StreamSurface, StreamViewsChange } from '#contracts/stream/stream-views.ts'
import { shownProgram } from '#domain/scene/shown-program.ts'
import { createOverlayFollower } from '../../adapters/program-compositor/overlay-follower.ts'
import { createFinalCompositionReferenceRouter } from '../../adapters/stream/final-composition-reference-router.ts'
import { finalProgramReference } from '../../adapters/stream/final-program-reference.ts'
import { createStreamComposition, type StreamComposition } from '../../adapters/stream/stream-composition.ts'
import { createStreamViewBindings } from '../../adapters/stream/stream-view-bindings.ts'
import { withTurns } from '../playbacks.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    streamScene: StreamSceneCoordinator
    /** The direction whose program is streamed and recorded; none while the stream has a scene of its own. */
    streamedDirection: () => DirectionId | null
    /** The picture of the stream's Live stage: what is streamed and recorded. */
    streamProgram: StreamComposition
    streamPreview: StreamComposition
    /** How often a direction has to paint for the encoders; 0 when they don't show it. */
    encodingRate: (directionId: DirectionId) => number
  }
}

function buildScene(root: Root): void {
  const hasFrames = root.shell.capabilities.nativeFrames
  const scene = createStreamSceneCoordinator({
    sourceResolver: root.need('sceneSources'),
    surfaceManager: root.need('presentationSurfaces'),
    projectCoordinator: root.need('projectCoordinator'),
    async resolveMix(directionId) {
      await root.need('directionScenes').owner(directionId).ready?.()
      return finalProgramReference({ directionId })
    },
    commitViews: hasFrames ? (change, commitState) => commitViews(root, change, commitState) : undefined,
  })
  root.provide('streamScene', scene)
  root.provide('streamedDirection', () => {
    const { liveMode, liveMixId = null } = scene.snapshot()
    return liveMode === 'mirror' ? MAIN_DIRECTION_ID : liveMixId
  })
  // Nobody waits for it: the stream may just be preparing a camera that takes long.
  root.contribute('removedMaterialFollowers', 8, (materials) => {
    scene
      .forgetMaterials(materials.map(({ id }) => id))
      .catch((error: unknown) => console.error('[LYR2 STREAM REMOVAL FAILED]', error))
  })
  root.contribute('streamSceneFollowers', 10, (event) => {
    if (event.type !== 'stream.scene.mirror.updated.v1') root.find('physicalAudio')?.refresh()
  })
  root.atShutdown('scene', 2, scene.dispose, { together: true })
  const { handle } = createStreamSceneCommandHandler({ coordinator: scene })
  root.contribute('shellRequests', 3, { channel: CHANNEL.streamSceneCommand, run: handle })
  // Its followers, who start and stop what turns by itself, have heard of it before the page does.
  const toPage = (event: StreamSceneEvent) =>
    withTurns(root, event, {
      previewPresentation: 'stream-preview',
      presentation: 'stream-preview',
      livePresentation: 'stream-program',
    })
  root.contribute('shellEvents', 3, {
    channel: CHANNEL.streamSceneEvent,
    source: { subscribe: (listener) => scene.subscribe((event) => listener(toPage(event))) },
  })
  root.contribute('missedEvents', 7, { channel: CHANNEL.streamSceneEvent, list: () => scene.currentEvents().map(toPage) })
  root.contribute('restoreScenes', 3, {
    name: 'Сцена трансляции',
    restore: (_project, { signal }) => scene.restoreProject({ signal }),
  })
  root.atShutdown(
    'subscriptions',
    2,
    scene.subscribe((event) => publishEvent(new Set(root.contributions('streamSceneFollowers')), event)),
  )
  root.contribute('sceneFollowers', 6, (event) => {
    const program = shownProgram(event)
    if (program) scene.updateProgramMirror(program)
  })
}

function heardProgram({ mode, mixId }: StreamStageRecord): StreamSceneMode {
  if (isAdditionalDirection(mixId)) return mixId
  return mode === 'mirror' ? 'mirror' : 'custom'
}

function commitViews(root: Root, change: StreamViewsChange, commitState: () => void): Promise<unknown> {
  const records: Readonly<Record<StreamSurface, StreamStageRecord>> = {
    'stream-preview': change.preview,
    'stream-program': change.live,
  }
  const commit = createPairedStreamFrameCommit({
    preview: root.need('streamPreview'),
    live: root.need('streamProgram'),
    commitPreparedFrames: ({ frames }) =>
      root.need('mediaSceneCommit').commit({
        frames,
        // Only a material of the stream's own has sound and films that must play.
        changes: Object.fromEntries(
          change.targets.map((surface) => [surface, records[surface].mode === 'custom' ? records[surface].presentation : null]),
        ),
        context: { streamMode: heardProgram(change.live) },
        commitState,
      }),
  })
  return commit(change, commitState)
}

function createComposition(
  root: Root,
  sourceId: StreamSurface,
  onEncodingRate: (rate: number) => void = () => {},
): StreamComposition {
  const isLive = sourceId === 'stream-program'
  const compositors = root.need('directionCompositors')
  const getProgram = (directionId: DirectionId) =>
    directionId === MAIN_DIRECTION_ID || compositors.has(directionId) ? compositors.get(directionId) : undefined
  return createStreamComposition({
    sourceId,
    // What is streamed has to be as much in time as the hall's program; the other stage is only looked at.
    createCompositor: () =>
      isLive
        ? root.need('createProgram')({
            name: sourceId,
            fps: 30,
            // Nobody has looked at their files before.
            onOverlayFailed: (error) =>
              root.find('operatorChannels')?.send(CHANNEL.streamOverlayEvent, overlayFailureEvent(error)),
          })
        : root.need('createPageCompositor')({
            consumerId: sourceId,
            reports: 'STREAM COMPOSITION',
            fps: 30,
            hasLiveOverlays: false,
            routeSources: (otherSources) =>
              createFinalCompositionReferenceRouter({ getProgram, otherSources, consumerId: `${sourceId}-mirror` }),
          }),
    getProgram,
    ...(isLive && { getOverlays: root.need('streamOverlays').snapshot, onEncodingRate }),
    onError: (error) => console.error('[LYR2 STREAM COMPOSITION FAILED]', sourceId, error),
  })
}

function buildCompositions(root: Root): void {
  let rate = 0
  const refreshRates = () => root.find('refreshCompositorRates')?.()
  const live = createComposition(root, 'stream-program', (wanted) => {
    rate = wanted
    refreshRates()
  })
  const preview = createComposition(root, 'stream-preview')
  root.provide('streamProgram', live)
  root.provide('streamPreview', preview)
  root.provide('encodingRate', (directionId) => (directionId === root.need('streamedDirection')() ? rate : 0))
  root.contribute('streamSceneFollowers', 9, (event) => {
    if (event.type !== 'stream.scene.mirror.updated.v1' && event.surfaces?.includes('stream-program')) refreshRates()
  })
  root.contribute('finalFrameSenders', 2, () => {
    live.resumeConsumers()
    preview.resumeConsumers()
  })
  root.atShutdown('final-composition', 0, () => settleOwners([preview.dispose, live.dispose]))
  const overlays = root.need('streamOverlays')
  const follower = createOverlayFollower({
    snapshot: overlays.snapshot,
    paint: live.paintOverlays,
    report: (error) => console.error('[LYR2 STREAM OVERLAY FAILED]', error),
  })
  root.atShutdown('subscriptions', 2, overlays.subscribe(follower.follow))
  root.atShutdown('subscriptions', 2, follower.dispose)
}

/** Shows the operator both stages while the stream's workspace is open. */
function buildViews(root: Root): void {
  const hasFrames = root.shell.capabilities.nativeFrames
  const views = hasFrames
    ? createStreamViewBindings({ preview: root.need('streamPreview'), live: root.need('streamProgram') })
    : undefined
  const { page } = root.need('operatorWindow')
  const end = root.need('operatorChannels').handle('lyr2:stream:views', 'STREAM_VIEWS_SENDER_DENIED', (request: unknown) => {
    const type = ownField(request, 'type')
    if (type === 'disconnect') return views?.disconnect() ?? { detached: true }
    if (root.need('lifecycle').closing) throw new Error('APPLICATION_CLOSING')
    if (type !== 'connect') throw new Error('STREAM_VIEWS_COMMAND_INVALID')
    if (!views) throw new Error('FINAL_COMPOSITION_UNAVAILABLE')
    return views.connect(page)
  })
  // The page that comes back doesn't look until its workspace is opened again.
  const endLooking = page.on('render-process-gone', () => views?.disconnect())
  root.atShutdown('native-program-presentation', 2, () => {
    end()
    endLooking()
    views?.dispose()
  })
}

export const streamSceneSection: MainSection = {
  name: 'stream scene',
  steps: {
    44: buildScene,
    59: (root) => (root.shell.capabilities.nativeFrames ? buildCompositions(root) : undefined),
    65: buildViews,
  },
}
