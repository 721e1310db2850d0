import { validatePlayerSet } from '#contracts/bundle/player-set.ts'
import { codedError, errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { deepCopy } from '#contracts/core/deep-copy.ts'
import { isFilledText, ownField } from '#contracts/core/shape.ts'
import { unchangeableValue } from '#contracts/core/unchangeable.ts'
import { withoutExtension } from '#contracts/material/file-names.ts'
import { PLAYER_COMMAND_TYPES as TYPES, validatePlayerCommand, type PlayerCommand } from '#contracts/player/player-command.ts'
import type { PlayerFileAvailability } from '#contracts/player/player-files.ts'
import { validatePlayerSettings, type PlayerSet, type PlayerTrack } from '#contracts/player/player-set.ts'
import { validatePlayerTrackEdit } from '#contracts/player/player-track-edit.ts'
import {
  editPlayerSet,
  homeOfGroup,
  isPlayerSetEdit,
  moveIntoGroup,
  playlistMissing,
  trackMissing,
} from '#domain/player/edit-player-set.ts'
import { EMPTY_PLAYER_SET, loadPlayerSet, MAIN_PLAYLIST, readableFileName } from '#domain/player/load-player-set.ts'
import { playbackRange, playlistOf, putInOrder, trackOf, withPlaylist, withTrack } from '#domain/player/player-tracks.ts'
import type { AudioGraphPort, DecodedSound, MediaPathResolverPort, PlayerDecoderPort } from '#ports/audio/audio-decoder.ts'
import { assertAudioDecoderPort, assertMediaPathResolverPort, assertPlayerAudioGraphPort } from '#ports/core/port-checks.ts'
import { createCommandExecutor } from '../core/command-executor.ts'
import { createPublisher } from '../core/publisher.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import type { PlayerEvent, PublishPlayerEvent } from './player-event.ts'
import { createPlayerPlayback, unassignedCue, type PlayerTransition } from './player-playback.ts'
import { createPlayerSounds } from './player-sounds.ts'

export interface PlayerServiceOptions<Sound extends DecodedSound, Timer> {
  readonly decoder: PlayerDecoderPort<Sound>
  readonly audioGraph: AudioGraphPort
  readonly pathResolver: MediaPathResolverPort
  readonly idFactory: () => string
  readonly now: () => string
  /** A stored set. */
  readonly initialState?: unknown
  readonly schedule: (task: () => void, delayMs: number) => Timer
  readonly cancelSchedule: (timer: Timer) => void
  /** From 0 to 1, without the 1. */
  readonly random?: () => number
}

type Command<Type extends PlayerCommand['type']> = Extract<PlayerCommand, { readonly type: Type }>

const TRANSITIONS: Readonly<Record<string, PlayerTransition>> = { auto: 'auto', none: 'none' }

const textIn = (command: PlayerCommand, field: string): string | undefined => {
  const value = ownField(command, field)
  return isFilledText(value) ? value : undefined
}

/** The music beside the program: playlists that play on by themselves and cross from song to song. Owns the player's set. */
export function createPlayerService<Sound extends DecodedSound, Timer>(options: PlayerServiceOptions<Sound, Timer>) {
  const { idFactory, now, initialState, schedule, cancelSchedule, random = Math.random } = options
  const decoder = assertAudioDecoderPort(options.decoder)
  const audioGraph = assertPlayerAudioGraphPort(options.audioGraph)
  const pathResolver = assertMediaPathResolverPort(options.pathResolver)
  const executor = createCommandExecutor()
  const queue = createSerialQueue()
  const events = createPublisher<PlayerEvent>()
  let set = loadPlayerSet(EMPTY_PLAYER_SET, initialState)
  let disposed = false

  const snapshot = (): PlayerSet => unchangeableValue(set)

  const publish: PublishPlayerEvent = (news) => {
    const event = { ...news, state: snapshot() }
    events.publish(event)
    return event
  }

  function onFailure(error: unknown): void {
    events.publish({ type: 'player.failed.v1', message: errorMessage(error) })
  }

  const raiseRevision = () => {
    set = { ...set, revision: set.revision + 1 }
  }

  function publishChange(action: string, fields: { readonly trackId?: string; readonly playlistId?: string } = {}): PlayerEvent {
    raiseRevision()
    return publish({ type: 'player.state.changed.v1', action, ...fields })
  }

  const inTurn = <Result>(work: () => Promise<Result> | Result): Promise<Result | undefined> =>
    queue.run(async () => {
      if (disposed) return undefined
      try {
        return await work()
      } finally {
        await playback.closeIdle().catch(onFailure)
        await sounds.followLoops(set)
      }
    })

  const sounds = createPlayerSounds({ decoder, audioGraph, idFactory, now })
  const playback = createPlayerPlayback({
    state: () => set,
    change: (next) => (set = next),
    publishChange,
    publish,
    onFailure,
    inTurn,
    sounds,
    decoder,
    exists: (location) => pathResolver.exists(location),
    schedule,
    cancelSchedule,
    random,
  })

  function trackNamed(trackId: string): PlayerTrack {
    const track = trackOf(set, trackId)
    if (!track) throw trackMissing()
    return track
  }

  /* ------------------------------------------------------------ what the set holds */

  async function inspect(location: string): Promise<DecodedSound> {
    try {
      return await decoder.inspect(location)
    } catch (error) {
      throw errorCode(error) ? error : codedError('PLAYER_DECODER_FAILURE', errorMessage(error), { cause: error })
    }
  }

  async function addTrack(command: Command<typeof TYPES.add>): Promise<PlayerEvent> {
    const playlistId = textIn(command, 'playlistId') ?? set.activePlaylistId
    if (!playlistOf(set, playlistId)) throw playlistMissing()
    const id = textIn(command, 'trackId') ?? idFactory()
    if (trackOf(set, id)) throw codedError('PLAYER_TRACK_EXISTS', 'Композиция уже добавлена.')
    const location = await pathResolver.resolve(command.location)
    const groupId = textIn(command, 'groupId') ?? null
    if (groupId !== null && homeOfGroup(set, groupId).id !== playlistId) throw new Error('PLAYER_GROUP_PLAYLIST_INVALID')

    const twin = set.tracks.find((track) => track.playlistId === playlistId && track.location === location)
    if (twin) {
      if (groupId !== null && groupId !== twin.groupId) {
        set = moveIntoGroup(set, twin, groupId)
        raiseRevision()
      }
      return publish({ type: 'player.track.duplicate.v1', track: trackNamed(twin.id) })
    }

    const isThere = await pathResolver.exists(location)
    const sound = isThere ? await inspect(location) : undefined
    const track: PlayerTrack = {
      id,
      playlistId,
      name: withoutExtension(sound?.name ?? '') || withoutExtension(readableFileName(location)),
      location,
      duration: sound?.duration ?? 0,
      position: 0,
      loop: false,
      groupId,
      used: false,
      available: isThere,
      status: isThere ? 'ready' : 'missing',
      ...(!isThere && { error: 'Файл не найден' }),
    }
    const trackIds = [...(playlistOf(set, playlistId)?.trackIds ?? []), id]
    const added = withPlaylist({ ...set, tracks: [...set.tracks, track] }, playlistId, { trackIds })
    set = putInOrder(added, playlistId, { hasNewName: true })
    raiseRevision()
    return publish({ type: isThere ? 'player.track.ready.v1' : 'player.track.missing.v1', track })
  }

  function addPlaylist(command: Command<typeof TYPES.playlistAdd>): string {
    const id = textIn(command, 'playlistId') ?? idFactory()
    if (playlistOf(set, id)) throw codedError('PLAYER_PLAYLIST_EXISTS', 'Плейлист уже существует.')
    const playlist = { ...MAIN_PLAYLIST, id, name: command.name.trim() }
    set = { ...set, playlists: [...set.playlists, playlist], activePlaylistId: id }
    return id
  }

  function addGroup(command: Command<typeof TYPES.groupAdd>): PlayerEvent {
    const playlist = playlistOf(set, textIn(command, 'playlistId') ?? set.activePlaylistId)
    if (!playlist) throw playlistMissing()
    const location = textIn(command, 'location') ?? null
    const known = location === null ? undefined : playlist.groups.find((group) => group.location === location)
    if (known) return publish({ type: 'player.group.ready.v1', group: known })
    const id = textIn(command, 'groupId') ?? idFactory()
    if (set.playlists.some(({ groups }) => groups.some((group) => group.id === id))) throw new Error('PLAYER_GROUP_EXISTS')
    const group = { id, name: command.name.trim(), location, collapsed: false }
    set = withPlaylist(set, playlist.id, { groups: [...playlist.groups, group] })
    raiseRevision()
    return publish({ type: 'player.group.ready.v1', group })
  }

  async function removeTrack(trackId: string): Promise<void> {
    if (playback.isFadingOut(trackId) || set.activeTrackId === trackId) await playback.endCrossfade()
    const track = trackOf(set, trackId)
    if (!track) return
    await decoder.clearPreload?.(trackId)
    await playback.stop(trackId)
    await sounds.release(trackId)
    const trackIds = playlistOf(set, track.playlistId)?.trackIds.filter((id) => id !== trackId) ?? []
    set = {
      ...withPlaylist(set, track.playlistId, { trackIds }),
      tracks: set.tracks.filter(({ id }) => id !== trackId),
      activeTrackId: set.activeTrackId === trackId ? null : set.activeTrackId,
    }
  }

  async function removePlaylist(playlistId: string): Promise<void> {
    const playlist = playlistOf(set, playlistId)
    if (!playlist) throw playlistMissing()
    for (const trackId of playlist.trackIds) await removeTrack(trackId)
    const others = set.playlists.filter(({ id }) => id !== playlistId)
    const playlists = others.length > 0 ? others : [MAIN_PLAYLIST]
    const active = playlists.find(({ id }) => id === set.activePlaylistId) ?? playlists[0] ?? MAIN_PLAYLIST
    set = { ...set, playlists, activePlaylistId: active.id }
  }

  /* ------------------------------------------------------------ what is heard */

  function editTrack({ trackId, edit }: Command<typeof TYPES.trackEdit>): void {
    set = withTrack(set, trackId, { edit: validatePlayerTrackEdit(edit, trackNamed(trackId).duration) })
  }

  async function changeSettings(patch: Command<typeof TYPES.settings>['patch']): Promise<void> {
    const settings = validatePlayerSettings(patch)
    if (settings.volume !== undefined) await sounds.setVolume(settings.volume)
    set = { ...set, settings: { ...set.settings, ...settings } }
    await sounds.followLoops(set)
  }

  async function playCue({ trackId, index }: Command<typeof TYPES.cuePlay>, isWanted: () => boolean): Promise<void> {
    const cue = trackNamed(trackId).edit?.cues[index] ?? null
    if (cue === null) throw unassignedCue()
    await playback.start(trackId, 'manual', { from: cue, isWanted })
  }

  async function pause(trackId: string): Promise<void> {
    trackNamed(trackId)
    await playback.endCrossfade()
    const sound = sounds.of(trackId)
    if (!sound) return
    await decoder.pause(sound)
    set = withTrack(set, trackId, { status: 'paused' })
  }

  async function stop(trackId: string): Promise<void> {
    trackNamed(trackId)
    await playback.endCrossfade()
    await playback.stop(trackId)
    set = withTrack(set, trackId, { position: 0 })
    if (set.activeTrackId === trackId) set = { ...set, activeTrackId: null }
  }

  async function seek({ trackId, position }: Command<typeof TYPES.seek>): Promise<void> {
    const sound = await playback.prepare(trackNamed(trackId).id)
    const { start, end } = playbackRange(trackNamed(trackId))
    await playback.seek(trackId, sound, Math.min(end, Math.max(start, Number(position))))
  }

  async function execute(command: PlayerCommand, isWanted: () => boolean): Promise<PlayerEvent> {
    let playlistId = textIn(command, 'playlistId')
    switch (command.type) {
      case TYPES.add:
        return addTrack(command)
      case TYPES.groupAdd:
        return addGroup(command)
      case TYPES.playlistAdd:
        playlistId = addPlaylist(command)
        break
      case TYPES.playlistRemove:
        await removePlaylist(command.playlistId)
        break
      case TYPES.trackRemove:
        await removeTrack(command.trackId)
        break
      case TYPES.trackEdit:
        editTrack(command)
        break
      case TYPES.loop:
        set = withTrack(set, trackNamed(command.trackId).id, { loop: command.enabled })
        break
      case TYPES.settings:
        await changeSettings(command.patch)
        break
      case TYPES.play:
        await playback.start(trackNamed(command.trackId).id, TRANSITIONS[textIn(command, 'transitionKind') ?? ''] ?? 'manual', {
          isWanted,
        })
        break
      case TYPES.cuePlay:
        await playCue(command, isWanted)
        break
      case TYPES.pause:
        await pause(command.trackId)
        break
      case TYPES.stop:
        await stop(command.trackId)
        break
      case TYPES.seek:
        await seek(command)
        break
      default:
        set = editPlayerSet(set, command)
    }
    const trackId = textIn(command, 'trackId')
    return publishChange(command.type, {
      ...(trackId !== undefined && { trackId }),
      ...(playlistId !== undefined && { playlistId }),
    })
  }

  /* ------------------------------------------------------------ files that come and go */

  async function look(locations: Iterable<string>): Promise<readonly PlayerFileAvailability[]> {
    const asked = [...new Set(locations)].map(async (location) => {
      try {
        return [{ location, exists: await pathResolver.exists(location) }]
      } catch {
        return []
      }
    })
    return (await Promise.all(asked)).flat()
  }

  function follow(track: PlayerTrack, available: boolean): PlayerTrack {
    const isSounding = track.status === 'playing' || track.status === 'paused'
    if (!available) {
      sounds.markStale(track.id)
      return { ...track, available, error: 'Файл недоступен', ...(!isSounding && { status: 'missing' }) }
    }
    const status = sounds.of(track.id) ? 'ready' : 'unloaded'
    return { ...track, available, error: undefined, ...(track.status === 'missing' && { status }) }
  }

  async function refreshAvailability(answers: readonly PlayerFileAvailability[] | null = null): Promise<void> {
    if (disposed) return
    const asked = new Map(set.tracks.map(({ id, location }) => [id, location]))
    const known = new Map((answers ?? (await look(asked.values()))).map(({ location, exists }) => [location, exists]))
    await inTurn(() => {
      let isChanged = false
      const tracks = set.tracks.map((track) => {
        const available = asked.get(track.id) === track.location ? known.get(track.location) : undefined
        if (available === undefined || available === track.available) return track
        isChanged = true
        return follow(track, available)
      })
      if (!isChanged) return
      set = { ...set, tracks }
      raiseRevision()
      publish({ type: 'player.availability.changed.v1' })
    })
  }

  async function closeAll(): Promise<void> {
    await playback.endCrossfade()
    for (const trackId of sounds.openIds()) {
      await playback.stop(trackId)
      await sounds.release(trackId)
    }
  }

  return Object.freeze({
    async handle(command: unknown): Promise<PlayerEvent> {
      return executor.run(deepCopy(validatePlayerCommand(command)), async (given) => {
        const isSilence = (given.type === TYPES.pause || given.type === TYPES.stop) && playback.hush(given.trackId)
        // A song whose file is away takes the place of none.
        const isSong = given.type === TYPES.play || given.type === TYPES.cuePlay
        const isWanted = playback.wish({ isNew: isSong && trackOf(set, given.trackId)?.available !== false })
        // By its turn the next song may have begun. Who wants silence means that one as well.
        const run = () => execute(isSilence ? { ...given, trackId: set.activeTrackId ?? given.trackId } : given, isWanted)
        // How loud it is and how the lists look have nothing to do with the files that others wait for.
        const isAtOnce = given.type === TYPES.settings || isPlayerSetEdit(given)
        const event = await (isAtOnce && !disposed ? run() : inTurn(run))
        if (!event) throw codedError('PLAYER_DISPOSED', 'Плеер закрыт.')
        return event
      })
    },
    snapshot,
    subscribe: events.subscribe,
    /** Has the track's file at hand before it is asked for. */
    async preload(trackId: string): Promise<void> {
      const track = trackOf(set, trackId)
      if (disposed || !track || track.available === false) return
      await decoder.preload?.(track.location, { trackId, resource: sounds.of(trackId) ?? null })
    },
    refreshAvailability,
    /** The decoder's clock, in seconds. */
    observePlayback(trackId: string, position: number, duration: number): void {
      if (!disposed) playback.observe(trackId, position, duration)
    },
    ended: (trackId: string) => inTurn(() => playback.ended(trackId)),
    /** To the next track, or with -1 to the one before, as the operator wants it. */
    advance(step = 1) {
      const isWanted = playback.wish()
      return inTurn(() => playback.advance(step, 'manual', isWanted))
    },
    /** The mixer's own controls moved the player's level. */
    syncBusLevel(level: number): void {
      set = { ...set, settings: { ...set.settings, volume: Math.min(1, Math.max(0, level)) * 100 } }
    },
    /** Puts another set in the place of the present one. */
    async restoreProfile(given: unknown): Promise<void> {
      const next = deepCopy(validatePlayerSet(given))
      await inTurn(async () => {
        await closeAll()
        set = loadPlayerSet({ ...set, activeTrackId: null, playlists: [MAIN_PLAYLIST], tracks: [] }, next)
        await sounds.setVolume(set.settings.volume)
        raiseRevision()
        publish({ type: 'player.profile.restored.v1' })
      })
    },
    async dispose(): Promise<void> {
      if (disposed) return
      disposed = true
      await decoder.clearPreload?.()
      await queue.whenEmpty()
      await closeAll()
      set = { ...EMPTY_PLAYER_SET, settings: set.settings }
      events.dispose()
    },
  })
}

export type PlayerService = ReturnType<typeof createPlayerService>
