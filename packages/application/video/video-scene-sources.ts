import type { ResourceLease } from '#contracts/core/envelopes.ts'
import {
  isLiveMaterialSurface,
  isPreviewMaterialSurface,
  type MaterialSurface,
} from '#contracts/presentation/material-surfaces.ts'
import type { SceneSource, SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import type { FootageDescriptor } from '#contracts/video/footage-descriptor.ts'
import type { VideoPlaybackState } from '#contracts/video/video-event.ts'
import type { VideoSettings } from '#contracts/video/video-settings.ts'
import type { VideoSourceRequest } from '#ports/video/decoder-process.ts'
import type { FootageFile, VideoFiles } from '#ports/video/video-files.ts'
import type { MaterialOperationScope } from '../core/material-operation-scope.ts'
import { filmStart } from './film-start.ts'
import { frameSeconds, playableSettings, sourceRange, type ReadyVideo } from './video-resource.ts'
import type { ShownVideo, VideoDecoders, VideoSurfaces } from './video-surfaces.ts'

export interface VideoSceneSourcesOptions {
  readonly files: Pick<VideoFiles, 'prepare' | 'preparePlayback'>
  readonly decoders: VideoDecoders | undefined
  readonly surfaces: VideoSurfaces
  readonly scope: MaterialOperationScope
  readonly find: (materialId: string) => ReadyVideo | undefined
  /** Follows the file of a film that was saved anew. */
  readonly lookAgain: (materialId: string) => Promise<void>
  readonly preparePageFile: (location: string, materialId: string) => Promise<string>
}

export interface VideoSceneSourceRequest extends SceneSourceRequest {
  readonly prewarmOnly?: boolean
}

/** What a page may know of the file: the rest of it stays here. */
function descriptorOf(file: FootageFile): FootageDescriptor {
  const { frameRate, forwardFrameCount, cycleFrameCount, sourceStart, sourceEnd, sourceLast } = file
  return { frameRate, forwardFrameCount, cycleFrameCount, sourceStart, sourceEnd, sourceLast }
}

const SAME_POSITION = 0.0001
const SILENCE_DB = -90

/** Makes films ready to be shown: which range, from where, on which decoder. */
export function createVideoSceneSources({
  files,
  decoders,
  surfaces,
  scope,
  find,
  lookAgain,
  preparePageFile,
}: VideoSceneSourcesOptions) {
  /** Nothing for a film that left while its range was being chosen: it stood wherever the operator looked for its bounds. */
  function standingOn(surface: MaterialSurface, materialId: string): VideoPlaybackState | undefined {
    const state = surfaces.states[surface].get(materialId)
    return state?.trimPreview && !surfaces.shown(surface, materialId) ? undefined : state
  }

  function effectiveSettings(
    { settings, resource }: ReadyVideo,
    { footage, trimPreview }: { readonly footage: boolean; readonly trimPreview: boolean },
    { compositionLayer, queueVideoLoop }: SceneSourceRequest,
  ): VideoSettings {
    const { duration } = resource.probe
    const whole = { ...settings, trimStart: 0 }
    const own = footage
      ? { ...whole, pingPong: true, muted: true, loop: true, trimEnd: resource.footage?.duration ?? duration }
      : trimPreview
        ? { ...whole, pingPong: false, loop: false, trimEnd: duration }
        : playableSettings(settings, resource.probe)
    if (compositionLayer) {
      const { loop = own.loop, gainDb, role } = compositionLayer
      return { ...own, loop, compositionGainDb: gainDb ?? (role === 'window' ? 0 : SILENCE_DB) }
    }
    return queueVideoLoop ? { ...own, loop: queueVideoLoop.enabled } : own
  }

  async function resolveSceneSource(
    materialId: string,
    request: VideoSceneSourceRequest = {},
  ): Promise<SceneSource<ShownVideo> | null> {
    const { surface = 'preview', sourceSurface = surface, compositionLayer, prewarmOnly = false, signal } = request
    // Whoever puts a film on Preview is to see its file as it is now. What is on air goes on.
    if (isPreviewMaterialSurface(surface) && surface === sourceSurface) await lookAgain(materialId)
    const video = find(materialId)
    if (!video) return null
    const { resource } = video
    const { probe, location } = resource
    const queueVideoLoop = surface === 'program' && !compositionLayer ? request.queueVideoLoop : undefined
    const trimPreview =
      !compositionLayer && isPreviewMaterialSurface(surface) && standingOn(sourceSurface, materialId)?.trimPreview === true
    const footage = video.settings.pingPong && !trimPreview ? resource.footage : undefined
    const base = footage ? 0 : sourceRange(video.settings, probe).start
    const asked = { ...request, queueVideoLoop: queueVideoLoop ?? null }
    const { state, restarts } = filmStart(video, {
      ...asked,
      base,
      surface,
      sourceSurface,
      before: (asked.programVideoClock as VideoPlaybackState | undefined) ?? standingOn(sourceSurface, materialId),
    })
    const settings = effectiveSettings(video, { footage: footage !== undefined, trimPreview }, asked)

    const end = footage?.duration ?? probe.duration
    const lastFrame = end > 0 ? Math.max(0, end - frameSeconds(probe)) : Infinity
    const position = Math.min(Math.max(0, state.position), lastFrame)
    const hasAudio = probe.hasAudio && !footage
    const gain = Number(settings['compositionGainDb'] ?? 0)
    const isHeard =
      hasAudio && !surface.startsWith('physical-') && (!compositionLayer || (isLiveMaterialSurface(surface) && gain > SILENCE_DB))

    const isFrame = compositionLayer?.role === 'frame'
    // Pages play all footage as it is.
    if (isFrame && !footage && resource.pageCopy === undefined) {
      const playable = await preparePageFile(location, materialId)
      resource.pageCopy = playable === location ? null : playable
    }
    const variant = footage ? `&variant=pingpong&revision=${resource.playedRevision}` : isFrame ? '&variant=page' : ''

    const presentation = {
      kind: 'video' as const,
      materialId,
      url: `lyr-video://media/${encodeURIComponent(materialId)}?surface=${surface}${variant}`,
      width: probe.width,
      height: probe.height,
      frameRate: 1 / frameSeconds(probe),
      duration: end,
      position,
      playing: state.playing,
      ended: state.ended === true,
      hasAudio,
      settings,
      trimPreview,
      revision: resource.playedRevision,
      ...(request.queueVideoLoop !== undefined && surface === 'program' && { queueVideoLoop: request.queueVideoLoop }),
      footage: footage ? descriptorOf(footage) : null,
    }
    if (!decoders || (isFrame && !isHeard)) return { materialId, presentation }

    const token = scope.begin(signal && { signal })
    const path = footage?.location ?? (await files.preparePlayback(location))
    // A copy made for playing has times of its own.
    const { frameCount, clockStart, firstPicture, soundEnd } = footage || path === location ? probe : await files.prepare(path)
    scope.assertCurrent(token)
    if (find(materialId)?.resource !== resource) throw new Error('VIDEO_SOURCE_REPLACED')

    const wish: VideoSourceRequest = {
      materialId,
      surface,
      location: path,
      version: probe.version,
      width: probe.width,
      height: probe.height,
      frameCount,
      clockStart,
      firstPicture,
      soundEnd,
      frameRate: probe.frameRate,
      rotation: footage ? 0 : probe.rotation,
      interlaced: !footage && probe.interlaced === true,
      hdr: probe.hdr === true,
      alphaApart: probe.alphaApart === true,
      duration: end,
      position,
      playing: state.playing,
      trimStart: settings.trimStart,
      trimEnd: settings.trimEnd ?? end,
      loop: settings.loop,
      trimPreview,
      hasAudio: isHeard,
      settings,
      revision: footage ? resource.playedRevision : 0,
      resetPosition: restarts,
      ...(compositionLayer && { compositionKey: compositionLayer.key, renderBounds: compositionLayer.bounds }),
      keepWarm: !compositionLayer && (surface === 'preview' || surface === 'program' || !settings.pauseOnHide),
      forceNew: !compositionLayer && (surface !== sourceSurface || restarts),
      ...handOver(materialId, surface, sourceSurface, {
        restarts,
        base,
        trimPreview,
        prewarmOnly: prewarmOnly || !!compositionLayer,
      }),
    }
    if (prewarmOnly) {
      await decoders.prewarm(wish)
      return null
    }
    const source = await decoders.prepare(wish)
    // The lowest layer of a composition may lend it nothing but its sound.
    const key = isFrame ? 'audioNativeSourceId' : 'nativeSourceId'
    return {
      materialId,
      resourceLease: source.resourceLease satisfies ResourceLease,
      presentation: { ...presentation, position: source.position ?? position, [key]: source.sourceId },
    }
  }

  /** In a take the decoder of Preview itself goes on air: nothing starts anew, and the picture does not jump. */
  function handOver(
    materialId: string,
    surface: MaterialSurface,
    sourceSurface: MaterialSurface,
    { restarts, base, trimPreview, prewarmOnly }: { restarts: boolean; base: number; trimPreview: boolean; prewarmOnly: boolean },
  ): Pick<VideoSourceRequest, 'reuseSourceId' | 'reuseAtPosition'> {
    if (prewarmOnly || surface === sourceSurface) return {}
    const shown = surfaces.shown(sourceSurface, materialId)
    const state = surfaces.states[sourceSurface].get(materialId)
    const standsAtBase = !state || (!state.playing && Math.abs(state.position - base) <= SAME_POSITION)
    if (!shown?.nativeSourceId || !decoders?.has(shown.nativeSourceId)) return {}
    if ((restarts && !standsAtBase) || shown.trimPreview !== trimPreview) return {}
    return { reuseSourceId: shown.nativeSourceId, ...(restarts && { reuseAtPosition: true }) }
  }

  return Object.freeze({ resolveSceneSource })
}
