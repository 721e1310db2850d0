import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { locateAudioFile } from '#adapters/audio/locate-audio-file.ts'
import { assertReadable } from '#adapters/files/media-files.ts'
import { removeAbandonedWorkFolders } from '#adapters/files/work-folder.ts'
import { createRuntimeToolPaths, type RuntimeTool, type RuntimeToolPaths } from '#adapters/tools/runtime-tool-paths.ts'
import { TRANSPORT_WORK_FOLDERS } from '#adapters/video/transport-stream-remuxer.ts'
import { THUMBNAIL_WORK_FOLDERS } from '#adapters/video/video-thumbnails.ts'
import { createVideoSourceAdapter, type VideoSourceAdapter } from '#adapters/video/video-source-adapter.ts'
import { followPhysicalSurfaces } from '#application/scene/follow-physical-surfaces.ts'
import { createAirVideoReserve, type PrepareAirVideoReserve } from '#application/video/air-video-reserve.ts'
import { createNativeVideoWorkerPool, type NativeVideoWorkerPool } from '#application/video/decoder-pool.ts'
import { createNativeVideoSourceOwner, type NativeVideoSourceOwner } from '#application/video/native-video-source-owner.ts'
import { createVideoCommandHandler } from '#application/video/video-command-handler.ts'
import { createPreparePageFilm } from '#application/video/prepare-page-film.ts'
import { createVideoMaterialService, type VideoMaterialService } from '#application/video/video-material-service.ts'
import { PROJECT_SHELL_CHANNELS as CHANNEL } from '#contracts/channels/project-shell-channels.ts'
import type { CommandEnvelope } from '#contracts/core/envelopes.ts'
import { directionSurface } from '#contracts/output/directions.ts'
import { loadFrameTransport } from '#native/frame-transport/index.ts'
import type { DecoderFrames, DecoderSounds } from '#ports/video/decoder-process.ts'
import { videoScheme } from '../../adapters/media-schemes/media-file-scheme.ts'
import { createDecoderFrames } from '../../adapters/video/decoder-frames.ts'
import type { MainSection, Root } from '../root.ts'

declare module '../root.ts' {
  interface Services {
    /** Where the media tools and the native programs lie. */
    runtimeTools: RuntimeToolPaths
    videoSource: VideoSourceAdapter
    /** Whether the files of films and songs can be had. */
    mediaFiles: { readonly assertReadable: typeof assertReadable; readonly locateAudio: typeof locateAudioFile }
    videoWorkers: NativeVideoWorkerPool
    decoderFrames: DecoderFrames
    /** To be awaited before an output begins. */
    prepareAirVideoReserve: PrepareAirVideoReserve
    /** Starts the decoders that larger pictures need, unless somebody watches. */
    warmFor2160p: () => Promise<unknown>
    nativeVideos: NativeVideoSourceOwner
    videos: VideoMaterialService
    /** Brings the sound of decoders into the mix. */
    decoderSounds: DecoderSounds
  }
}

/** What a run of the studio may decode at once, whatever the machine. */
const MOST_DECODERS = 14
const DECODERS_FOR_2160P = 8
const WARM_FILE = 'video/internal-video-prewarm.mp4'

const isUltraHd = (root: Root) => root.need('mainOutputResolution').state().active === '2160p'

function buildVideoSource(root: Root): void {
  const { packaged, folder } = root.shell.application
  const paths = { packaged, resourcesPath: folder('resources'), appPath: folder('application') }
  const tools = root.provide('runtimeTools', createRuntimeToolPaths(paths))
  const source = createVideoSourceAdapter({ resolveBinary: (tool) => tools.resolve(tool as RuntimeTool) })
  root.provide('videoSource', source)
  root.provide('mediaFiles', { assertReadable, locateAudio: locateAudioFile })
  for (const folders of [TRANSPORT_WORK_FOLDERS, THUMBNAIL_WORK_FOLDERS])
    removeAbandonedWorkFolders(folders).catch((error: unknown) => console.error('[LYR2 VIDEO CLEANUP FAILED]', error))
  root.atShutdown('media', 1, source.dispose, { together: true })
}

function buildWorkerPool(root: Root): void {
  const { processes, application } = root.shell
  const script = fileURLToPath(new URL('./video-decoder-worker.js', import.meta.url))
  const pool = createNativeVideoWorkerPool({
    spawnWorker: () => processes.fork(script, { displayName: 'ЛИР Darave 2 — видео' }),
    warmFile: join(application.folder('application'), 'assets', WARM_FILE),
    maxWorkers: MOST_DECODERS,
    onError: (error) => console.error('[LYR2 VIDEO POOL FAILED]', error),
  })
  root.provide('videoWorkers', pool)
  root.provide('decoderFrames', createDecoderFrames({ transport: loadFrameTransport(), view: root.need('nativeFrames').view }))
  const isOnAir = () => root.contributions('runningOutputs').some((names) => names().length > 0)
  const reserve = createAirVideoReserve({ pool, isNeeded: () => isUltraHd(root), isOnAir, log: console.info })
  root.provide('prepareAirVideoReserve', reserve)
  root.provide('warmFor2160p', async () => {
    if (!isOnAir()) console.info('[LYR2 VIDEO POOL 4K READY]', JSON.stringify(await pool.start(DECODERS_FOR_2160P)))
  })
}

