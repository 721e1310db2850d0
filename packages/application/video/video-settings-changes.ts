import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import { MATERIAL_SURFACES } from '#contracts/presentation/material-surfaces.ts'
import type { VideoSettingsEvent, VideoSupersededAnswer } from '#contracts/video/video-event.ts'
import type { VideoSettingsPatch } from '#contracts/video/video-settings-patch.ts'
import type { VideoSettings } from '#contracts/video/video-settings.ts'
import { footageTimeAtSourcePosition, sourcePositionAtFootageTime } from '#domain/video/footage-timeline.ts'
import type { FootageFile, VideoFiles } from '#ports/video/video-files.ts'
import type { MaterialOperationScope } from '../core/material-operation-scope.ts'
import type { MaterialProject } from '../material/material-library.ts'
import {
  adoptFootage,
  playableSettings,
  releaseFootage,
  sourceRange,
  type ReadyVideo,
  type VideoResource,
} from './video-resource.ts'
import { nativeLayersOf, sourceOf, type ShownVideo, type VideoDecoders, type VideoSurfaces } from './video-surfaces.ts'

export interface VideoSettingsChangesOptions {
  readonly files: Pick<VideoFiles, 'preparePingPong'>
  readonly decoders: VideoDecoders | undefined
  readonly surfaces: VideoSurfaces
  readonly scope: MaterialOperationScope
  readonly project: MaterialProject
  readonly need: (materialId: string) => ReadyVideo
  /** Shows the film anew wherever it stands. */
  readonly refreshMaterial: (materialId: string) => Promise<unknown>
  /** Tells that the settings are stored. */
  readonly changed: (materialId: string) => VideoSettingsEvent
}

/** These change nothing that would have to be made anew. */
const LIGHT: readonly string[] = ['autoplay', 'restartOnShow', 'pauseOnHide', 'muted', 'volume', 'loop']
const CANCELLED: readonly unknown[] = ['ABORT_ERR', 'VIDEO_PINGPONG_SUPERSEDED']

const isCancellation = (error: unknown) =>
  CANCELLED.includes(errorCode(error)) || (error instanceof Error && error.name === 'AbortError')

