import type { PlayerEvent } from '#application/player/player-event.ts'
import type { PlayerService } from '#application/player/player-service.ts'
import { PLAYER_REPEATS, type PlayerSettings } from '#contracts/player/player-set.ts'
import { resolvePlayerControlTrack, trackOf } from '#domain/player/player-tracks.ts'
import type { SelectedTrack } from './selected-track.ts'

export interface PlayerTransportOptions {
  readonly player: Pick<PlayerService, 'snapshot' | 'advance'>
  readonly send: (type: string, fields: object) => Promise<PlayerEvent>
  readonly selected: SelectedTrack
}

/** What the buttons of the player do, and the keys of controllers that stand for them. */
export function createPlayerTransport({ player, send, selected }: PlayerTransportOptions) {
  const updateSettings = (patch: Partial<PlayerSettings>) => send('player.settings.update.v1', { patch })

  async function toggleLoop(): Promise<void> {
    const { activeTrackId, settings } = player.snapshot()
    const target = trackOf(player.snapshot(), selected.id() ?? activeTrackId)
    if (target?.loop) await send('player.loop.set.v1', { trackId: target.id, enabled: false })
    await updateSettings({ repeat: settings.repeat === 'track' || target?.loop ? 'off' : 'track' })
  }

  async function control(action: string): Promise<unknown> {
    const state = player.snapshot()
    switch (action) {
      case 'previous':
      case 'next':
        await player.advance(action === 'next' ? 1 : -1)
        return selected.selectCurrent()
      case 'playPause':
        return control(trackOf(state, state.activeTrackId)?.status === 'playing' ? 'pause' : 'play')
      case 'shuffle':
        return updateSettings({ shuffle: !state.settings.shuffle })
      case 'repeat': {
        const next = PLAYER_REPEATS[(PLAYER_REPEATS.indexOf(state.settings.repeat) + 1) % PLAYER_REPEATS.length] ?? 'off'
        return updateSettings({ repeat: next })
      }
      case 'loop':
      case 'loopTrack':
        return toggleLoop()
      case 'play':
      case 'pause':
      case 'stop': {
        const trackId = resolvePlayerControlTrack(state, { action, selectedTrackId: selected.id() })
        if (trackId === null) return false
        selected.select(trackId)
        await send(`player.${action}.v1`, { trackId })
        return true
      }
      default:
        return false
    }
  }

  async function movePlaylist(step: number): Promise<void> {
    const { playlists, activePlaylistId } = player.snapshot()
    const present = playlists.findIndex(({ id }) => id === activePlaylistId)
    const next = playlists.at((present + step) % playlists.length)
    if (next) await send('player.playlist.select.v1', { playlistId: next.id })
  }

  return { control, movePlaylist, updateSettings }
}
