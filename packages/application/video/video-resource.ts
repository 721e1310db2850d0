import type { Material } from '#contracts/project/project-document.ts'
import type { VideoCardFrame } from '#contracts/video/video-event.ts'
import type { VideoProbe } from '#contracts/video/video-probe.ts'
import { videoSettingsOf, type VideoSettings } from '#contracts/video/video-settings.ts'
import type { PlayableRange } from '#domain/media/run-to-end.ts'
import { videoFrameRate } from '#domain/video/video-frame-rate.ts'
import type { FootageFile } from '#ports/video/video-files.ts'

/** What is ready of one film of the open project. */
export interface VideoResource {
  location: string
  probe: VideoProbe
  /** What pages play instead of the file; null where they can play that, and nothing as long as nobody has asked. */
  pageCopy: string | null | undefined
  /** What plays instead of the file while it goes forth and back. */
  footage: FootageFile | undefined
  /** All that some page may still read, by the revision of the settings they were made for. */
  readonly footageByRevision: Map<number, FootageFile>
  /** Of the newest settings asked for, and of those that play: making footage for a change takes its time. */
  revision: number
  playedRevision: number
  /** Changes that are on their way to the surfaces. */
  arriving: number
  /** A change that still makes its footage. */
  pending: VideoSettings | undefined
  making: AbortController | undefined
  readonly thumbnails: AbortController
  thumbnailState: 'loading' | 'ready' | 'unavailable' | undefined
  thumbnailUrl: string | undefined
}

export interface ReadyVideo {
  readonly material: Material
  readonly resource: VideoResource
  readonly settings: VideoSettings
}

export const createVideoResource = (probe: VideoProbe, canPose: boolean): VideoResource => ({
  location: probe.location,
  probe,
  pageCopy: undefined,
  footage: undefined,
  footageByRevision: new Map(),
  revision: 0,
  playedRevision: 0,
  arriving: 0,
  pending: undefined,
  making: undefined,
  thumbnails: new AbortController(),
  thumbnailState: canPose ? 'loading' : undefined,
  thumbnailUrl: undefined,
})

export function adoptFootage(resource: VideoResource, footage: FootageFile | undefined): void {
  resource.footage = footage
  resource.playedRevision = resource.revision
  if (footage) resource.footageByRevision.set(resource.revision, footage)
}

/** Gives back the footage of all revisions that nobody shows any more. */
export function releaseFootage(resource: VideoResource, isShown: (revision: number) => boolean = () => false): void {
  for (const [revision, footage] of [...resource.footageByRevision]) {
    if (isShown(revision)) continue
    resource.footageByRevision.delete(revision)
    footage.release()
  }
}

export function closeVideoResource(resource: VideoResource): void {
  resource.making?.abort()
  resource.thumbnails.abort()
  resource.footage = undefined
  releaseFootage(resource)
}

const secondsOf = ({ duration }: VideoProbe) => (Number.isFinite(duration) ? Math.max(0, duration) : 0)

export function frameSeconds({ frameRate }: VideoProbe): number {
  const { numerator, denominator } = videoFrameRate(frameRate)
  return denominator / numerator
}

/** The part of the file that plays. */
export function sourceRange(settings: VideoSettings, probe: VideoProbe): { readonly start: number; readonly end: number } {
  const duration = secondsOf(probe)
  const start = Math.min(Math.max(0, Number(settings.trimStart) || 0), duration)
  const end = Math.min(duration, settings.trimEnd ?? duration)
  if (end > start || duration <= 0) return { start, end }
  // Two frames are the least that can be played.
  const span = Math.min(duration, 2 * frameSeconds(probe))
  const from = Math.min(start, duration - span)
  return { start: from, end: Math.min(duration, from + span) }
}

/** What plays of a film, in seconds of that: the footage forth and back, or the file. */
export function rangeOf({ settings, resource }: ReadyVideo): PlayableRange & { readonly base: number } {
  const { footage, probe } = resource
  const picture = frameSeconds(probe)
  if (settings.pingPong && footage) return { base: 0, end: footage.duration, picture, loops: true }
  const { start, end } = sourceRange(settings, probe)
  return { base: start, end, picture, loops: settings.loop }
}

/** Settings whose range can be played, however narrow the stored one is. */
export function playableSettings(settings: VideoSettings, probe: VideoProbe): VideoSettings {
  const { start, end } = sourceRange(settings, probe)
  return { ...settings, trimStart: start, trimEnd: settings.trimEnd === null ? null : end }
}

export function videoCardFrame(
  { id }: Pick<Material, 'id'>,
  { probe, ...resource }: VideoResource,
  canMove: boolean,
): VideoCardFrame {
  const url = `lyr-video://media/${encodeURIComponent(id)}?surface=card`
  const { width, height, duration } = probe
  const { thumbnailState, thumbnailUrl } = resource
  return {
    url,
    ...(thumbnailState && { thumbnailState }),
    ...(thumbnailUrl !== undefined && { thumbnailUrl }),
    ...(canMove && { motionThumbnailUrl: `${url}&variant=motion-thumbnail` }),
    width,
    height,
    duration,
    position: 0,
  }
}

export const readyVideo = (material: Material, resource: VideoResource): ReadyVideo => ({
  material,
  resource,
  settings: videoSettingsOf(material.settings),
})
