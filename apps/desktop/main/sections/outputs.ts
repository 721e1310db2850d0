import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { createSerialQueue } from '#application/core/serial-queue.ts'
import { outputCompositorRate } from '#application/output/compositor-rates.ts'
import {
  createMainOutputResolution,
  readMainOutputResolution,
  type MainOutputResolutionService,
  type ResizedVideos,
} from '#application/output/main-output-resolution.ts'
import {
  createMultiPhysicalOutputCoordinator,
  type MultiPhysicalOutputCoordinator,
} from '#application/output/multi-physical-output-coordinator.ts'
import {
  createPhysicalAudioNotices,
  type PhysicalAudioNotices,
  type PhysicalSoundOwner,
} from '#application/output/physical-audio-notices.ts'
import { STORED_OUTPUTS_VERSION } from '#application/output/stored-outputs.ts'
import { DISPLAY_INVENTORY_CHANGED, PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import { ownField } from '#contracts/core/shape.ts'
import { ADDITIONAL_DIRECTION_IDS, isAdditionalDirection, type DirectionId } from '#contracts/output/directions.ts'
import type { OutputEvent } from '#contracts/output/output-event.ts'
import { normalizeOverlayDefinition } from '#contracts/overlay/overlay-definition.ts'
import type { OverlayLayer } from '#contracts/overlay/overlay-state.ts'
import { isShowing } from '#contracts/output/output-snapshot.ts'
import { shownProgram } from '#domain/scene/shown-program.ts'
import type { DisplayRecord } from '#ports/output/display-output.ts'
import type { Unsubscribe } from '#platform/shell.ts'
import { activeCloseOutputs } from '../../adapters/lifecycle/active-close-outputs.ts'
import { listDisplayRecords } from '../../adapters/output/display-records.ts'
import { watchDisplayInventory } from '../../adapters/output/display-inventory.ts'
import { createDisplayOutputWindowAdapter } from '../../adapters/output/display-output-window-adapter.ts'
import { createOutputCommands } from '../../adapters/output/output-commands.ts'
import type { DirectionProgram, PictureSize } from '../../adapters/program-compositor/direction-program.ts'
import { createNativeProgramPresenter } from '../../adapters/program-view/native-program-presenter.ts'
import { directionSceneWithTurns, playbackOn } from '../playbacks.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    mainOutputResolution: MainOutputResolutionService
    /** Lies over the whole program when it is called for. */
    testChart: OverlayLayer
    listDisplays: () => readonly DisplayRecord[]
    outputs: MultiPhysicalOutputCoordinator
    physicalAudio: PhysicalAudioNotices
    /** Sets how often every direction paints, after something about its viewers changed. */
    refreshCompositorRates: () => void
  }
  interface Registries {
    /** Who plays sound of a further output that the operator's page can't play. */
    physicalSoundOwners: PhysicalSoundOwner
    /** Films that follow the size of the main output's picture. */
    mainOutputVideos: (size: PictureSize) => Promise<ResizedVideos>
    /** Hears that the displays changed, before the outputs move. */
    displayFollowers: (reason: string) => unknown
  }
}

const COVER_SLOT = 9
const TEST_CHART = 'calibration/morvane-test-pattern-1920x1080.png'

function buildCoverAndDisplays(root: Root): void {
  const { application, displays } = root.shell
  const file = join(application.folder('application'), 'assets', TEST_CHART)
  root.contribute('overlayFiles', 1, (path) => path === file)
  const place = { x: 50, y: 50, width: 100, height: 100, scale: 100, opacity: 100, imageFit: 'fill' }
  const still = { effect: 'none', effectDuration: 0, transitionDuration: 0 }
  const definition = normalizeOverlayDefinition({ kind: 'image', ...place, ...still }, COVER_SLOT)
  const shown = { slot: COVER_SLOT, sourceUrl: pathToFileURL(file).href, visible: true, startedAt: 0, effectRevision: 0 }
  root.provide('testChart', { ...definition, ...shown } as OverlayLayer)
  root.provide('listDisplays', () => listDisplayRecords(displays))
}

