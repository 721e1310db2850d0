import { codedError, failureOf } from '#contracts/core/coded-error.ts'
import { ownField } from '#contracts/core/shape.ts'
import type { MaterialRemovedEvent } from '#contracts/material/material-event.ts'
import type { MaterialImportPayload } from '#contracts/material/material-import.ts'
import { MATERIAL_SURFACES, type MaterialSurface } from '#contracts/presentation/material-surfaces.ts'
import type { Material, ProjectDocument } from '#contracts/project/project-document.ts'
import type { VideoEvent, VideoReadyEvent, VideoSettingsEvent } from '#contracts/video/video-event.ts'
import type { VideoProbe } from '#contracts/video/video-probe.ts'
import { DEFAULT_VIDEO_SETTINGS, videoSettingsOf, type VideoSettings } from '#contracts/video/video-settings.ts'
import { hasRunToEnd } from '#domain/media/run-to-end.ts'
import {
  footageTimeAtSourcePosition,
  sourcePositionAtFootageTime,
  type FootageDirection,
} from '#domain/video/footage-timeline.ts'
import { assertVideoSourcePort } from '#ports/core/port-checks.ts'
import type { VideoFiles } from '#ports/video/video-files.ts'
import { createMaterialOperationScope } from '../core/material-operation-scope.ts'
import { settlesWithin } from '../core/patiently.ts'
import { createPublisher } from '../core/publisher.ts'
import { appendMaterialToCatalogue, captureMaterialImportTarget } from '../material/material-import-target.ts'
import { createMaterialLibrary, type MaterialProject } from '../material/material-library.ts'
import { secondsOfRound } from './continuous-timeline.ts'
import type { VideoFailureContext } from './native-video-source-owner.ts'
import {
  adoptFootage,
  closeVideoResource,
  createVideoResource,
  rangeOf,
  readyVideo,
  sourceRange,
  videoCardFrame,
  type ReadyVideo,
  type VideoResource,
} from './video-resource.ts'
import { createVideoSceneSources } from './video-scene-sources.ts'
import { createVideoSettingsChanges } from './video-settings-changes.ts'
import { createVideoSurfaces, type VideoDecoders } from './video-surfaces.ts'
import { createVideoTransport } from './video-transport.ts'

export interface VideoMaterialServiceOptions {
  readonly source: VideoFiles
  readonly projectCoordinator: MaterialProject
  readonly idFactory: () => string
  /** Without them the pages play the files themselves. */
  readonly nativeSources?: VideoDecoders | undefined
  /** Pages play the frame of a composition themselves: answers where the film lies as one that they can play. */
  readonly preparePageFile?: (location: string, materialId: string) => Promise<string>
  readonly removeMaterial?: (materialId: string) => Promise<unknown>
  readonly onMaterialChanged?: (materialId: string) => Promise<unknown>
  readonly onSurfaceChanged?: (materialId: string, surface: MaterialSurface) => Promise<unknown>
}

/** What is read of a film without its file. */
const READ_BY_OTHERS = ['width', 'height', 'duration', 'hasAudio'] as const

/** A film that is ready does not wait longer for a disk to say whether its file has changed. */
const LOOK_MS = 2_000

type Range = Pick<VideoSettings, 'trimStart' | 'trimEnd'>

const NOT_READY = () => codedError('VIDEO_NOT_READY', 'VIDEO не готово.')

