import { accept, isNumberFrom, isRecord, isText, optional, ownField, shape } from '../core/shape.ts'
import { identifiedList, isIdentifier, isList, refuse } from './identified-list.ts'

const damagedPlaylists = refuse('Плейлисты набора повреждены.')
const readPlaylists = identifiedList(
  shape({
    id: accept(isIdentifier, damagedPlaylists),
    name: accept(isText, damagedPlaylists),
    trackIds: accept(isList, damagedPlaylists),
    groups: (value) => value,
  }),
  damagedPlaylists,
)

const damagedTracks = refuse('Композиции набора повреждены.')
const readTracks = identifiedList(
  shape({ id: accept(isIdentifier, damagedTracks), location: accept(isIdentifier, damagedTracks) }),
  damagedTracks,
)

const damagedGroups = refuse('Папки плейлиста повреждены.')
const readGroups = optional(
  identifiedList(shape({ id: accept(isIdentifier, damagedGroups), name: accept(isText, damagedGroups) }), damagedGroups),
)

const brokenLinks = refuse('В наборе плеера нарушены связи композиций.')

const readVolume = optional(accept(isNumberFrom(0, 100), refuse('Некорректная громкость плеера.')))

/** Gives back the very set of playlists and tracks it was given, when the music player can restore it. */
export function validatePlayerSet<Set>(set: Set): Set {
  const playlistRecords = ownField(set, 'playlists')
  const trackRecords = ownField(set, 'tracks')
  if (!isRecord(set) || !isList(playlistRecords) || playlistRecords.length === 0 || !isList(trackRecords))
    throw new Error('Набор плеера повреждён.')
  const playlists = readPlaylists(playlistRecords)

  // Every track belongs to exactly one playlist.
  const unlisted = new Set<unknown>(readTracks(trackRecords).map(({ id }) => id))
  for (const { trackIds } of playlists) for (const id of trackIds) if (!unlisted.delete(id)) throw brokenLinks()
  if (unlisted.size > 0) throw brokenLinks()
  for (const { groups } of playlists) readGroups(groups)
  readVolume(ownField(ownField(set, 'settings'), 'volume'))
  return set
}