async function buildResolution(root: Root): Promise<void> {
  const preferences = root.need('preferences')
  const supported = root.shell.capabilities.nativeFrames
  const stored = supported
    ? await preferences.read('mainOutputVideo').catch((error: unknown) => {
        console.error('[LYR2 MAIN OUTPUT RESOLUTION READ FAILED]', error)
        return null
      })
    : null
  const resolution = createMainOutputResolution({
    supported,
    initial: readMainOutputResolution(stored),
    store: (value) => preferences.write('mainOutputVideo', value),
    sessionToken: root.need('projectCoordinator').sessionToken,
    runPresentationUpdate: (update) => root.need('mainScene').runPresentationUpdate(update),
    program: () => root.find('mainCompositor'),
    async resizeVideos(size) {
      const resized = await Promise.all(root.contributions('mainOutputVideos').map((resize) => resize(size)))
      return { restore: () => Promise.all(resized.map(({ restore }) => restore())) }
    },
    warmUp: async () => root.find('warmFor2160p')?.(),
    onError: (error) => console.error('[LYR2 OUTPUT RESOLUTION ROLLBACK FAILED]', error),
  })
  root.provide('mainOutputResolution', resolution)
}

async function buildOutputs(root: Root): Promise<void> {
  const { shell } = root
  const preferences = root.need('preferences')
  // A show must not fail because the displays of the last one can't be read. That file is never written over.
  let isReadable = true
  const stored = await preferences.read('physicalOutputs').catch((error: unknown) => {
    console.error('[LYR2 PHYSICAL OUTPUT FAILED]', error)
    isReadable = false
    return null
  })

  const outputs = createMultiPhysicalOutputCoordinator<DirectionProgram>({
    initial: ownField(stored, 'outputs') ?? [],
    initialVersion: Number(ownField(stored, 'version')) || 1,
    async getProgram(directionId) {
      await root.need('directionScenes').owner(directionId).ready?.()
      await root.find('prepareAirVideoReserve')?.(`HDMI:${directionId}`)
      if (directionId === 'main') return root.find('mainCompositor')
      return root.find('directionCompositors')?.get(directionId)
    },
    listDisplays: async () => root.need('listDisplays')(),
    persist: async (list) =>
      isReadable && preferences.write('physicalOutputs', { version: STORED_OUTPUTS_VERSION, outputs: list }),
    async setProgramCover(mode) {
      const program = root.find('mainCompositor')
      if (!program) throw new Error('Микс этого выхода ещё не готов.')
      const covers = { none: null, blackout: 'black', calibration: root.need('testChart') } as const
      await program.setCover(covers[mode])
    },
    onError: (error) => console.error('[LYR2 PHYSICAL OUTPUT FAILED]', error),
    createAdapter(outputId, program, _mode, ticket) {
      const consumerId = `studio2:${outputId}:${ticket}`
      const { surfaces } = shell
      if (!surfaces) throw new Error('Нативный показ недоступен.')
      return createDisplayOutputWindowAdapter({
        displays: shell.displays,
        channels: shell.channels,
        createWindow: shell.createWindow,
        consumerId,
        attachNative: (id, consume) => program.attachNative(id, consume, { metadataOnly: true }),
        createPresenter: (window, displayId) =>
          createNativeProgramPresenter({
            window,
            surfaces,
            frameProvider: program.frameProvider,
            id: consumerId,
            readyChannel: 'lyr2:output:native-ready',
            outputDisplayId: displayId,
            onError: (error) => console.error('[LYR2 NATIVE PHYSICAL FAILED]', error),
          }),
        onLost: () => void outputs.reconcile('window-closed'),
        onError: (error) => console.error('[LYR2 NATIVE PHYSICAL FAILED]', error),
      })
    },
  })
  root.provide('outputs', outputs)
  root.provide('outputSources', { sourceDirection: outputs.sourceDirection })
  root.contribute('runningOutputs', 1, (isClosing) => {
    const physical = outputs.snapshot()
    return activeCloseOutputs({
      physical: isClosing ? physical : physical.filter(({ state }) => isShowing(state)),
    })
  })
  root.atShutdown('outputs', 1, outputs.dispose)
}

