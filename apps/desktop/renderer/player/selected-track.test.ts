import { expect, test } from 'vitest'
import { PLAYER_COMMAND_TYPES as TYPES } from '#contracts/player/player-command.ts'
import type { PlayerTrack } from '#contracts/player/player-set.ts'
import { EMPTY_PLAYER_SET } from '#domain/player/load-player-set.ts'
import { createSelectedTrack } from './selected-track.ts'

test('the selection goes on with the music unless another song was picked, and ends with the choice of a playlist', async () => {
  const tracks = ['first', 'second', 'third'].map((id) => ({ id }) as PlayerTrack)
  let set = { ...EMPTY_PLAYER_SET, tracks }
  const selected = createSelectedTrack({
    player: { snapshot: () => set, preload: async () => {} },
    waveforms: { analyse: async () => undefined },
    onChange: () => {},
  })
  async function tell(action: string, activeTrackId: string): Promise<void> {
    set = { ...set, activeTrackId }
    await selected.follow({ type: 'player.state.changed.v1', action, state: set })
  }

  selected.select('first')
  await tell(TYPES.play, 'first')
  await tell('advance', 'second')
  expect(selected.id()).toBe('second')
  selected.select('first')
  await tell('auto-transition', 'third')
  expect(selected.id()).toBe('first')
  await tell(TYPES.playlistSelect, 'third')
  expect(selected.id()).toBeNull()
})
