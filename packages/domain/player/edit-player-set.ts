import { codedError, type CodedError } from '#contracts/core/coded-error.ts'
import { PLAYER_COMMAND_TYPES as TYPES, type PlayerCommand } from '#contracts/player/player-command.ts'
import type { PlayerGroup, PlayerPlaylist, PlayerSet, PlayerTrack } from '#contracts/player/player-set.ts'
import { playlistOf, putInOrder, trackOf, withPlaylist, withTrack } from './player-tracks.ts'

export const playlistMissing = (): CodedError => codedError('PLAYER_PLAYLIST_NOT_FOUND', 'Плейлист не найден.')
export const trackMissing = (): CodedError => codedError('PLAYER_TRACK_NOT_FOUND', 'Композиция не найдена.')
const groupMissing = () => codedError('PLAYER_GROUP_NOT_FOUND', 'Папка не найдена.')

type Command<Type extends PlayerCommand['type']> = Extract<PlayerCommand, { readonly type: Type }>

function playlistNamed(set: PlayerSet, id: string): PlayerPlaylist {
  const playlist = playlistOf(set, id)
  if (!playlist) throw playlistMissing()
  return playlist
}

function trackNamed(set: PlayerSet, id: string): PlayerTrack {
  const track = trackOf(set, id)
  if (!track) throw trackMissing()
  return track
}

/** The playlist that holds the folder. */
export function homeOfGroup(set: PlayerSet, groupId: string): PlayerPlaylist {
  const playlist = set.playlists.find(({ groups }) => groups.some(({ id }) => id === groupId))
  if (!playlist) throw groupMissing()
  return playlist
}

/** Puts one entry before another, or behind it. Somebody unknown moves nothing. */
function moved<Entry>(entries: readonly Entry[], entry: Entry | undefined, target: Entry | undefined, after = false) {
  if (entry === undefined || target === undefined || entry === target) return entries
  const others = entries.filter((one) => one !== entry)
  return others.toSpliced(others.indexOf(target) + (after ? 1 : 0), 0, entry)
}

const changeGroups = (set: PlayerSet, { id }: PlayerPlaylist, groups: readonly PlayerGroup[]): PlayerSet =>
  withPlaylist(set, id, { groups })

export function moveIntoGroup(set: PlayerSet, { id, playlistId }: PlayerTrack, groupId: string | null): PlayerSet {
  return putInOrder(withTrack(set, id, { groupId }), playlistId)
}

function reorderTrack(set: PlayerSet, { trackId, targetId, after }: Command<typeof TYPES.trackReorder>): PlayerSet {
  const { playlistId } = trackNamed(set, trackId)
  const target = trackOf(set, targetId)
  if (target?.playlistId !== playlistId)
    throw codedError('PLAYER_TRACK_REORDER_INVALID', 'Композиции должны находиться в одном плейлисте.')
  const trackIds = moved(playlistNamed(set, playlistId).trackIds, trackId, targetId, after)
  const reordered = withPlaylist(set, playlistId, { trackIds, manualOrder: true })
  return putInOrder(withTrack(reordered, trackId, { groupId: target.groupId }), playlistId)
}

function reorderGroup(set: PlayerSet, { groupId, targetId, after }: Command<typeof TYPES.groupReorder>): PlayerSet {
  const home = homeOfGroup(set, groupId)
  if (home !== homeOfGroup(set, targetId)) throw new Error('PLAYER_GROUP_PLAYLIST_INVALID')
  const groupOf = (id: string) => home.groups.find((group) => group.id === id)
  return putInOrder(changeGroups(set, home, moved(home.groups, groupOf(groupId), groupOf(targetId), after)), home.id)
}

function groupTrack(set: PlayerSet, { trackId, groupId = null }: PlayerCommand & { readonly trackId: string }): PlayerSet {
  const track = trackNamed(set, trackId)
  if (groupId !== null && homeOfGroup(set, groupId).id !== track.playlistId)
    throw codedError('PLAYER_GROUP_PLAYLIST_INVALID', 'Папка должна находиться в том же плейлисте.')
  return moveIntoGroup(set, track, groupId)
}

const EDITS = {
  [TYPES.playlistRename](set: PlayerSet, { playlistId, name }: Command<typeof TYPES.playlistRename>) {
    return withPlaylist(set, playlistNamed(set, playlistId).id, { name: name.trim() })
  },
  [TYPES.playlistSelect](set: PlayerSet, { playlistId }: Command<typeof TYPES.playlistSelect>) {
    return { ...set, activePlaylistId: playlistNamed(set, playlistId).id }
  },
  [TYPES.playlistReorder](set: PlayerSet, { playlistId, targetId, after }: Command<typeof TYPES.playlistReorder>) {
    return { ...set, playlists: moved(set.playlists, playlistOf(set, playlistId), playlistOf(set, targetId), after) }
  },
  [TYPES.trackRename](set: PlayerSet, { trackId, name }: Command<typeof TYPES.trackRename>) {
    const { playlistId } = trackNamed(set, trackId)
    return putInOrder(withTrack(set, trackId, { name: name.trim() }), playlistId, { hasNewName: true })
  },
  [TYPES.trackReorder]: reorderTrack,
  [TYPES.trackMark](set: PlayerSet, { trackId, used }: Command<typeof TYPES.trackMark>) {
    return withTrack(set, trackNamed(set, trackId).id, { used })
  },
  [TYPES.trackGroup]: groupTrack,
  [TYPES.groupCollapse](set: PlayerSet, { groupId, collapsed }: Command<typeof TYPES.groupCollapse>) {
    const home = homeOfGroup(set, groupId)
    return changeGroups(
      set,
      home,
      home.groups.map((group) => (group.id === groupId ? { ...group, collapsed } : group)),
    )
  },
  [TYPES.groupReorder]: reorderGroup,
}

type Edit = Command<keyof typeof EDITS>

export const isPlayerSetEdit = ({ type }: PlayerCommand): boolean => Object.hasOwn(EDITS, type)

/** The set with another order, other names or marks: no file is touched, and nothing sounds different. */
export const editPlayerSet = (set: PlayerSet, command: Edit): PlayerSet =>
  (EDITS[command.type] as (set: PlayerSet, command: Edit) => PlayerSet)(set, command)
