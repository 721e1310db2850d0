import type { PlayerPlaylist, PlayerSet, PlayerTrack } from '#contracts/player/player-set.ts'
import { naturalOrder } from '../media/natural-order.ts'

export const trackOf = ({ tracks }: PlayerSet, trackId: string | null): PlayerTrack | undefined =>
  tracks.find(({ id }) => id === trackId)

export const playlistOf = ({ playlists }: PlayerSet, playlistId: string | null): PlayerPlaylist | undefined =>
  playlists.find(({ id }) => id === playlistId)

export function withTrack(set: PlayerSet, trackId: string, change: Partial<PlayerTrack>): PlayerSet {
  const index = set.tracks.findIndex(({ id }) => id === trackId)
  const track = set.tracks[index]
  return track ? { ...set, tracks: set.tracks.with(index, { ...track, ...change }) } : set
}

export const withPlaylist = (set: PlayerSet, playlistId: string, change: Partial<PlayerPlaylist>): PlayerSet => ({
  ...set,
  playlists: set.playlists.map((playlist) => (playlist.id === playlistId ? { ...playlist, ...change } : playlist)),
})

/**
 * First the tracks without a folder, then those of each folder. Ids without a track go. Where a name is new the names decide
 * anew, as long as nobody has moved a track by hand.
 */
export function putInOrder(set: PlayerSet, playlistId: string, { hasNewName = false } = {}): PlayerSet {
  const playlist = playlistOf(set, playlistId)
  if (!playlist) return set
  const known = new Map(set.tracks.map((track) => [track.id, track]))
  const tracks = playlist.trackIds.flatMap((id) => known.get(id) ?? [])
  if (hasNewName && !playlist.manualOrder) tracks.sort((one, other) => naturalOrder(one.name, other.name))
  const places = new Map([null, ...playlist.groups.map(({ id }) => id)].map((id, index) => [id, index]))
  const place = ({ groupId }: PlayerTrack) => places.get(groupId) ?? 0
  const trackIds = tracks.toSorted((one, other) => place(one) - place(other)).map(({ id }) => id)
  return withPlaylist(set, playlistId, { trackIds })
}

/** The part of a track that is played; its end is infinite while nobody knows the duration. */
export function playbackRange({ edit, duration }: PlayerTrack): { readonly start: number; readonly end: number } {
  const end = Math.min(edit?.end ?? Infinity, duration > 0 ? duration : Infinity)
  const start = edit?.start ?? 0
  return { start: start < end ? start : 0, end }
}

/** A file that its decoder repeats as a whole has no end. */
export const loopsByItself = ({ loop, edit }: PlayerTrack): boolean => loop && !(edit && (edit.start > 0 || edit.end !== null))

/** The end of a segment that ends with its file is the file's own. */
export function hasReachedSegmentEnd({ status, edit, duration, position }: PlayerTrack): boolean {
  const end = edit?.end ?? null
  return status === 'playing' && end !== null && (duration <= 0 || end < duration) && position >= end
}

/** The tracks that may follow, in the order of preference. A negative direction leads back. */
export function followingTracks(set: PlayerSet, direction: number, random: () => number): readonly string[] {
  const { playbackPlaylistId, activePlaylistId, activeTrackId, settings } = set
  const playlist = playlistOf(set, playbackPlaylistId) ?? playlistOf(set, activePlaylistId)
  if (!playlist) return []
  const { trackIds } = playlist
  if (settings.shuffle && trackIds.length > 1) {
    const others = trackIds.filter((id) => id !== activeTrackId)
    const first = Math.floor(random() * others.length)
    return [...others.slice(first), ...others.slice(0, first)]
  }
  const present = trackIds.indexOf(activeTrackId ?? '')
  const forward = direction > 0
  const wraps = settings.repeat === 'playlist'
  if (present === -1) return forward ? trackIds : trackIds.toReversed()
  const [before, after] = [trackIds.slice(0, present), trackIds.slice(present + 1)]
  const self = trackIds.slice(present, present + 1)
  if (forward) return wraps ? [...after, ...before, ...self] : after
  return [...before.toReversed(), ...(wraps ? [...after.toReversed(), ...self] : [])]
}

/** The part of a track that is played over and over by its decoder, without a seam; nothing for one that something follows. */
export function repeatedRange(set: PlayerSet, track: PlayerTrack): { readonly start: number; readonly end: number } | undefined {
  const { repeat, autoAdvanceEnabled } = set.settings
  const followsItself = () => {
    const following = followingTracks(set, 1, () => 0).filter((id) => trackOf(set, id)?.available !== false)
    return following.length > 0 && following.every((id) => id === track.id)
  }
  const isAlone = repeat === 'playlist' && autoAdvanceEnabled && track.id === set.activeTrackId && followsItself()
  if (!track.loop && repeat !== 'track' && !isAlone) return undefined
  // The file itself knows best where it ends.
  return { start: playbackRange(track).start, end: track.edit?.end ?? Infinity }
}

export interface PlayerControlRequest {
  readonly action: string
  readonly selectedTrackId?: string | null
}

/** The track that a button of the transport means. */
export function resolvePlayerControlTrack(
  set: PlayerSet,
  { action, selectedTrackId = null }: PlayerControlRequest,
): string | null {
  const { activeTrackId } = set
  if (action === 'pause' || action === 'stop') return activeTrackId ?? selectedTrackId
  if (selectedTrackId !== null || activeTrackId !== null || action !== 'play') return selectedTrackId ?? activeTrackId
  const known = new Map(set.tracks.map((track) => [track.id, track]))
  const trackIds = playlistOf(set, set.activePlaylistId)?.trackIds ?? []
  return trackIds.find((id) => (known.get(id)?.status ?? 'missing') !== 'missing') ?? null
}
