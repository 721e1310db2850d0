import type { PlayerPlaylist, PlayerSet } from '#contracts/player/player-set.ts'
import { MAIN_PLAYLIST } from '#domain/player/load-player-set.ts'
import { isStudioMadeName } from '../../localization/studio-made-name.ts'
import { arrangeChildren, element, setControlTitle } from '../toolkit/element.ts'

const isUntouched = ({ id, name }: PlayerPlaylist) => id === MAIN_PLAYLIST.id && name === MAIN_PLAYLIST.name
/** Whether the studio gave it its name. */
export const isTranslatedPlaylist = (playlist: PlayerPlaylist): boolean =>
  isUntouched(playlist) || isStudioMadeName(playlist.name)

interface Entry {
  readonly row: HTMLElement
  readonly select: HTMLElement
  readonly text: HTMLElement
  readonly count: HTMLElement
  readonly remove: HTMLElement
}

/** The playlists of the player, one below the other. They stay the same elements while songs come: one may just be pressed. */
export function createPlaylistView(document: Document, list: HTMLElement) {
  let shown: readonly unknown[] = []
  let entries = new Map<string, Entry>()

  function createEntry(id: string): Entry {
    const text = element(document, 'span', { class: 'one-line music-playlist-name' })
    const count = element(document, 'small')
    const select = element(document, 'button', { type: 'button', class: 'music-playlist-select' }, text, count)
    const remove = element(document, 'button', { type: 'button', class: 'icon-button music-playlist-remove' }, '×')
    const attributes = { class: 'row music-playlist', 'data-playlist-id': id, draggable: 'true' }
    return { row: element(document, 'div', attributes, select, remove), select, text, count, remove }
  }

  function drawEntry(playlist: PlayerPlaylist, isActive: boolean): Entry {
    const { id, name, trackIds } = playlist
    const entry = entries.get(id) ?? createEntry(id)
    const { row, select, text, count, remove } = entry
    const own = isUntouched(playlist)
    const isTranslated = isTranslatedPlaylist(playlist)
    setControlTitle(remove, 'Удалить плейлист')
    if (!isTranslated) remove.ariaLabel = `Удалить плейлист «${name}»`
    text.translate = isTranslated
    text.title = own ? '' : name
    text.textContent = own ? 'Основной плейлист' : name
    count.textContent = String(trackIds.length)
    row.classList.toggle('active', isActive)
    select.ariaPressed = String(isActive)
    return entry
  }

  return {
    draw({ playlists, activePlaylistId }: PlayerSet): void {
      const next = [playlists, activePlaylistId]
      if (next.every((value, index) => value === shown[index])) return
      shown = next
      entries = new Map(playlists.map((playlist) => [playlist.id, drawEntry(playlist, playlist.id === activePlaylistId)]))
      arrangeChildren(
        list,
        [...entries.values()].map(({ row }) => row),
      )
    },
  }
}
