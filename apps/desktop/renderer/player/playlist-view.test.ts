// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import { EMPTY_PLAYER_SET, MAIN_PLAYLIST } from '#domain/player/load-player-set.ts'
import { createPlaylistView } from './playlist-view.ts'

test('a playlist that is pressed while songs come into it is still there when the button is let go', () => {
  const view = createPlaylistView(document, document.body)
  view.draw(EMPTY_PLAYER_SET)
  const pressed = document.querySelector('.music-playlist-select')
  view.draw({ ...EMPTY_PLAYER_SET, playlists: [{ ...MAIN_PLAYLIST, trackIds: ['song'] }] })
  expect(document.querySelector('.music-playlist-select')).toBe(pressed)
  expect(pressed?.textContent).toBe('Основной плейлист1')
})
