import type { PlayerEvent } from '#application/player/player-event.ts'
import type { PlayerService } from '#application/player/player-service.ts'
import { PLAYER_COMMAND_TYPES as TYPES } from '#contracts/player/player-command.ts'
import { resolvePlayerControlTrack, trackOf } from '#domain/player/player-tracks.ts'
import type { TrackWaveforms } from './track-waveforms.ts'

export interface SelectedTrackOptions {
  readonly player: Pick<PlayerService, 'snapshot' | 'preload'>
  readonly waveforms: Pick<TrackWaveforms, 'analyse'>
  readonly onChange: () => void
}

const GOES_ON = ['advance', 'auto-transition']
const TURNS_TO_PLAYLIST: readonly string[] = [TYPES.playlistSelect, TYPES.playlistAdd, TYPES.playlistRemove]

/** The track that the operator looks at, and that the play button means. */
export function createSelectedTrack({ player, waveforms, onChange }: SelectedTrackOptions) {
  let selected: string | null = null
  /** The track that played when the player last told of a change. */
  let current: string | null = null

  /** Nothing once the track has been removed. */
  const id = () => trackOf(player.snapshot(), selected)?.id ?? null

  function select(trackId: string | null): void {
    selected = trackId
    onChange()
  }

  /** Has the file at hand that the play button means. */
  async function warm(): Promise<void> {
    const trackId = resolvePlayerControlTrack(player.snapshot(), { action: 'play', selectedTrackId: id() })
    if (trackId === null) return
    await player.preload(trackId)
    if (trackId === id()) await waveforms.analyse(trackId)
  }

  async function selectCurrent(): Promise<void> {
    select(player.snapshot().activeTrackId ?? id())
    await warm()
  }

  return {
    id,
    select,
    selectCurrent,
    warm,
    async follow(event: PlayerEvent): Promise<void> {
      if (event.type !== 'player.state.changed.v1') return
      const before = current
      current = event.state.activeTrackId
      if (TURNS_TO_PLAYLIST.includes(event.action)) select(null)
      // Who watches the song that plays sees the next one, too; who has picked another keeps it.
      if (GOES_ON.includes(event.action) && id() === before) await selectCurrent()
      if (event.action === TYPES.play && event.trackId !== undefined) await waveforms.analyse(event.trackId)
    },
  }
}

export type SelectedTrack = ReturnType<typeof createSelectedTrack>