/** Changes how films play. A range or a way of repeating may need a new file first; whatever is newer wins. */
export function createVideoSettingsChanges({
  files,
  decoders,
  surfaces,
  scope,
  project,
  need,
  refreshMaterial,
  changed,
}: VideoSettingsChangesOptions) {
  function store(materialId: string, settings: Readonly<Record<string, unknown>>): void {
    project.updateActive((document) => {
      const material = document.workspace.materials.find(({ id }) => id === materialId)
      if (!material) throw codedError('VIDEO_NOT_READY', 'VIDEO не готово.')
      material.settings = { ...material.settings, ...settings }
    })
  }

  const layersOf = (materialId: string): readonly ShownVideo[] =>
    surfaces
      .all()
      .flatMap(([, presentation]) => nativeLayersOf(presentation) as readonly ShownVideo[])
      .filter((layer) => layer.materialId === materialId)

  /** Decoders follow at once, also within a composition that can't be shown anew while a camera of it is away. */
  async function applyToDecoders(materialId: string): Promise<void> {
    const { volume, muted, pauseOnHide } = need(materialId).settings
    await Promise.all(
      layersOf(materialId).map(async (layer) => {
        const sourceId = sourceOf(layer) ?? ''
        try {
          await decoders?.control(sourceId, { settings: { volume, muted, pauseOnHide } })
        } catch (error) {
          // The film may have left its surface meanwhile.
          if (decoders?.has(sourceId)) throw error
        }
      }),
    )
  }

  /**
   * What plays within its new range goes on: another decoder would begin where the film was when it was asked for. Compositions
   * go on with it, too.
   */
  async function moveRange(materialId: string): Promise<void> {
    const { settings, resource } = need(materialId)
    const { start, end } = sourceRange(settings, resource.probe)
    const { trimStart, trimEnd } = playableSettings(settings, resource.probe)
    const own = layersOf(materialId).filter(({ trimPreview }) => !trimPreview)
    await Promise.all(
      own.map(async (layer) => {
        const sourceId = sourceOf(layer) ?? ''
        const position = (await decoders?.control(sourceId, {}))?.['time-pos'] ?? -1
        if (position >= start && position <= end) await decoders?.control(sourceId, { settings: { trimStart, trimEnd } })
      }),
    )
  }

  async function changeLightly(materialId: string, patch: VideoSettingsPatch): Promise<VideoSettingsEvent> {
    const { resource, settings } = need(materialId)
    store(materialId, patch)
    if (resource.pending) resource.pending = { ...resource.pending, ...patch } as VideoSettings
    if ('loop' in patch && !settings.pingPong) await refreshMaterial(materialId)
    await applyToDecoders(materialId)
    return changed(materialId)
  }

  function wanted({ resource, settings }: ReadyVideo, patch: VideoSettingsPatch): VideoSettings {
    const { probe } = resource
    const next = { ...(resource.pending ?? settings), ...patch } as VideoSettings
    const trimStart = Math.min(Math.max(0, Number(next.trimStart) || 0), probe.duration)
    const trimEnd = next.trimEnd === null ? null : Math.min(next.trimEnd, probe.duration)
    if (trimEnd !== null && trimEnd < trimStart)
      throw codedError('VIDEO_TRIM_INVALID', 'Конец диапазона должен быть позже начала.')
    const ranged = { ...next, trimStart, trimEnd }
    return next.pingPong ? playableSettings(ranged, probe) : ranged
  }

  async function makeFootage(resource: VideoResource, settings: VideoSettings): Promise<FootageFile | undefined> {
    if (!settings.pingPong) return undefined
    const making = new AbortController()
    resource.making = making
    const range = sourceRange(settings, resource.probe)
    return files.preparePingPong(resource.location, { ...range, signal: making.signal })
  }

  /** Everybody goes on at the same picture of the film, whatever now plays it. */
  function carryPositions(materialId: string, before: FootageFile | undefined): void {
    const { settings, resource } = need(materialId)
    const { footage, probe } = resource
    const { start, end } = sourceRange(settings, probe)
    for (const surface of MATERIAL_SURFACES) {
      const state = surfaces.states[surface].get(materialId)
      if (!state) continue
      const source =
        before && !state.trimPreview
          ? sourcePositionAtFootageTime(state.position, before)
          : { position: state.position, direction: 'forward' as const }
      const at = source ?? { position: start, direction: 'forward' as const }
      // Its last picture would flash up before it begins again.
      const last = settings.loop && at.position > end ? start : end
      const position = footage
        ? (footageTimeAtSourcePosition(at.position, footage, at.direction) ?? 0)
        : Math.min(Math.max(at.position, start), last)
      surfaces.setState(surface, materialId, { position, playing: state.playing })
    }
  }

  async function changeFully(materialId: string, patch: VideoSettingsPatch): Promise<VideoSettingsEvent | VideoSupersededAnswer> {
    const token = scope.begin()
    const video = need(materialId)
    const { resource } = video
    const superseded = { type: 'video.settings.superseded.v1', materialId } as const
    const pending = wanted(video, patch)
    resource.pending = pending
    resource.making?.abort()
    const revision = ++resource.revision
    const isCurrent = () => resource.revision === revision && scope.current(token) && findResource(materialId) === resource

    let footage: FootageFile | undefined
    try {
      footage = await makeFootage(resource, pending)
    } catch (error) {
      if (resource.revision === revision) resource.pending = undefined
      if (isCancellation(error)) return superseded
      throw error
    }
    if (!isCurrent()) {
      footage?.release()
      return superseded
    }
    const { autoplay, restartOnShow, pauseOnHide, loop, pingPong, trimStart, trimEnd, muted, volume } =
      resource.pending ?? pending
    const before = resource.footage
    try {
      store(materialId, { autoplay, restartOnShow, pauseOnHide, loop, pingPong, trimStart, trimEnd, muted, volume })
    } catch (error) {
      footage?.release()
      throw error
    } finally {
      resource.pending = undefined
    }
    adoptFootage(resource, footage)
    carryPositions(materialId, before)
    resource.arriving++
    try {
      // A decoder that can't follow is replaced.
      if (!before && !footage) await moveRange(materialId).catch(() => undefined)
      // Nobody will ask again for one that plays as it was: it must not go on hidden when it is replaced.
      decoders?.clearWarm(materialId).catch(() => undefined)
      await refreshMaterial(materialId)
    } finally {
      resource.arriving--
    }
    if (!isCurrent()) return superseded
    releaseFootage(resource, (old) => old === revision || isShown(materialId, old))
    await applyToDecoders(materialId)
    return changed(materialId)
  }

  function findResource(materialId: string): VideoResource | undefined {
    try {
      return need(materialId).resource
    } catch {
      return undefined
    }
  }

  const isShown = (materialId: string, revision: number) => layersOf(materialId).some((layer) => layer.revision === revision)

  return async function updateSettings({
    materialId,
    patch,
  }: {
    readonly materialId: string
    readonly patch: VideoSettingsPatch
  }): Promise<VideoSettingsEvent | VideoSupersededAnswer> {
    const keys = Object.keys(patch)
    return keys.length > 0 && keys.every((key) => LIGHT.includes(key))
      ? changeLightly(materialId, patch)
      : changeFully(materialId, patch)
  }
}
