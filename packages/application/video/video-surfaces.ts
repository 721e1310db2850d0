import { SONG_LATER } from '#contracts/audio/sound-road.ts'
import { codedError, failureOf } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { ownField } from '#contracts/core/shape.ts'
import {
  createMaterialSurfaceStates,
  isMaterialSurface,
  MATERIAL_SURFACES,
  type MaterialSurface,
} from '#contracts/presentation/material-surfaces.ts'
import type { SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import type { SceneEvent } from '#contracts/scene/scene-event.ts'
import type { MaterialPresentation, PresentationChanges } from '#contracts/scene/scene-source.ts'
import type { StreamSceneEvent } from '#contracts/scene/stream-scene-event.ts'
import type { VideoPlaybackState, VideoRuntimeFailure } from '#contracts/video/video-event.ts'
import type { VideoSettings } from '#contracts/video/video-settings.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import { changedStages } from '#domain/scene/changed-stages.ts'
import type { NativeVideoSourceOwner } from './native-video-source-owner.ts'
import type { VideoDestination } from './video-scene-switch.ts'

export type VideoDecoders = Pick<
  NativeVideoSourceOwner,
  'prepare' | 'prewarm' | 'activate' | 'control' | 'has' | 'plays' | 'relocate' | 'clearWarm'
>

/** A film as a surface shows it, decoder included. */
export interface ShownVideo extends MaterialPresentation {
  readonly kind: 'video'
  readonly materialId: string
  readonly nativeSourceId?: string
  readonly position: number
  readonly duration: number
  readonly ended: boolean
  readonly trimPreview: boolean
  readonly revision: number
  readonly footage: unknown
}

type Committed = Readonly<Record<MaterialSurface, MaterialPresentation | null>>

export const sourceOf = (presentation: MaterialPresentation): string | undefined => {
  const id = ownField(presentation, 'nativeSourceId') ?? ownField(presentation, 'audioNativeSourceId')
  return typeof id === 'string' ? id : undefined
}

/** The films of a picture, those within compositions included. */
export function nativeLayersOf(presentation: MaterialPresentation | null | undefined): readonly MaterialPresentation[] {
  if (!presentation) return []
  const layers =
    presentation.kind === 'composition'
      ? compositionPresentationLeaves(presentation).map((layer) => layer.presentation as MaterialPresentation)
      : [presentation]
  return layers.filter((layer) => layer.kind === 'video' && sourceOf(layer) !== undefined)
}

/** One that is heard from now on. */
const hasSong = (presentation: MaterialPresentation | null | undefined): boolean =>
  compositionPresentationLeaves<MaterialPresentation>(presentation).some(
    ({ presentation: { kind, playing, audioSourceToken } }) => kind === 'audio' && playing && audioSourceToken,
  )

type Settings = Readonly<Record<string, unknown>>

function destinationsOf(
  committed: Committed,
  settingsOf = ({ settings = {} }: MaterialPresentation): Settings => settings,
): VideoDestination[] {
  return Object.entries(committed).flatMap(([surface, presentation]) =>
    nativeLayersOf(presentation).map((layer) => ({
      sourceId: sourceOf(layer) ?? '',
      surface: surface as MaterialSurface,
      playing: layer.playing === true,
      settings: settingsOf(layer),
    })),
  )
}

export interface VideoSurfacesOptions {
  readonly decoders: VideoDecoders | undefined
  readonly isReady: (materialId: string) => boolean
  /** As the film's card says them now. */
  readonly settingsOf: (materialId: string) => VideoSettings | undefined
  readonly publish: (event: VideoRuntimeFailure) => void
}

/** Where every film stands on every surface, and which decoders have to run for it. */
export function createVideoSurfaces({ decoders, isReady, settingsOf, publish }: VideoSurfacesOptions) {
  const states = createMaterialSurfaceStates(() => new Map<string, VideoPlaybackState>())
  let committed: Committed = createMaterialSurfaceStates(() => null)
  /** What decoders play already while everybody else still gets ready for the change. */
  let arriving: PresentationChanges = {}
  let applied = JSON.stringify([])
  /** Films that come on air with a song stand at their first picture until that is heard. */
  const waiting = new Set<string>()

  /**
   * A scene remembers how loud its film was when it was made ready; the operator may have moved the fader since. Of its range the
   * decoder itself knows the newest.
   */
  function settingsNow(layer: MaterialPresentation): Settings {
    const { materialId, settings: { trimStart: _start, trimEnd: _end, ...settings } = {} } = layer as ShownVideo
    const now = settingsOf(materialId)
    return now ? { ...settings, volume: now.volume, muted: now.muted, pauseOnHide: now.pauseOnHide } : settings
  }

  const signatureOf = (scene: Committed) => JSON.stringify(destinationsOf(scene))
  const running = (scene: Committed) =>
    destinationsOf(scene, settingsNow)
      .filter(({ sourceId }) => decoders?.has(sourceId) !== false)
      .map((film) => (film.playing && waiting.has(film.sourceId) ? { ...film, playing: false, beginsIn: SONG_LATER } : film))

  /** With the decoder that it has there a film is only shown anew: it may have been played or paused while that was prepared. */
  function asItPlays(surface: MaterialSurface, shown: MaterialPresentation): MaterialPresentation {
    const before = committed[surface]
    const isThere =
      shown.kind === 'video' && shown.nativeSourceId !== undefined && shown.nativeSourceId === before?.nativeSourceId
    return isThere ? { ...shown, playing: before.playing === true } : shown
  }

  function keep(surface: MaterialSurface, presentation: MaterialPresentation | null | undefined): void {
    const isKept = presentation && (nativeLayersOf(presentation).length > 0 || presentation.kind === 'video')
    committed = { ...committed, [surface]: isKept ? deepCopy(asItPlays(surface, presentation)) : null }
  }

  function rememberState(surface: MaterialSurface, presentation: MaterialPresentation | null | undefined): void {
    if (presentation?.kind !== 'video') return
    const { materialId, position, ended, trimPreview } = presentation as ShownVideo
    if (!isReady(materialId)) return
    const playing = committed[surface]?.playing === true
    states[surface].set(materialId, { position, playing, ended, ...(trimPreview && { trimPreview }) })
  }

  const reportFailure = (error: unknown) =>
    publish({ type: 'video.runtime.failed.v1', error: failureOf(error, 'NATIVE_VIDEO_ACTIVATION_FAILED') })

  /** One that plays already goes on. */
  function beginBesideSongs(changes: PresentationChanges): readonly string[] {
    const films = Object.values(changes).filter(hasSong).flatMap(nativeLayersOf)
    return films.map((film) => sourceOf(film) ?? '').filter((sourceId) => decoders?.plays(sourceId) === false)
  }

  function endWaiting(films: readonly string[]): void {
    for (const sourceId of films) waiting.delete(sourceId)
    for (const { sourceId, playing } of running(committed))
      if (playing && films.includes(sourceId)) decoders?.control(sourceId, { playing }).catch(reportFailure)
  }

  async function applyScene(): Promise<void> {
    const signature = signatureOf(committed)
    if (!decoders || signature === applied) return
    applied = signature
    try {
      await decoders.activate(running(committed))
    } catch (error) {
      if (applied === signature) applied = ''
      reportFailure(error)
    }
  }

  function commitScene(event: SceneEvent): Promise<void> {
    switch (event.type) {
      case 'scene.program.committed.v1':
        for (const surface of changedStages(event)) {
          keep(surface, event[`${surface}Presentation`])
          rememberState(surface, event[`${surface}Presentation`])
        }
        break
      case 'scene.preview.changed.v1':
        keep('preview', event.presentation)
        rememberState('preview', event.presentation)
        break
      case 'scene.surface.refreshed.v1':
        keep(event.surface, event.presentation)
        // Pages were just told otherwise: from here the film's clock has something new for them.
        if (event.presentation?.playing !== committed[event.surface]?.playing) rememberState(event.surface, event.presentation)
        break
      default:
        return Promise.resolve()
    }
    return applyScene()
  }

  function commitStreamScene(event: StreamSceneEvent): Promise<void> {
    if (event.type === 'stream.scene.mirror.updated.v1') return Promise.resolve()
    const { scene, surfaces, previewPresentation = event.presentation, livePresentation } = event
    const halves = [
      ['stream-preview', scene.previewMode, previewPresentation],
      ['stream-program', scene.liveMode, livePresentation],
    ] as const
    for (const [surface, mode, presentation] of halves) {
      if (surfaces && !surfaces.includes(surface)) continue
      if (surface === 'stream-program' && event.type === 'stream.scene.preview.changed.v1') continue
      const own = mode === 'custom' ? presentation : null
      keep(surface, own)
      rememberState(surface, own)
    }
    return applyScene()
  }

  function prepareSceneActivation(
    changes: PresentationChanges,
    { surfaces }: { readonly surfaces?: readonly MaterialSurface[] } = {},
  ): SceneActivationPlan {
    if (!Object.keys(changes).every(isMaterialSurface)) throw new Error('VIDEO_SCENE_SURFACE_INVALID')
    // The operator may play or pause a film meanwhile: what does not change here is taken as it is then.
    function next(): Committed {
      const scene = { ...committed }
      for (const surface of MATERIAL_SURFACES) {
        const shown = changes[surface]
        if (shown !== undefined) scene[surface] = shown && asItPlays(surface, shown)
      }
      return scene
    }
    const scope = surfaces && { surfaces }
    let late: readonly string[] = []
    let phase: 'prepared' | 'activated' | 'committed' = 'prepared'
    return Object.freeze({
      async activate() {
        if (phase !== 'prepared') throw new Error('VIDEO_SCENE_ALREADY_ACTIVATED')
        phase = 'activated'
        if (!decoders) return
        const incoming = Object.values(changes).flatMap((presentation) => nativeLayersOf(presentation))
        if (incoming.some((layer) => !decoders.has(sourceOf(layer) ?? '')))
          throw codedError('NATIVE_VIDEO_SOURCE_MISSING', 'Подготовленный видеоисточник больше недоступен.')
        arriving = changes
        late = beginBesideSongs(changes)
        for (const sourceId of late) waiting.add(sourceId)
        await decoders.activate(running(next()), scope)
      },
      commit<Result>(commitState: () => Result): Result {
        if (phase !== 'activated') throw new Error('VIDEO_SCENE_NOT_ACTIVATED')
        const before = [committed, applied] as const
        arriving = {}
        committed = next()
        applied = signatureOf(committed)
        try {
          const result = commitState()
          if (typeof ownField(result, 'then') === 'function' || result instanceof Promise)
            throw new TypeError('VIDEO_SCENE_COMMIT_MUST_BE_SYNCHRONOUS')
          phase = 'committed'
          if (late.length > 0) setTimeout(() => endWaiting(late), SONG_LATER)
          return result
        } catch (error) {
          ;[committed, applied] = before
          throw error
        }
      },
      async rollback() {
        if (phase === 'committed') throw new Error('VIDEO_SCENE_ALREADY_COMMITTED')
        arriving = {}
        endWaiting(late)
        await decoders?.activate(running(committed), scope)
      },
    })
  }

  return Object.freeze({
    states,
    /** The film itself as a surface shows it; not one within a composition. */
    shown(surface: MaterialSurface, materialId: string): ShownVideo | undefined {
      const presentation = committed[surface]
      return presentation?.kind === 'video' && ownField(presentation, 'materialId') === materialId
        ? (presentation as ShownVideo)
        : undefined
    },
    all: (): readonly (readonly [MaterialSurface, MaterialPresentation | null])[] =>
      [committed, arriving].flatMap((shown) => Object.entries(shown) as [MaterialSurface, MaterialPresentation | null][]),
    /** The state of a film and what its surface says of it change together. */
    setState(surface: MaterialSurface, materialId: string, state: VideoPlaybackState): void {
      states[surface].set(materialId, state)
      const presentation = committed[surface]
      if (presentation?.kind !== 'video' || ownField(presentation, 'materialId') !== materialId) return
      const { position, playing, ended = false } = state
      committed = { ...committed, [surface]: { ...presentation, position, playing, ended } }
      applied = signatureOf(committed)
    },
    commitScene,
    commitStreamScene,
    prepareSceneActivation,
    commitPhysicalSurface(surface: MaterialSurface, _materialId: string | null, presentation: MaterialPresentation | null): void {
      if (presentation?.kind !== 'video') return
      keep(surface, presentation)
      rememberState(surface, presentation)
    },
    releasePhysicalSurface(surface: MaterialSurface, materialId: string, presentation: MaterialPresentation): void {
      const current = committed[surface]
      // Compositions have no source of their own: what has come there in the meantime must stay.
      const isThere = ownField(current, 'materialId') === materialId
      if (current && isThere && sourceOf(current) === sourceOf(presentation)) keep(surface, null)
      const state = states[surface].get(materialId)
      if (state) states[surface].set(materialId, { ...state, playing: false })
    },
    forget(materialId: string): void {
      for (const surface of Object.values(states)) surface.delete(materialId)
    },
    clear(): void {
      for (const surface of Object.values(states)) surface.clear()
    },
  })
}

export type VideoSurfaces = ReturnType<typeof createVideoSurfaces>
