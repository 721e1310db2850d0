import type { PlayerPlaylist, PlayerSet } from '#contracts/player/player-set.ts'
import { MAIN_PLAYLIST } from '#domain/player/load-player-set.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { element, setControlTitle } from '../toolkit/element.ts'

const isUntouched = ({ id, name }: PlayerPlaylist) => id === MAIN_PLAYLIST.id && name === MAIN_PLAYLIST.name
/** Whether the studio gave it its name. */
export const isTranslatedPlaylist = (playlist: PlayerPlaylist): boolean =>
  isUntouched(playlist) || isStudioMadeName(playlist.name)

/** The playlists of the player, one below the other. */
export function createPlaylistView(document: Document, list: HTMLElement) {
  let shown: readonly unknown[] = []

  function entry(playlist: PlayerPlaylist, isActive: boolean): HTMLElement {
    const { id, name, trackIds } = playlist
    const own = isUntouched(playlist)
    const remove = element(document, 'button', { type: 'button', class: 'icon-button music-playlist-remove' }, '×')
    setControlTitle(remove, 'Удалить плейлист')
    const isTranslated = isTranslatedPlaylist(playlist)
    if (!isTranslated) remove.ariaLabel = `Удалить плейлист «${name}»`
    const text = element(
      document,
      'span',
      { class: 'one-line music-playlist-name', translate: isTranslated ? null : 'no', title: own ? null : name },
      own ? 'Основной плейлист' : name,
    )
    return element(
      document,
      'div',
      { class: `row music-playlist${isActive ? ' active' : ''}`, 'data-playlist-id': id, draggable: 'true' },
      element(
        document,
        'button',
        { type: 'button', class: 'music-playlist-select', 'aria-pressed': String(isActive) },
        text,
        element(document, 'small', {}, String(trackIds.length)),
      ),
      remove,
    )
  }

  return {
    draw({ playlists, activePlaylistId }: PlayerSet): void {
      const next = [playlists, activePlaylistId]
      if (next.every((value, index) => value === shown[index])) return
      shown = next
      const { scrollTop } = list
      list.replaceChildren(...playlists.map((playlist) => entry(playlist, playlist.id === activePlaylistId)))
      list.scrollTop = scrollTop
    },
  }
}