function buildPhysicalAudio(root: Root): void {
  const outputs = root.need('outputs')
  const project = root.need('projectCoordinator')
  const audio = createPhysicalAudioNotices({
    programOf: (outputId) => root.find('directionScenes')?.presentation(outputId) ?? null,
    isLive(outputId) {
      const { state, sourceDirectionId } = outputs.facade(outputId).snapshot()
      return isShowing(state) && sourceDirectionId === outputId
    },
    isStreamed: (outputId) => root.find('streamedDirection')?.() === outputId,
    material: (id) => project.read((opened) => opened?.workspace.materials.find((material) => material.id === id)),
    playbackOn: (materialId, surface) => playbackOn(root, materialId, surface),
    owners: () => root.contributions('physicalSoundOwners'),
    send: (notice) => root.find('operatorChannels')?.send('lyr2:physical:audio', notice),
    onError: (error) => console.error('[LYR2 DIRECTION AUDIO FAILED]', error),
  })
  root.provide('physicalAudio', audio)
  // After the scenes of the last project have gone.
  root.contribute('beforeRestore', 2, async () => audio.refresh())
  root.contribute('pageReturns', 10, () => ADDITIONAL_DIRECTION_IDS.forEach((id) => audio.move(id)))
  root.atShutdown('subscriptions', 3, project.subscribe(audio.refresh))
  root.need('lateMaterials').subscribe(({ materialId }) => audio.findAgain(materialId))
  root.atShutdown('physical-output', 1, audio.dispose)
}

function followScenes(root: Root): void {
  const outputs = root.need('outputs')
  let published = 0

  root.contribute('sceneFollowers', 5, (event) => {
    const shown = shownProgram(event)
    if (!shown) return
    const { revision, presentation, transition } = shown
    outputs.primaryFacade
      .present({
        revision: ++published,
        finalCompositionSceneRevision: revision,
        presentation,
        overlays: root.find('studioOverlays')?.snapshot() ?? { slots: [] },
        transition,
      })
      .catch((error: unknown) => console.error('[LYR2 OUTPUT PRESENT FAILED]', error))
  })
  root.contribute('directionFollowers', 9, (directionId, event, shown) => {
    const program = shownProgram(event)
    if (!program || !isAdditionalDirection(directionId)) return
    const { revision, transition } = program
    outputs
      .publishProgram(
        {
          revision,
          finalCompositionSceneRevision: revision,
          presentation: shown.program,
          overlays: { slots: [] },
          transition,
        },
        directionId,
      )
      .catch((error: unknown) => console.error('[LYR2 DIRECTION OUTPUT FAILED]', directionId, error))
    const audio = root.need('physicalAudio')
    // Shown anew after a change of its settings, it goes on where it is.
    if (event.type === 'scene.program.committed.v1' && event.refreshedMaterialId === undefined) audio.move(directionId)
    else audio.refresh()
  })
}

const PLAYBACK: readonly string[] = [
  'video.playback.changed.v1',
  'video.position.changed.v1',
  'audio-material.playback.changed.v1',
  'audio-material.position.changed.v1',
]

/** A film or a song that is paused or moved on a further output is so for the ear as well. */
function followPlayback(root: Root): Unsubscribe[] {
  const audio = root.need('physicalAudio')
  const follow = (event: object): void => {
    const surface = ownField(event, 'surface')
    if (!PLAYBACK.includes(String(ownField(event, 'type'))) || !isAdditionalDirection(surface)) return
    if (ownField(event, 'purpose') === 'clock-observation') return
    audio.move(surface, String(ownField(ownField(event, 'material'), 'id')))
  }
  return [root.need('videos').subscribe(follow), root.need('audioMaterials').subscribe(follow)]
}

