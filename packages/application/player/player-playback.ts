import { codedError } from '#contracts/core/coded-error.ts'
import type { PlayerSet, PlayerSettings, PlayerTrack } from '#contracts/player/player-set.ts'
import { trackMissing } from '#domain/player/edit-player-set.ts'
import {
  followingTracks,
  hasReachedSegmentEnd,
  loopsByItself,
  playbackRange,
  trackOf,
  withTrack,
} from '#domain/player/player-tracks.ts'
import type { DecodedSound, MediaPathResolverPort, PlayerDecoderPort } from '#ports/audio/audio-decoder.ts'
import type { PlayerEvent, PublishPlayerEvent } from './player-event.ts'
import type { createPlayerSounds } from './player-sounds.ts'

export type PlayerTransition = 'manual' | 'auto' | 'none'

export interface PlayerPlaybackOptions<Sound extends DecodedSound, Timer> {
  readonly state: () => PlayerSet
  readonly change: (next: PlayerSet) => void
  /** A change that is counted, and told under this name. */
  readonly publishChange: (action: string, fields: { readonly trackId: string }) => PlayerEvent
  readonly publish: PublishPlayerEvent
  /** What the player does by itself has nobody to tell of its failure. */
  readonly onFailure: (error: unknown) => void
  /** One thing after another, and nothing any more once the player is closed. */
  readonly inTurn: <Result>(work: () => Promise<Result>) => Promise<Result | undefined>
  readonly sounds: ReturnType<typeof createPlayerSounds<Sound>>
  readonly decoder: PlayerDecoderPort<Sound>
  readonly exists: MediaPathResolverPort['exists']
  readonly schedule: (task: () => void, delayMs: number) => Timer
  readonly cancelSchedule: (timer: Timer) => void
  readonly random: () => number
}

interface Fades {
  readonly outMs: number
  readonly inMs: number
}

interface StartOptions {
  /** Another place than where the track stands, in seconds. */
  readonly from?: number
  readonly isWanted?: () => boolean
}

interface Crossfade<Timer> {
  readonly trackId: string
  readonly timer: Timer
}

/** So long before the end of a track the next one's file is opened, in seconds. */
const LOOK_AHEAD = 5

const missingFile = () => codedError('PLAYER_TRACK_MISSING', 'Исходный файл композиции не найден.')
export const unassignedCue = () => codedError('PLAYER_CUE_UNASSIGNED', 'Точка запуска недоступна.')

/** How two tracks cross; nothing where the operator wants a plain switch. */
function fadesOf(settings: PlayerSettings, kind: PlayerTransition): Fades | undefined {
  const name = kind === 'auto' ? 'auto' : 'manual'
  if (kind === 'none' || !settings[`${name}TransitionEnabled`]) return undefined
  return {
    outMs: settings[`${name}FadeOut`] ? settings[`${name}FadeOutMs`] : 0,
    inMs: settings[`${name}FadeIn`] ? settings[`${name}FadeInMs`] : 0,
  }
}

