import type { PlayerService } from '#application/player/player-service.ts'
import { playlistOf } from '#domain/player/player-tracks.ts'
import { bindListDrag } from '../toolkit/list-drag.ts'
import { pageElement } from '../toolkit/page-element.ts'
import type { RowNaming } from './row-naming.ts'

export interface PlaylistActionsOptions {
  readonly pane: HTMLElement
  readonly signal: AbortSignal
  readonly player: Pick<PlayerService, 'snapshot'>
  /** Gives the player a command, and tells the operator when that failed. */
  readonly command: (type: string, fields: object) => void
  readonly naming: RowNaming
}

/** What the operator does with playlists: he turns to one, names, moves, adds and removes them. */
export function bindPlaylistActions({ pane, signal, player, command, naming }: PlaylistActionsOptions): void {
  const list = pageElement(pane, '#musicPlaylistList')
  const rowOf = (target: Element) => {
    const row = target.closest<HTMLElement>('[data-playlist-id]')
    return row ? { type: 'text/player-playlist', id: row.dataset['playlistId'] ?? '', element: row } : undefined
  }

  list.addEventListener(
    'click',
    ({ target }) => {
      const button = target instanceof Element ? target.closest('button') : null
      const row = button && rowOf(button)
      if (!row) return
      const action = button.matches('.music-playlist-remove') ? 'remove' : 'select'
      command(`player.playlist.${action}.v1`, { playlistId: row.id })
    },
    { signal },
  )
  list.addEventListener(
    'contextmenu',
    (event) => {
      const row = event.target instanceof Element ? rowOf(event.target) : undefined
      const playlist = playlistOf(player.snapshot(), row?.id ?? null)
      if (!row || !playlist) return
      event.preventDefault()
      naming.open(row.element.querySelector<HTMLElement>('.music-playlist-name'), playlist.name, (name) =>
        command('player.playlist.rename.v1', { playlistId: playlist.id, name }),
      )
    },
    { signal },
  )
  pageElement(pane, '#musicPlaylistAdd').addEventListener(
    'click',
    () => command('player.playlist.add.v1', { name: `Плейлист ${player.snapshot().playlists.length + 1}` }),
    { signal },
  )
  bindListDrag({
    list,
    rowOf,
    canDrag: () => !naming.isOpen(),
    takes: () => 'beside',
    onDrop: ({ id }, target, after) => command('player.playlist.reorder.v1', { playlistId: id, targetId: target.id, after }),
    signal,
  })
}