/** The films of the open project: from the file to every surface that shows them. */
export function createVideoMaterialService({
  source,
  projectCoordinator,
  idFactory,
  nativeSources,
  preparePageFile = async (location) => location,
  removeMaterial,
  onMaterialChanged = async () => {},
  onSurfaceChanged = async () => {},
}: VideoMaterialServiceOptions) {
  assertVideoSourcePort(source)
  const events = createPublisher<VideoEvent>()
  const scope = createMaterialOperationScope(projectCoordinator)
  const canMove = source.motionThumbnail !== undefined
  const surfaces = createVideoSurfaces({
    decoders: nativeSources,
    isReady: (materialId) => library.loaded.has(materialId),
    settingsOf: (materialId) => find(materialId)?.settings,
    publish: events.publish,
  })
  /** Decoders made ready for cards that the pointer rests on. */
  const prewarms = new Map<string, Promise<boolean>>()
  let warmEpoch = 0

  async function load(
    material: Pick<Material, 'id' | 'source'> & { readonly settings?: Material['settings'] },
  ): Promise<VideoResource> {
    const { lastKnownPath } = material.source
    if (!lastKnownPath) throw codedError('VIDEO_SOURCE_UNRESOLVED', 'VIDEO-файл требует повторного выбора.')
    const probe = await source.prepare(lastKnownPath)
    followFile(probe)
    const resource = createVideoResource(probe, source.thumbnail !== undefined)
    const settings = videoSettingsOf((library.find(material.id) ?? material).settings)
    if (settings.pingPong)
      adoptFootage(resource, await source.preparePingPong(resource.location, sourceRange(settings, resource.probe)))
    return resource
  }

  async function lacksFootage({ settings: stored, source: { lastKnownPath } }: Material): Promise<boolean> {
    const settings = videoSettingsOf(stored)
    if (!settings.pingPong || !lastKnownPath) return false
    const probe = await source.prepare(lastKnownPath)
    return !(await source.hasPingPong(probe.location, sourceRange(settings, probe)))
  }

  /** A film may have been replaced by another version: its older cards, and all that the project says of it, follow. */
  function followFile(probe: VideoProbe): void {
    const { location } = probe
    const metadata = metadataOf(probe)
    const isOutdated = ({ kind, source: { lastKnownPath }, metadata: known }: Material) =>
      kind === 'video' && lastKnownPath === location && READ_BY_OTHERS.some((field) => known?.[field] !== metadata[field])
    if (projectCoordinator.read((project) => project?.workspace.materials.some(isOutdated)))
      projectCoordinator.updateActive(({ workspace }) => {
        for (const material of workspace.materials.filter(isOutdated)) {
          const { trimStart, trimEnd } = videoSettingsOf(material.settings)
          const former = Number(material.metadata?.['duration'])
          // One that is just being copied comes in several lengths, and then whole. The studio may be started anew meanwhile.
          const last = material.metadata?.['chosenRange'] as Range | undefined
          const played = last && rangeWithin(last, former)
          const isLeft = played?.trimStart === trimStart && played.trimEnd === trimEnd
          // What played up to the end of the former one does so with any other.
          const chosenRange =
            last && isLeft ? last : { trimStart, trimEnd: trimEnd !== null && trimEnd >= former ? null : trimEnd }
          Object.assign(material.settings, rangeWithin(chosenRange, metadata.duration))
          material.metadata = { ...metadata, chosenRange }
        }
      })
    for (const [materialId, resource] of library.loaded) {
      if (resource.location !== location || resource.probe.version === probe.version) continue
      resource.probe = probe
      resource.pageCopy = undefined
      const material = library.find(materialId)
      if (material) library.adopt(material, resource)
      // What plays goes on; nothing else may begin with the old version.
      nativeSources?.clearWarm(materialId).catch((error: unknown) => observeNativeFailure(error, { materialId }))
    }
  }

  /** A file may be half written, or on a disk that sleeps: until it can be read there is only what was known of it before. */
  async function lookAgain(materialId: string): Promise<void> {
    const location = library.loaded.get(materialId)?.location
    if (location === undefined) return
    const look = source.prepare(location).then(followFile, () => undefined)
    await settlesWithin(look, LOOK_MS)
  }

  const library = createMaterialLibrary<'video', VideoResource, VideoReadyEvent>({
    kind: 'video',
    domain: 'video',
    projectCoordinator,
    idFactory,
    publish(event) {
      if (event.type === 'video.ready.v1') begin(event.material)
      events.publish(event)
    },
    load,
    // What is wrong with its file is told when it is loaded.
    takesMinutes: (material) => lacksFootage(material).catch(() => false),
    relocate(resource, { id, source: { lastKnownPath: place = resource.location } }) {
      const { location } = resource
      if (place === location) return
      resource.location = place
      nativeSources?.relocate(id, location, place)
      source.relocate(location, place).catch((error: unknown) => observeNativeFailure(error, { materialId: id }))
    },
    close: closeVideoResource,
    createMaterial,
    readyEvent: (resource, material) => ({
      type: 'video.ready.v1',
      material,
      frame: videoCardFrame(material, resource, canMove),
    }),
    failureCode: 'VIDEO_IMPORT_FAILED',
  })

  function find(materialId: string): ReadyVideo | undefined {
    const resource = library.loaded.get(materialId)
    const material = resource && library.find(materialId)
    return material && resource && readyVideo(material, resource)
  }

  function need(materialId: string): ReadyVideo {
    const video = find(materialId)
    if (!video) throw NOT_READY()
    return video
  }

  /** Stands where it stood when the project was saved. */
  function restorePositions(material: Material, resource: VideoResource): void {
    const video = readyVideo(material, resource)
    const { start, end } = sourceRange(video.settings, resource.probe)
    for (const surface of MATERIAL_SURFACES) {
      if (surfaces.states[surface].has(material.id)) continue
      const saved = material.positions?.[surface]
      const number = Number(ownField(saved, 'position') ?? saved)
      const position = Math.min(Math.max(Number.isFinite(number) && saved !== undefined ? number : start, start), end)
      const direction = ownField(saved, 'direction') === 'reverse' ? 'reverse' : 'forward'
      const { footage } = resource
      const own = footage ? (footageTimeAtSourcePosition(position, footage, direction satisfies FootageDirection) ?? 0) : position
      const ended = hasRunToEnd({ position: own }, rangeOf(video))
      surfaces.states[surface].set(material.id, { position: own, playing: false, ended })
    }
  }

  function begin(material: Material): void {
    const resource = library.loaded.get(material.id)
    if (!resource) return
    restorePositions(material, resource)
    void makePoster(material.id, resource)
  }

  async function makePoster(materialId: string, resource: VideoResource): Promise<void> {
    if (!source.thumbnail) return
    const { signal } = resource.thumbnails
    try {
      resource.thumbnailUrl = await source.thumbnail(resource.location, { signal })
      resource.thumbnailState = 'ready'
    } catch {
      resource.thumbnailState = 'unavailable'
    }
    const material = signal.aborted ? undefined : library.find(materialId)
    if (!material || library.loaded.get(materialId) !== resource) return
    const state = resource.thumbnailState
    events.publish({ type: `video.thumbnail.${state}.v1`, material, frame: videoCardFrame(material, resource, canMove) })
  }

  async function duplicateVideo({ materialId }: { readonly materialId: string }): Promise<VideoReadyEvent> {
    const token = scope.begin()
    const video = find(materialId)
    if (!video) throw new Error('Исходное видео недоступно.')
    const target = projectCoordinator.read((project) => captureMaterialImportTarget(project, 'studio'))
    const id = idFactory()
    const copy: Material = {
      ...structuredClone(video.material),
      id,
      name: `${video.material.name} — копия`,
      source: { ...structuredClone(video.material.source), uri: `external-file:${id}` },
      positions: {},
    }
    const resource = await load(copy)
    try {
      scope.assertCurrent(token)
      projectCoordinator.updateActive((document) => appendMaterialToCatalogue(document, copy, target))
    } catch (error) {
      closeVideoResource(resource)
      throw error
    }
    return library.adopt(copy, resource)
  }

  async function forgetDecoders(materialId: string): Promise<void> {
    warmEpoch++
    await prewarms.get(materialId)?.catch(() => undefined)
    surfaces.forget(materialId)
    await nativeSources?.clearWarm(materialId)
  }

  async function removeVideo({ materialId }: { readonly materialId: string }): Promise<MaterialRemovedEvent<'video'>> {
    if (!removeMaterial) throw codedError('VIDEO_REMOVE_OWNER_UNAVAILABLE', 'Удаление VIDEO недоступно.')
    if (!library.find(materialId)) throw codedError('VIDEO_NOT_FOUND', 'Видео отсутствует в проекте.')
    const event = await library.remove(materialId, removeMaterial)
    await forgetDecoders(materialId)
    return event
  }

  async function synchronizeProject(project: ProjectDocument, options: { readonly signal?: AbortSignal } = {}): Promise<void> {
    if (options.signal?.aborted) return
    scope.invalidate()
    const token = scope.begin(options)
    warmEpoch++
    await source.cancelPending()
    await Promise.allSettled([...prewarms.values()])
    await nativeSources?.clearWarm()
    if (!scope.current(token)) return
    surfaces.clear()
    await library.synchronizeProject(project, options)
  }

  const { resolveSceneSource } = createVideoSceneSources({
    files: source,
    decoders: nativeSources,
    surfaces,
    scope,
    find,
    lookAgain,
    preparePageFile,
  })
  const transport = createVideoTransport({
    decoders: nativeSources,
    surfaces,
    scope,
    need,
    find,
    refreshSurface: onSurfaceChanged,
    publish: events.publish,
  })
  const updateSettings = createVideoSettingsChanges({
    files: source,
    decoders: nativeSources,
    surfaces,
    scope,
    project: projectCoordinator,
    need,
    refreshMaterial: onMaterialChanged,
    changed(materialId): VideoSettingsEvent {
      const { material, resource } = need(materialId)
      const event = { type: 'video.settings.changed.v1', material, frame: videoCardFrame(material, resource, canMove) } as const
      events.publish(event)
      return event
    },
  })

  /** The pointer rests on a card: the film is ready before the click. */
  async function prepareMaterial({ materialId }: { readonly materialId: string }): Promise<{ readonly ready: boolean }> {
    if (!nativeSources) return { ready: true }
    const own = warmEpoch
    const running = prewarms.get(materialId)
    const work =
      running ??
      resolveSceneSource(materialId, { surface: 'preview', prewarmOnly: true })
        .then(() => true)
        .finally(() => prewarms.delete(materialId))
    prewarms.set(materialId, work)
    try {
      await work
    } catch (error) {
      if (own !== warmEpoch || !find(materialId)) return { ready: false }
      throw error
    }
    return { ready: own === warmEpoch }
  }

  function snapshotPositions(): Readonly<Record<string, Readonly<Record<string, unknown>>>> {
    const positions = [...library.loaded].map(([materialId, resource]) => {
      const own = MATERIAL_SURFACES.map((surface) => {
        const state = surfaces.states[surface].get(materialId)
        const { footage } = resource
        const time = Math.max(0, state?.position ?? 0)
        return [surface, footage && !state?.trimPreview ? sourcePositionAtFootageTime(time, footage) : time]
      })
      return [materialId, Object.fromEntries(own) as Record<string, unknown>] as const
    })
    return Object.fromEntries(positions)
  }

  return Object.freeze({
    importMaterial: (payload: MaterialImportPayload) => library.importMaterial(payload),
    duplicateVideo,
    removeVideo,
    releaseMaterial(materialId: string): void {
      library.releaseMaterial(materialId)
      forgetDecoders(materialId).catch((error: unknown) => observeNativeFailure(error))
    },
    synchronizeProject,
    snapshotPositions,
    prepareMaterial,
    resolveSceneSource,
    updateSettings,
    playback: transport.playback,
    seek: transport.seek,
    observeNativeClock: transport.observeNativeClock,
    observeNativeFailure,
    commitScene: surfaces.commitScene,
    commitStreamScene: surfaces.commitStreamScene,
    commitPhysicalSurface: surfaces.commitPhysicalSurface,
    releasePhysicalSurface: surfaces.releasePhysicalSurface,
    prepareSceneActivation: surfaces.prepareSceneActivation,
    playbackOn: (materialId: string, surface: MaterialSurface) => surfaces.states[surface].get(materialId),
    /** Seconds after which it begins anew when it repeats as a whole. */
    roundOf(materialId: string): number | undefined {
      const probe = library.loaded.get(materialId)?.probe
      return probe && secondsOfRound(probe)
    },
    /** The decoders of the main direction's stages. */
    mainSourceIds: () =>
      surfaces.all().flatMap(([surface, shown]) => {
        const id = surface === 'preview' || surface === 'program' ? shown?.nativeSourceId : undefined
        return id === undefined ? [] : [id]
      }),
    getLocation(materialId: string, variant = 'source', revision: string | null = null): string | undefined {
      const resource = library.loaded.get(materialId)
      if (variant === 'page') return resource?.pageCopy ?? resource?.location
      if (variant !== 'pingpong') return resource?.location
      const own = revision === null ? resource?.footage : resource?.footageByRevision.get(Number(revision))
      return own?.location
    },
    async getMotionThumbnail(materialId: string): Promise<Uint8Array | null> {
      const resource = library.loaded.get(materialId)
      const picture = (resource && (await source.motionThumbnail?.(resource.location))) ?? null
      return library.loaded.get(materialId) === resource && !resource?.thumbnails.signal.aborted ? picture : null
    },
    whenPrepared: library.whenPrepared,
    currentEvents: library.currentEvents,
    subscribe: events.subscribe,
    async dispose(): Promise<void> {
      scope.dispose()
      warmEpoch++
      await Promise.allSettled([...prewarms.values()])
      library.dispose()
      events.dispose()
    },
  })

  function observeNativeFailure(error: unknown, context: VideoFailureContext = {}): void {
    events.publish({ ...context, type: 'video.runtime.failed.v1', error: failureOf(error, 'NATIVE_VIDEO_SOURCE_FAILED') })
    transport.observeNativeLoss(context)
  }
}

export type VideoMaterialService = ReturnType<typeof createVideoMaterialService>

/** What plays of a film that came in place of another: all of it where nothing would be left of the chosen range. */
const rangeWithin = ({ trimStart, trimEnd }: Range, duration: number): Range =>
  duration > 0 && trimStart >= duration ? { trimStart: 0, trimEnd: null } : { trimStart, trimEnd }

function metadataOf(probe: VideoProbe) {
  const { width, height, duration, hasAudio, frameRate, rotation, codedWidth, codedHeight } = probe
  return { width, height, duration, hasAudio, frameRate, rotation, codedWidth, codedHeight }
}

function createMaterial(id: string, { probe }: VideoResource, location: string): Material {
  return {
    id,
    kind: 'video',
    name: location.slice(location.lastIndexOf('/') + 1),
    source: { uri: `external-file:${id}`, lastKnownPath: location },
    settings: { ...DEFAULT_VIDEO_SETTINGS },
    metadata: metadataOf(probe),
  }
}