function publishOutputs(root: Root): void {
  const { shell } = root
  const outputs = root.need('outputs')
  const audio = root.need('physicalAudio')
  const send = (channel: string, payload: unknown) => root.find('operatorChannels')?.send(channel, payload)

  const refreshRates = (): void => {
    const summaries = outputs.snapshot()
    const rateOf = (id: DirectionId) => outputCompositorRate(id, summaries, root.find('encodingRate')?.(id))
    root.find('mainCompositor')?.setFrameRate(rateOf('main'))
    const further = root.find('directionCompositors')
    for (const id of ADDITIONAL_DIRECTION_IDS) if (further?.has(id)) further.get(id).setFrameRate(rateOf(id))
  }
  root.provide('refreshCompositorRates', refreshRates)

  const ends: Unsubscribe[] = [
    ...followPlayback(root),
    outputs.primaryFacade.subscribe((event) => send(CHANNEL.outputEvent, event)),
    outputs.subscribe((event) => {
      if (event.type !== 'physical.outputs.changed.v1') {
        if (isAdditionalDirection((event as OutputEvent).outputId)) send('lyr2:direction:output', event)
        return
      }
      refreshRates()
      const onAir = event.outputs.filter(({ state }) => isShowing(state))
      root.find('operatorWindowRules')?.leaveDisplays(onAir.map(({ displayId }) => displayId))
      for (const outputId of ADDITIONAL_DIRECTION_IDS)
        send('lyr2:direction:output', { type: event.type, outputId, snapshot: outputs.facade(outputId).snapshot() })
      audio.refresh()
    }),
    root.need('directionScenes').subscribeAll((event) => {
      const sourceDirectionId = event.directionId ?? 'main'
      // Who starts and stops what turns by itself has heard of the event before.
      const told = directionSceneWithTurns(root, event, sourceDirectionId)
      for (const directionId of ADDITIONAL_DIRECTION_IDS) {
        if (outputs.sourceDirection(directionId) !== sourceDirectionId) continue
        const sourceMode = sourceDirectionId === directionId ? 'independent' : 'main'
        send('lyr2:direction:scene', { ...told, directionId, sourceDirectionId, sourceMode })
      }
    }),
  ]

  const reconciles = createSerialQueue()
  ends.push(
    watchDisplayInventory({
      displays: shell.displays,
      changed: () => send(CHANNEL.outputEvent, { type: DISPLAY_INVENTORY_CHANGED }),
      noticed(reason) {
        for (const follow of root.contributions('displayFollowers')) follow(reason)
        reconciles
          .run(() => outputs.reconcile(reason))
          .catch((error: unknown) => console.error('[LYR2 OUTPUT DISPLAY RECONCILE FAILED]', reason, error))
      },
    }),
  )
  root.atShutdown('subscriptions', 3, () => {
    for (const end of ends) end()
  })

  const project = root.need('projectCoordinator')
  const run = createOutputCommands({
    outputs,
    resolution: root.need('mainOutputResolution'),
    scenes: root.need('directionScenes'),
    project: root.need('projectService'),
    catalog: () => project.snapshot()?.workspace.catalog,
    displays: root.need('listDisplays'),
    refreshRates,
  })
  root.contribute('shellRequests', 4, { channel: CHANNEL.outputCommand, run })
}

/** Without native pictures nothing can leave the operator's window, and its buttons stay off. */
const withFrames = (step: (root: Root) => unknown) => (root: Root) =>
  root.shell.capabilities.nativeFrames ? step(root) : undefined

export const outputsSection: MainSection = {
  name: 'outputs',
  steps: {
    29: buildResolution,
    50: withFrames(buildCoverAndDisplays),
    51: withFrames(async (root) => {
      await buildOutputs(root)
      buildPhysicalAudio(root)
      followScenes(root)
    }),
    61: withFrames(publishOutputs),
    /** The test chart is called for when nobody has time to wait for it. */
    79: withFrames((root) => {
      const chart = root.need('testChart')
      root
        .need('mainCompositor')
        .prewarmOverlays([chart])
        .catch((error: unknown) => console.error('[LYR2 OVERLAY PREWARM FAILED]', chart.slot, error))
    }),
  },
}