function buildNativeVideos(root: Root): void {
  const owner = createNativeVideoSourceOwner({
    frames: root.need('decoderFrames'),
    workerPool: root.need('videoWorkers'),
    audio: root.find('decoderSounds'),
    assertReadable: root.need('mediaFiles').assertReadable,
    maxSources: MOST_DECODERS,
    renderBoundsForSurface: (surface) =>
      surface === 'preview' || surface === 'program'
        ? root.need('mainOutputResolution').renderSize()
        : { width: 1920, height: 1080 },
    onClock: (clock) => root.find('videos')?.observeNativeClock(clock),
    onError(error, context) {
      console.error('[LYR2 NATIVE VIDEO FAILED]', context, error)
      root.find('videos')?.observeNativeFailure(error, context)
    },
  })
  root.provide('nativeVideos', owner)
  root.atShutdown('native-video', 1, owner.dispose)
  root.contribute('nativeSourceOwners', 1, {
    owns: (sourceId) => sourceId.startsWith('native-video:'),
    available: () => true,
    async ensure(sourceId) {
      if (!owner.has(sourceId)) throw new Error('Источник нативного видео уже закрыт.')
    },
    // Films are ended by whoever shows them.
    async stop() {},
    getFrameProviderHandle: owner.getFrameProviderHandle,
    retainForComposition: owner.retainForComposition,
    retainForPreview: owner.retainForPreview,
  })
  root.contribute('mainOutputVideos', 1, async (size) => {
    const restore = await owner.resizeMainSources(root.need('videos').mainSourceIds(), size)
    return { restore }
  })
}

function buildVideos(root: Root): void {
  const source = root.need('videoSource')
  const videos = createVideoMaterialService({
    source,
    projectCoordinator: root.need('projectCoordinator'),
    idFactory: root.idFactory,
    nativeSources: root.find('nativeVideos'),
    preparePageFile: createPreparePageFilm({
      playableFile: (location) => root.need('overlayVideos').playableFile(location),
      onLate: root.need('lateMaterials').bringBack,
    }),
    removeMaterial: root.need('materialRemoval').removeMaterial,
    onMaterialChanged: root.need('materialRefresh').refreshMaterial,
    onSurfaceChanged: root.need('surfaceRefresh'),
  })
  root.provide('videos', videos)
  root.atShutdown('media', 1, videos.dispose, { together: true })
  videos.subscribe((event) => event.type === 'video.ready.v1' && root.need('lateMaterials').bringBack(event.material.id))
  root.contribute('sceneSourceOwners', 5, videos)
  root.contribute('restoreOwners', 5, { name: 'Видео', restore: videos.synchronizeProject })
  root.contribute('positionTables', 4, videos.snapshotPositions)
  root.contribute('materialReleases', 5, { kind: 'video', release: async (id) => videos.releaseMaterial(id) })
  root.contribute('sceneActivations', 1, {
    everyDirection: true,
    prepare(changes, { directionId }) {
      const surfaces = directionId && (['preview', 'program'] as const).map((stage) => directionSurface(directionId, stage))
      return videos.prepareSceneActivation(changes, surfaces && { surfaces })
    },
  })
  root.contribute('sceneFollowers', 4, videos.commitScene)
  root.contribute('streamSceneFollowers', 4, videos.commitStreamScene)
  root.contribute('directionFollowers', 1, followPhysicalSurfaces(videos))
  root.contribute('playbacks', 2, videos.playbackOn)

  const { handle } = createVideoCommandHandler({ service: videos })
  const run = (command: CommandEnvelope) => handle(root.need('mapSurfaceCommand')(command))
  root.contribute('shellRequests', 8, { channel: CHANNEL.videoCommand, run })
  root.contribute('shellRequests', 8, { channel: CHANNEL.videoDialog, run: () => root.need('fileDialogs').openVideo() })
  root.contribute('shellEvents', 8, { channel: CHANNEL.videoEvent, source: videos })
  root.contribute('missedEvents', 5, { channel: CHANNEL.videoEvent, list: videos.currentEvents })
  const { getLocation, getMotionThumbnail } = videos
  root.contribute('mediaAddresses', 5, { scheme: 'lyr-video', handler: videoScheme({ getLocation, getMotionThumbnail }) })
}

const withFrames = (step: (root: Root) => void) => (root: Root) => {
  if (root.shell.capabilities.nativeFrames) step(root)
}

export const videosSection: MainSection = {
  name: 'videos',
  steps: {
    16: buildVideoSource,
    27: withFrames(buildWorkerPool),
    31: withFrames(buildNativeVideos),
    32: buildVideos,
    /** The first film must not wait for a process; the desk must not wait for the films. */
    77: withFrames((root) => {
      root
        .need('videoWorkers')
        .start(isUltraHd(root) ? DECODERS_FOR_2160P : undefined)
        .then((diagnostics) => console.info('[LYR2 VIDEO POOL READY]', JSON.stringify(diagnostics)))
        .catch(() => undefined)
    }),
  },
}
