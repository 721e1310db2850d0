import { isFilledText, isOneOf, isRecord, isText, ownField, type PlainRecord } from '#contracts/core/shape.ts'
import { fileNameOf } from '#contracts/material/file-names.ts'
import { validatePlayerTrackEdit, type PlayerTrackEdit } from '#contracts/player/player-track-edit.ts'
import {
  PLAYER_SETTINGS,
  usablePlayerSettings,
  type PlayerGroup,
  type PlayerPlaylist,
  type PlayerSet,
  type PlayerTrack,
} from '#contracts/player/player-set.ts'
import { putInOrder } from './player-tracks.ts'

export const UNNAMED_TRACK = 'Композиция'

export const MAIN_PLAYLIST: PlayerPlaylist = Object.freeze({
  id: 'main',
  name: 'Основной',
  manualOrder: false,
  groups: [],
  trackIds: [],
})

export const EMPTY_PLAYER_SET: PlayerSet = Object.freeze({
  revision: 0,
  activeTrackId: null,
  activePlaylistId: MAIN_PLAYLIST.id,
  playbackPlaylistId: null,
  settings: PLAYER_SETTINGS,
  playlists: [MAIN_PLAYLIST],
  tracks: [],
})

/** What a file is called. Some programs write paths as addresses. */
export function readableFileName(path: string): string {
  const name = fileNameOf(path)
  try {
    return decodeURIComponent(name) || UNNAMED_TRACK
  } catch {
    return name
  }
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : [])

/** The records that name themselves, the first of each id. */
function identified(values: unknown): (PlainRecord & { readonly id: string })[] {
  const known = new Set<string>()
  return listOf(values).filter((value): value is PlainRecord & { readonly id: string } => {
    const id = ownField(value, 'id')
    if (!isText(id) || known.has(id)) return false
    known.add(id)
    return true
  })
}

function groupsOf(values: unknown): readonly PlayerGroup[] {
  return identified(listOf(values).filter((value) => isText(ownField(value, 'name')))).map(
    ({ id, name, location, collapsed }) => ({
      id,
      name: String(name),
      location: isText(location) ? location : null,
      collapsed: collapsed === true,
    }),
  )
}

function editOf(value: unknown): { readonly edit?: PlayerTrackEdit } {
  if (value === undefined) return {}
  try {
    return { edit: validatePlayerTrackEdit(value) }
  } catch {
    return {}
  }
}

function trackFrom(stored: PlainRecord, { id: playlistId, groups }: PlayerPlaylist): PlayerTrack {
  const { id, name, location, duration, loop, groupId, used, available, status, edit } = stored
  const path = String(location)
  const isMissing = available === false || status === 'missing'
  return {
    id: String(id),
    playlistId,
    name: isFilledText(name) ? name : readableFileName(path),
    location: path,
    duration: Math.max(0, Number.isFinite(duration) ? Number(duration) : 0),
    position: 0,
    loop: Boolean(loop),
    groupId: isOneOf(groups.map((group) => group.id))(groupId) ? groupId : null,
    used: used === true,
    available: isMissing ? false : null,
    status: isMissing ? 'missing' : 'unloaded',
    ...editOf(edit),
  }
}

/** Takes over what can be used of a stored set. What is damaged is left out, and settings that it lacks stay. */
export function loadPlayerSet(present: PlayerSet, stored: unknown): PlayerSet {
  const storedTracks = ownField(stored, 'tracks')
  const storedPlaylists = ownField(stored, 'playlists')
  if (!Array.isArray(storedTracks) || !Array.isArray(storedPlaylists)) return present

  const waiting = new Map<unknown, PlainRecord>()
  for (const track of storedTracks as readonly unknown[])
    if (isRecord(track) && isText(track['id']) && isText(track['location'])) waiting.set(track['id'], track)

  const playlists: PlayerPlaylist[] = []
  const tracks: PlayerTrack[] = []
  for (const { id, name, manualOrder, groups, trackIds } of identified(storedPlaylists)) {
    const playlist = {
      id,
      name: isFilledText(name) ? name : 'Плейлист',
      manualOrder: Boolean(manualOrder),
      groups: groupsOf(groups),
      trackIds: [] as string[],
    }
    for (const trackId of listOf(trackIds)) {
      const track = waiting.get(trackId)
      // It belongs to the first playlist that lists it.
      if (!track || !waiting.delete(trackId)) continue
      tracks.push(trackFrom(track, playlist))
      playlist.trackIds.push(String(trackId))
    }
    playlists.push(playlist)
  }
  if (playlists.length === 0) playlists.push(MAIN_PLAYLIST)

  const wanted = ownField(stored, 'activePlaylistId')
  const active = playlists.find(({ id }) => id === wanted) ?? playlists[0] ?? MAIN_PLAYLIST
  const settings = ownField(stored, 'settings')
  const loaded: PlayerSet = {
    ...present,
    activeTrackId: null,
    activePlaylistId: active.id,
    settings: { ...present.settings, ...(isRecord(settings) && usablePlayerSettings(settings)) },
    playlists,
    tracks,
  }
  return playlists.reduce((set, { id }) => putInOrder(set, id), loaded)
}

/** The track that was playing when the set was stored. */
export function playingTrackIn(stored: unknown): string | undefined {
  const trackId = ownField(stored, 'activeTrackId')
  const tracks = ownField(stored, 'tracks')
  const isPlaying = (track: unknown) => ownField(track, 'id') === trackId && ownField(track, 'status') === 'playing'
  return isText(trackId) && Array.isArray(tracks) && tracks.some(isPlaying) ? trackId : undefined
}
