import { join } from 'node:path'
import { createPhysicalLoopPcmCache, type PhysicalLoopPcmCache } from '#adapters/audio/physical-loop-pcm-cache.ts'
import { createPlayableAudioFiles, type PlayableAudioFiles } from '#adapters/audio/playable-audio-files.ts'
import type { RuntimeTool } from '#adapters/tools/runtime-tool-paths.ts'
import { createAudioMaterialCommandHandler } from '#application/audio/audio-material-command-handler.ts'
import { createAudioMaterialService, type AudioMaterialService } from '#application/audio/audio-material-service.ts'
import { followPhysicalSurfaces } from '#application/scene/follow-physical-surfaces.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import type { LoopPcm, LoopPcmRequest } from '#contracts/audio/loop-pcm.ts'
import type { CommandEnvelope } from '#contracts/core/envelopes.ts'
import type { Material } from '#contracts/project/project-document.ts'
import { createAudioPreparationBridge } from '../../adapters/audio/audio-preparation-bridge.ts'
import { playerScheme } from '../../adapters/media-schemes/media-file-scheme.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    playableAudio: PlayableAudioFiles
    /** The sound of loops, as samples. */
    loopPcm: PhysicalLoopPcmCache
    audioMaterials: AudioMaterialService
  }
}

const isSounding = ({ kind }: Material) => kind === 'video' || kind === 'audio'

/** Files for the page's own players. */
function buildPlayableAudio(root: Root): void {
  const { application } = root.shell
  const tools = root.need('runtimeTools')
  const playable = createPlayableAudioFiles({
    directory: join(application.folder('userData'), 'independent-audio-cache'),
    resolveBinary: (tool) => tools.resolve(tool as RuntimeTool),
  })
  root.provide('playableAudio', playable)
  root.atShutdown('overlay-video-cache', 1, playable.dispose, { together: true })
  const handler = playerScheme({
    prepare: playable.prepareSong,
    newPlaceOf: (path) => root.find('audioMaterials')?.newPlaceOf(path),
    heldFile: (path) => root.find('heldFiles')?.of(path),
  })
  root.contribute('mediaAddresses', 6, { scheme: 'lyr-player', handler })
}

function buildLoopPcm(root: Root): void {
  const tools = root.need('runtimeTools')
  const cache = createPhysicalLoopPcmCache({
    directory: join(root.shell.application.folder('userData'), 'physical-loop-pcm'),
    resolveBinary: (tool) => tools.resolve(tool as RuntimeTool),
  })
  root.provide('loopPcm', cache)
  root.atShutdown('overlay-video-cache', 2, cache.dispose)
}

/** The page names what it opens. */
const isOwnLease = (id: unknown): id is string => typeof id === 'string' && /^[\da-f-]{36}$/i.test(id)

function offerLoops(root: Root): void {
  const cache = root.need('loopPcm')
  const project = root.need('projectCoordinator')

  async function open(request: Extract<LoopPcmRequest, { action: 'open' }>): Promise<LoopPcm> {
    const { requestId } = request
    if ('location' in request)
      return cache.open(await root.need('playableAudio').prepareSong(request.location), request.duration, requestId)
    const { materialId } = request
    const material = project.snapshot()?.workspace.materials.find(({ id }) => id === materialId)
    const path =
      material && isSounding(material) && material.settings['loop'] === true ? material.source.lastKnownPath : undefined
    if (!path) throw new Error('Аудиоматериал недоступен.')
    const duration = root.find('videos')?.roundOf(materialId) ?? Number(material?.metadata?.['duration'])
    return cache.open(path, duration, requestId)
  }

  const end = root
    .need('operatorChannels')
    .handle('lyr2:material-audio:physical-loop', 'AUDIO_FILE_SENDER_DENIED', (request: LoopPcmRequest) => {
      const { action } = request
      if (action === 'read') return cache.read(request.id, request.start, request.frames)
      if (action === 'close' && isOwnLease(request.id)) return cache.close(request.id)
      if (action === 'open' && isOwnLease(request.requestId)) return open(request)
      throw new Error('PCM_ACTION_INVALID')
    })
  root.atShutdown('overlay-video-cache', 1, end, { together: true })
}

function offerMaterialFiles(root: Root): void {
  const project = root.need('projectCoordinator')
  const end = root
    .need('operatorChannels')
    .handle('lyr2:material-audio:file', 'AUDIO_FILE_SENDER_DENIED', (materialId: string) => {
      const material = project.snapshot()?.workspace.materials.find(({ id }) => id === materialId)
      const path = material && isSounding(material) ? material.source.lastKnownPath : undefined
      if (!path) throw new Error('Аудиоматериал недоступен.')
      return root.need('playableAudio').prepare(path)
    })
  root.atShutdown('overlay-video-cache', 1, end, { together: true })
}

function buildAudioMaterials(root: Root): void {
  const preparation = createAudioPreparationBridge({
    channels: root.shell.channels,
    getWindow: () => root.find('operatorWindow'),
  })
  root.atShutdown('audio-preparation', 1, preparation.dispose)
  const service = createAudioMaterialService({
    locateFile: root.need('mediaFiles').locateAudio,
    projectCoordinator: root.need('projectCoordinator'),
    idFactory: root.idFactory,
    removeMaterial: root.need('materialRemoval').removeMaterial,
    onMaterialChanged: root.need('materialRefresh').refreshMaterial,
    prepareAudioSource: preparation.prepare,
  })
  root.provide('audioMaterials', service)
  root.atShutdown('media', 1, service.dispose, { together: true })
  service.subscribe(
    (event) => event.type === 'audio-material.ready.v1' && root.need('lateMaterials').bringBack(event.material.id),
  )
  root.contribute('sceneSourceOwners', 6, service)
  root.contribute('restoreOwners', 6, { name: 'Аудиоматериалы', restore: service.synchronizeProject })
  root.contribute('idleBeforeSave', 5, service.whenIdle)
  root.contribute('positionTables', 5, service.snapshotPositions)
  root.contribute('materialReleases', 6, { kind: 'audio', release: async (id) => service.releaseMaterial(id) })
  root.contribute('sceneFollowers', 6, service.commitScene)
  root.contribute('streamSceneFollowers', 5, service.commitStreamScene)
  root.contribute('directionFollowers', 5, followPhysicalSurfaces(service))
  root.contribute('playbacks', 3, service.playbackOn)

  const { handle } = createAudioMaterialCommandHandler({ service })
  /** The page's own players report under the names that services know. */
  const run = (command: CommandEnvelope) =>
    handle(command.type === 'audio-material.clock.v1' ? command : root.need('mapSurfaceCommand')(command))
  root.contribute('shellRequests', 9, { channel: CHANNEL.audioMaterialCommand, run })
  root.contribute('shellEvents', 9, { channel: CHANNEL.audioMaterialEvent, source: service })
  root.contribute('missedEvents', 6, { channel: CHANNEL.audioMaterialEvent, list: service.currentEvents })
  root.contribute('pageReturns', 6, () => root.need('materialRefresh').reviveShown('audio'))
}

export const audioMaterialsSection: MainSection = {
  name: 'audio materials',
  steps: {
    30: (root) => {
      buildPlayableAudio(root)
      buildLoopPcm(root)
    },
    34: buildAudioMaterials,
    67: (root) => {
      offerMaterialFiles(root)
      offerLoops(root)
    },
  },
}