/** Starts, crosses and ends tracks. What changes the sound runs in turn; only clock reports come whenever they like. */
export function createPlayerPlayback<Sound extends DecodedSound, Timer>(options: PlayerPlaybackOptions<Sound, Timer>) {
  const { state, change, publishChange, publish, onFailure, inTurn, sounds, decoder, exists, random } = options
  // Called by themselves: a page's own timers refuse to be anybody's method.
  const { schedule, cancelSchedule } = options
  /** The track that fades out. */
  let crossfade: Crossfade<Timer> | undefined
  /** The track opened last: whoever sought in it or has just stopped it will want to hear it. */
  let latest: string | null = null
  /** The track whose successor is known, and which one that is. */
  let prepared: { readonly trackId: string; readonly next: string | undefined } | undefined
  /** The track whose automatic crossfade has been tried. */
  let crossed: string | null = null
  const endingSegments = new Set<string>()
  /** Rises whenever the operator wants silence or names a song: what was about to begin before that does not. */
  let wishes = 0

  const changeTrack = (trackId: string, fields: Partial<PlayerTrack>) => change(withTrack(state(), trackId, fields))

  function track(trackId: string): PlayerTrack {
    const found = trackOf(state(), trackId)
    if (!found) throw trackMissing()
    return found
  }

  async function prepare(trackId: string): Promise<Sound> {
    const { location } = track(trackId)
    if (!(await exists(location))) {
      await sounds.release(trackId)
      changeTrack(trackId, { status: 'missing', available: false, error: 'Файл не найден' })
      publish({ type: 'player.track.missing.v1', track: track(trackId) })
      throw missingFile()
    }
    latest = trackId
    const wasOpen = sounds.of(trackId)
    const sound = await sounds.prepare(track(trackId))
    const duration = sound.duration > 0 ? sound.duration : track(trackId).duration
    changeTrack(trackId, {
      available: true,
      ...(sound !== wasOpen && { status: 'ready', duration, error: undefined }),
    })
    return sound
  }

  async function seek(trackId: string, sound: Sound, position: number): Promise<void> {
    await decoder.seek(sound, position)
    changeTrack(trackId, { position })
  }

  /** Back to its beginning. Nothing for a track whose file isn't open. `isHeardOut`: see the decoder. */
  async function stop(trackId: string, isHeardOut = false): Promise<void> {
    const sound = sounds.of(trackId)
    if (!sound) return
    await decoder.stop(sound, isHeardOut)
    changeTrack(trackId, { status: 'ready', position: 0 })
  }

  async function endCrossfade(): Promise<void> {
    if (!crossfade) return
    const { trackId, timer } = crossfade
    crossfade = undefined
    cancelSchedule(timer)
    if (sounds.of(trackId)) {
      await stop(trackId)
      await sounds.setLevel(trackId, 1)
    }
    const { activeTrackId } = state()
    if (activeTrackId !== null && sounds.of(activeTrackId)) await sounds.setLevel(activeTrackId, 1)
  }

  async function finishCrossfade(own: Crossfade<Timer>): Promise<void> {
    if (crossfade !== own) return
    await endCrossfade()
    publish({ type: 'player.state.changed.v1', action: 'transition.finished' })
  }

  /** Lets the new track be heard in place of the old one, or leaves everything as it was. */
  async function replace(trackId: string, sound: Sound, old: PlayerTrack | undefined, fades: Fades | undefined): Promise<void> {
    const oldSound = old && sounds.of(old.id)
    let isStopped = false
    try {
      // Without a fade it is heard from its very beginning.
      await sounds.setLevel(trackId, fades ? 0 : 1)
      await decoder.play(sound)
      if (oldSound && !fades) {
        isStopped = true
        await decoder.stop(oldSound, true)
      }
      // In one go, and the old one first: on a busy machine the new one would already be loud before the old one begins to leave.
      await Promise.all([old && fades && sounds.setLevel(old.id, 0, fades.outMs), sounds.setLevel(trackId, 1, fades?.inMs)])
    } catch (failure) {
      const failures: unknown[] = []
      const attempt = async (work: () => unknown) => {
        try {
          await work()
          return true
        } catch (error) {
          failures.push(error)
          return false
        }
      }
      if (await attempt(() => decoder.pause(sound))) await attempt(() => sounds.setLevel(trackId, 1))
      if (old && oldSound) {
        if (isStopped) await attempt(() => decoder.seek(oldSound, old.position))
        if (isStopped && old.status === 'playing') await attempt(() => decoder.play(oldSound))
        await attempt(() => sounds.setLevel(old.id, 1))
      }
      if (failures.length === 0) throw failure
      const message = 'Не удалось восстановить прежнее воспроизведение плеера.'
      const all = new AggregateError([failure, ...failures], message, { cause: failure })
      throw Object.assign(all, { code: 'PLAYER_PLAY_ROLLBACK_FAILED' })
    }
    if (isStopped && old) changeTrack(old.id, { status: 'ready', position: 0 })
  }

  /** Answers whether nobody has wanted silence or another song since. */
  function wish({ isNew = false } = {}): () => boolean {
    if (isNew) wishes++
    const own = wishes
    return () => own === wishes
  }

  async function start(trackId: string, kind: PlayerTransition, { from, isWanted = wish() }: StartOptions = {}): Promise<void> {
    // Its turn has come. Should it fail, the lot decides anew.
    if (prepared?.next === trackId) prepared = { ...prepared, next: undefined }
    const sound = await prepare(trackId)
    if (!isWanted()) return
    const { start: first, end } = playbackRange(track(trackId))
    if (from !== undefined && from >= end) throw unassignedCue()
    await endCrossfade()
    const { position, edit } = track(trackId)
    if (from !== undefined || position < first || (edit && position >= end)) await seek(trackId, sound, from ?? first)

    const old = trackOf(state(), state().activeTrackId)
    if (old?.id === trackId) {
      await decoder.play(sound)
      changeTrack(trackId, { status: 'playing' })
      return
    }
    const fades = old?.status === 'playing' ? fadesOf(state().settings, kind) : undefined
    await replace(trackId, sound, old, fades)
    changeTrack(trackId, { status: 'playing' })
    change({ ...state(), activeTrackId: trackId, playbackPlaylistId: track(trackId).playlistId })
    prepared = undefined
    crossed = null
    if (!old || !fades) return
    const own: Crossfade<Timer> = {
      trackId: old.id,
      timer: schedule(() => runByItself(() => finishCrossfade(own)), Math.max(fades.outMs, fades.inMs)),
    }
    crossfade = own
  }

  /** The first of the tracks in question whose file is there. */
  async function chooseNext(direction: number): Promise<string | undefined> {
    const drawn = state().settings.shuffle ? prepared?.next : undefined
    const candidates = followingTracks(state(), direction, random)
    // What has been drawn by lot and is open already stays drawn.
    const inOrder = drawn !== undefined && candidates.includes(drawn) ? [drawn, ...candidates] : candidates
    for (const trackId of inOrder) {
      const candidate = trackOf(state(), trackId)
      if (candidate && (await exists(candidate.location))) return trackId
    }
    return undefined
  }

  async function advance(direction: number, kind: PlayerTransition, isWanted = wish()): Promise<PlayerEvent> {
    const next = await chooseNext(direction)
    if (next !== undefined) {
      await start(next, kind, { isWanted })
      return publishChange('advance', { trackId: next })
    }
    await endCrossfade()
    const { activeTrackId } = state()
    if (activeTrackId !== null) await stop(activeTrackId, kind === 'none')
    change({ ...state(), activeTrackId: null })
    return publish({ type: 'player.state.changed.v1', action: 'end' })
  }

  async function finish(trackId: string, segmentEnd?: number): Promise<void> {
    try {
      await goOn(trackId, segmentEnd)
    } catch (error) {
      // It is over, even if nothing follows.
      await stop(trackId)
      publish({ type: 'player.state.changed.v1', action: 'ended' })
      throw error
    }
  }

  async function goOn(trackId: string, segmentEnd: number | undefined): Promise<void> {
    const sound = sounds.of(trackId)
    const present = track(trackId)
    if (!sound) return
    if (present.loop || state().settings.repeat === 'track') {
      await seek(trackId, sound, playbackRange(present).start)
      await decoder.play(sound)
      return
    }
    const silence = segmentEnd !== undefined && decoder.pause(sound, true)
    if (segmentEnd !== undefined) changeTrack(trackId, { status: 'ready', position: segmentEnd })
    if (state().settings.autoAdvanceEnabled) {
      await Promise.all([silence, advance(1, 'none')])
      return
    }
    await silence
    changeTrack(trackId, { status: 'ready' })
    publish({ type: 'player.state.changed.v1', action: 'ended' })
  }

  async function endSegment(trackId: string): Promise<void> {
    const ending = trackOf(state(), trackId)
    if (!ending || !hasReachedSegmentEnd(ending)) return
    const sound = sounds.of(trackId)
    if (crossfade?.trackId === trackId && sound) {
      await decoder.pause(sound)
      changeTrack(trackId, { status: 'paused' })
    } else if (trackId === state().activeTrackId) {
      await endCrossfade()
      await finish(trackId, playbackRange(ending).end)
    }
  }

  /** Seconds until the present track makes room for the next one; infinite when it won't. */
  function secondsLeft(trackId: string): number {
    const { activeTrackId, settings } = state()
    const present = trackOf(state(), trackId)
    const goesOn = settings.autoAdvanceEnabled && settings.repeat !== 'track'
    if (trackId !== activeTrackId || present?.status !== 'playing' || present.loop || !goesOn) return Infinity
    return playbackRange(present).end - present.position
  }

  function isDueToCross(trackId: string): boolean {
    const { autoTransitionEnabled, autoFadeOutMs, autoFadeInMs } = state().settings
    const threshold = Math.max(autoFadeOutMs, autoFadeInMs) / 1000
    return autoTransitionEnabled && !crossfade && threshold > 0 && secondsLeft(trackId) <= threshold
  }

  async function crossOver(trackId: string): Promise<void> {
    if (!isDueToCross(trackId)) return
    const next = await chooseNext(1)
    // The only track of its list goes on to its end and begins anew there.
    if (next === undefined || next === trackId || !isDueToCross(trackId)) return
    await start(next, 'auto')
    publishChange('auto-transition', { trackId: next })
  }

  async function openNext(trackId: string): Promise<void> {
    if (secondsLeft(trackId) > LOOK_AHEAD) return
    const next = await chooseNext(1)
    if (next !== undefined && next !== trackId) await prepare(next)
    prepared = { trackId, next }
  }

  function runByItself(work: () => Promise<unknown>): void {
    inTurn(work).catch(onFailure)
  }

  return {
    prepare,
    seek,
    wish,
    start,
    stop,
    endCrossfade,
    advance,
    /**
     * Silences the music at once, whatever file is being opened meanwhile: its disk may have to wake up. Answers whether the
     * music is meant, and not a track beside it.
     */
    hush(trackId: string): boolean {
      const { activeTrackId } = state()
      if (activeTrackId !== null && activeTrackId !== trackId) return false
      wishes++
      for (const id of sounds.openIds()) {
        const sound = sounds.of(id)
        // What fails here is told when the command has its turn.
        if (sound && trackOf(state(), id)?.status === 'playing') void Promise.resolve(decoder.pause(sound)).catch(() => undefined)
      }
      return true
    },
    isFadingOut: (trackId: string): boolean => crossfade?.trackId === trackId,

    observe(trackId: string, position: number, duration: number): void {
      changeTrack(trackId, { position: Math.max(0, position), ...(duration > 0 && { duration }) })
      const present = trackOf(state(), trackId)
      if (!present || endingSegments.has(trackId)) return
      if (hasReachedSegmentEnd(present)) {
        endingSegments.add(trackId)
        runByItself(() => endSegment(trackId).finally(() => endingSegments.delete(trackId)))
        return
      }
      if (secondsLeft(trackId) <= LOOK_AHEAD && prepared?.trackId !== trackId) {
        prepared = { trackId, next: undefined }
        // A file that can't be opened now is passed over, or reported, when its turn comes.
        inTurn(() => openNext(trackId)).catch(() => undefined)
      }
      if (!isDueToCross(trackId)) {
        if (crossed === trackId) crossed = null
      } else if (crossed !== trackId) {
        crossed = trackId
        runByItself(() => crossOver(trackId))
      }
    },

    /** The file has been played to its end. */
    async ended(trackId: string): Promise<void> {
      const present = trackOf(state(), trackId)
      if (trackId !== state().activeTrackId || present?.status !== 'playing' || loopsByItself(present)) return
      await endCrossfade()
      await finish(trackId)
    },

    /** Files stay open for what sounds, pauses or is likely to sound next: a page can hold a thousand of them at most. */
    async closeIdle(): Promise<void> {
      for (const trackId of sounds.openIds()) {
        const status = trackOf(state(), trackId)?.status
        // The present one begins anew after its end only as long as it is open.
        const isWanted =
          status === 'playing' || status === 'paused' || [state().activeTrackId, latest, prepared?.next].includes(trackId)
        if (!isWanted) await sounds.release(trackId)
      }
    },
  }
}
