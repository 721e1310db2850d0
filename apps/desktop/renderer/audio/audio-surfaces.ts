import { deepCopy } from '#contracts/core/deep-copy.ts'
import { ownField } from '#contracts/core/shape.ts'
import {
  createMaterialSurfaceStates,
  isMaterialSurface,
  MATERIAL_SURFACES,
  type MaterialSurface,
} from '#contracts/presentation/material-surfaces.ts'
import type { SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import type { PresentationChanges, ScenePresentation } from '#contracts/scene/scene-source.ts'
import { compositionPresentationLeaves } from '#domain/composition/composition-presentation-leaves.ts'
import type { AudioPresentation } from '#application/audio/audio-material-service.ts'
import type { AudioPlayer } from './audio-player.ts'
import type { AudioPreparations, PreparedSound } from './audio-preparations.ts'
import type { SoundSettings } from './graph-sources.ts'

export interface AudioTransport {
  readonly materialId: string
  readonly position: number
  readonly duration: number
  readonly playing: boolean
}

export interface AudioSurfacesOptions {
  readonly createPlayer: (surface: MaterialSurface, materialId: string, location: string) => AudioPlayer
  readonly preparations: () => AudioPreparations
  /** How loud a material is now. What a surface was given to show may be older. */
  readonly loudnessOf: (materialId: string) => SoundSettings
  /** Something may have to be drawn. */
  readonly changed: () => void
  /** The surface's player has something to say about itself. */
  readonly observe: (surface: MaterialSurface, player: AudioPlayer) => void
}

interface Place {
  readonly player?: AudioPlayer
  readonly transport?: AudioTransport
  readonly presentation?: AudioPresentation
}

/** One sound within a composition. */
interface Track {
  readonly sound: PreparedSound
  readonly presentation: AudioPresentation
}
type Tracks = ReadonlyMap<string, Track>
const playersOf = (tracks: Tracks) => new Set([...tracks.values()].map(({ sound }) => sound.player))

const MISSING = 'AUDIO_PREPARED_SOURCE_MISSING'
const transportOf = (materialId: string, { position, duration, playing }: AudioPresentation): AudioTransport => ({
  materialId,
  position,
  duration,
  playing,
})

/** The sound files that each surface plays, and how they change places in a take without a gap. */
export function createAudioSurfaces({ createPlayer, preparations, loudnessOf, changed, observe }: AudioSurfacesOptions) {
  const places = createMaterialSurfaceStates<Place>(() => ({}))
  const tracks = createMaterialSurfaceStates<Tracks>(() => new Map())
  const generations = createMaterialSurfaceStates(() => 0)
  const holding = new Set<SceneActivationPlan>()
  let disposed = false

  const soundOf = (player: AudioPlayer, presentation: AudioPresentation | undefined): SoundSettings => ({
    ...presentation?.settings,
    ...loudnessOf(player.materialId),
  })

  /** One that was let go would never answer, and hold up every scene change after this one. */
  async function play(player: AudioPlayer): Promise<void> {
    if (player.isReleased()) throw new Error(MISSING)
    await player.element.play()
  }

  async function clear(surface: MaterialSurface): Promise<void> {
    const before = places[surface]
    generations[surface]++
    places[surface] = {}
    changed()
    await before.player?.silence(soundOf(before.player, before.presentation))
  }

  async function show(surface: MaterialSurface, materialId: string, presentation: AudioPresentation): Promise<void> {
    const before = places[surface]
    const token = presentation.audioSourceToken ?? undefined
    const prepared = token === undefined ? undefined : preparations().find(token)
    if (token !== undefined && !prepared) throw new Error(MISSING)
    const kept = !prepared && before.player?.materialId === materialId ? before.player : undefined
    const player = prepared?.player ?? kept ?? createPlayer(surface, materialId, presentation.location)
    const isNew = player !== before.player
    // What is only shown anew goes on as it is: a button may have been pressed since somebody looked how it stands.
    if (isNew) generations[surface]++
    const own = generations[surface]
    const { element } = player
    const { position, playing } = presentation
    const settings = soundOf(player, presentation)

    player.setLoop(settings['loop'] === true)
    places[surface] = { player, presentation: deepCopy(presentation), transport: transportOf(materialId, presentation) }
    changed()
    await Promise.all([
      player.metadata,
      isNew ? player.bind({ ...settings, muted: true }, { staged: true }) : player.bind(settings),
    ])
    if (disposed || places[surface].player !== player || !isNew) return
    player.moveTo(position)
    // Whoever pressed a button meanwhile has the last word, but the sound still takes its place.
    if (generations[surface] === own) {
      if (playing) await play(player)
      else element.pause()
    }
    // First the old one falls silent, then the new one is heard.
    await before.player?.silence(soundOf(before.player, before.presentation), { isHeardOut: playing })
    await player.bind(soundOf(player, presentation))
  }

  const bind = (surface: MaterialSurface, shown: ScenePresentation | null | undefined): Promise<void> =>
    shown?.kind === 'audio' ? show(surface, shown.materialId, shown as unknown as AudioPresentation) : clear(surface)

  async function putBack(surface: MaterialSurface, place: Place, wasPlaying: boolean): Promise<void> {
    const { player: newer, ...now } = places[surface]
    // What went with its project, while the next one was opened, does not come back.
    const before: Place = place.player?.isReleased() ? {} : place
    if (newer && newer !== before.player) await newer.silence(soundOf(newer, now.presentation))
    generations[surface]++
    places[surface] = before
    const { player } = before
    if (player) {
      const settings = soundOf(player, before.presentation)
      player.setLoop(settings['loop'] === true)
      await player.bind(settings)
      if (wasPlaying) await play(player)
      else player.element.pause()
    }
    // A prepared one is let go by whoever had it prepared.
    if (newer && newer !== player && !preparations().owns(newer)) newer.release()
  }

  /* ------------------------------------------------------------ sounds of compositions */

  function tracksOf(surface: MaterialSurface, shown: ScenePresentation | null | undefined): Tracks {
    const found = new Map<string, Track>()
    if (shown?.kind !== 'composition') return found
    for (const { presentation, materialId } of compositionPresentationLeaves(shown as ScenePresentation)) {
      const token = presentation.kind === 'audio' ? ownField(presentation, 'audioSourceToken') : undefined
      if (typeof token !== 'string') continue
      const sound = preparations().find(token)
      if (!sound || sound.surface !== surface || sound.materialId !== materialId || found.has(token)) throw new Error(MISSING)
      found.set(token, { sound, presentation: presentation as unknown as AudioPresentation })
    }
    return found
  }

  function setTracks(next: ReadonlyMap<MaterialSurface, Tracks>): void {
    for (const [surface, own] of next) tracks[surface] = own
  }

  async function switchTracks(from: Tracks, to: Tracks, playedBefore?: ReadonlySet<string>): Promise<void> {
    const [heard, wanted] = [playersOf(from), playersOf(to)]
    for (const { sound, presentation } of from.values())
      if (!wanted.has(sound.player) && !sound.player.isReleased()) await sound.player.silence(soundOf(sound.player, presentation))
    for (const [token, { sound, presentation }] of to) {
      if (from.has(token)) continue
      const { player } = sound
      if (player.isReleased()) throw new Error(MISSING)
      player.setLoop(presentation.settings['loop'] === true)
      const goesOn = heard.has(player)
      if (!playedBefore && !goesOn) player.moveTo(presentation.position)
      await player.bind(soundOf(player, presentation))
      if (goesOn) continue
      if (playedBefore ? playedBefore.has(token) : presentation.playing) await play(player)
      else player.element.pause()
    }
  }

  /* ------------------------------------------------------------ takes */

  function prepareSceneActivation(changes: PresentationChanges): SceneActivationPlan & { readonly abandon: () => Promise<void> } {
    const surfaces = Object.keys(changes).filter(isMaterialSurface)
    const before = new Map(
      surfaces.map((surface) => {
        const { player } = places[surface]
        return [surface, { place: places[surface], wasPlaying: player !== undefined && !player.element.paused }] as const
      }),
    )
    const nextTracks = new Map(surfaces.map((surface) => [surface, tracksOf(surface, changes[surface])] as const))
    const oldTracks = new Map(surfaces.map((surface) => [surface, tracks[surface]] as const))
    const all = (maps: ReadonlyMap<string, Tracks>): Tracks => new Map([...maps.values()].flatMap((one) => [...one]))
    const playing = new Set([...all(oldTracks)].flatMap(([token, { sound }]) => (sound.player.element.paused ? [] : [token])))
    let phase: 'made' | 'active' | 'committed' | 'finished' = 'made'

    function tell(): void {
      holding.delete(plan)
      changed()
      // Also a sound that was paused, or has ended, elsewhere while nobody was told of anything.
      for (const surface of MATERIAL_SURFACES) {
        const { player } = places[surface]
        if (player) observe(surface, player)
      }
    }

    async function letGo(): Promise<void> {
      if (phase === 'finished') return
      phase = 'finished'
      holding.delete(plan)
      for (const [surface, { place }] of before) {
        const { player } = place
        if (player && places[surface].player !== player && !preparations().owns(player)) player.release()
      }
    }

    const plan = Object.freeze({
      async activate() {
        if (phase !== 'made') throw new Error('AUDIO_SCENE_ALREADY_ACTIVATED')
        phase = 'active'
        holding.add(plan)
        for (const surface of surfaces) await bind(surface, changes[surface])
        // From now on they follow the faders: one may be moved before the change is complete.
        setTracks(nextTracks)
        await switchTracks(all(oldTracks), all(nextTracks))
      },
      commit<Result>(commitState: () => Result): Result {
        const result = commitState()
        if (result instanceof Promise) throw new TypeError('AUDIO_SCENE_COMMIT_MUST_BE_SYNCHRONOUS')
        phase = 'committed'
        tell()
        return result
      },
      async rollback() {
        if (phase === 'finished') return
        if (phase === 'committed') throw new Error('AUDIO_SCENE_ALREADY_COMMITTED')
        const failures: unknown[] = []
        const attempt = (step: Promise<void>) => step.catch((error: unknown) => failures.push(error))
        for (const [surface, { place, wasPlaying }] of before) await attempt(putBack(surface, place, wasPlaying))
        setTracks(oldTracks)
        await attempt(switchTracks(all(nextTracks), all(oldTracks), playing))
        phase = 'finished'
        tell()
        if (failures.length > 0) throw new AggregateError(failures, 'Не удалось вернуть прежние аудиоматериалы.')
      },
      finalize: letGo,
      abandon: letGo,
    })
    return plan
  }

  function release(surface: MaterialSurface): void {
    const { player } = places[surface]
    generations[surface]++
    places[surface] = {}
    player?.release()
  }

  return {
    places: places as Readonly<Record<MaterialSurface, Place>>,
    isHolding: (): boolean => holding.size > 0,
    prepareSceneActivation,
    release,
    /** Makes a material as loud as it is meant to be now, wherever it plays. */
    async setLoudness(materialId: string): Promise<void> {
      for (const surface of MATERIAL_SURFACES) {
        const { player, presentation } = places[surface]
        const layers = [...tracks[surface].values()].map(({ sound, presentation: own }) => [sound.player, own] as const)
        for (const [one, own] of [[player, presentation] as const, ...layers])
          if (one?.materialId === materialId && one.isHeard()) await one.bind(soundOf(one, own))
      }
    },
    setTransport(surface: MaterialSurface, transport: AudioTransport): void {
      places[surface] = { ...places[surface], transport }
    },
    /** Answers whether nothing newer has happened on the surface since. */
    begin(surface: MaterialSurface): () => boolean {
      const own = ++generations[surface]
      return () => !disposed && generations[surface] === own
    },
    readCompositionTrackSource(token: string, surface: MaterialSurface): string | null {
      return tracks[surface].get(token)?.sound.player.element.dataset['audioSourceId'] ?? null
    },
    dispose(): void {
      disposed = true
      for (const surface of Object.keys(places) as MaterialSurface[]) release(surface)
    },
  }
}
