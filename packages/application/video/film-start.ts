import {
  isLiveMaterialSurface,
  isPreviewMaterialSurface,
  type MaterialSurface,
} from '#contracts/presentation/material-surfaces.ts'
import type { SceneSourceRequest } from '#contracts/scene/scene-source.ts'
import type { VideoPlaybackState } from '#contracts/video/video-event.ts'
import { hasRunToEnd } from '#domain/media/run-to-end.ts'
import { rangeOf, type ReadyVideo } from './video-resource.ts'

export interface FilmStart {
  readonly state: VideoPlaybackState
  readonly restarts: boolean
}

interface FilmStartRequest extends Pick<SceneSourceRequest, 'compositionLayer' | 'queueVideoLoop'> {
  /** Where the film's range begins. */
  readonly base: number
  readonly surface: MaterialSurface
  readonly sourceSurface: MaterialSurface
  /** How it stood or played on the surface that it comes from. */
  readonly before: VideoPlaybackState | undefined
}

/** Where a film begins or goes on when it comes to a surface, as in a take from Preview, and whether it plays there. */
export function filmStart(
  video: ReadyVideo,
  { base, surface, sourceSurface, before, compositionLayer, queueVideoLoop }: FilmStartRequest,
): FilmStart {
  const isTake = isLiveMaterialSurface(surface) && isPreviewMaterialSurface(sourceSurface)
  if (compositionLayer)
    return {
      state: { position: base, playing: isLiveMaterialSurface(surface) || compositionLayer.playing },
      restarts: isTake,
    }
  const from: VideoPlaybackState = before ?? { position: base, playing: false }
  const range = rangeOf(video)
  // Of a film that stands at its end, as when that was just chosen, the last picture would flash up before it repeats.
  const isOver = hasRunToEnd(from, { ...range, loops: range.loops && (from.playing || !isTake) })
  if (isTake) {
    const { settings, resource } = video
    const playing = Boolean(queueVideoLoop) || settings.autoplay
    // A film whose range is being chosen stands by the time of its file, which means nothing in its footage.
    const isElsewhere = from.trimPreview === true && settings.pingPong && resource.footage !== undefined
    const restarts = settings.restartOnShow || (playing && isOver) || isElsewhere
    return { state: { position: restarts ? base : from.position, playing, ended: isOver && !restarts }, restarts }
  }
  const isContinued = isPreviewMaterialSurface(surface) && surface !== sourceSurface
  const playing = from.playing && !isContinued
  return { state: { ...from, playing, ended: isOver && !playing }, restarts: false }
}
