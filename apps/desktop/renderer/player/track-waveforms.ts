import type { PlayerService } from '#application/player/player-service.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { Waveform } from '#contracts/player/player-files.ts'
import type { PlayerTrack } from '#contracts/player/player-set.ts'
import { trackOf } from '#domain/player/player-tracks.ts'
import { isGone } from './track-list-view.ts'

export interface TrackWaveformsOptions {
  readonly player: Pick<PlayerService, 'snapshot'>
  readonly files: { analyzeWaveform(location: string, points: number): Promise<Waveform> }
  readonly onFound: () => void
}

const POINTS = 240

/** How tracks sound, as it is drawn. Each is analysed once, when somebody turns to it. */
export function createTrackWaveforms({ player, files, onFound }: TrackWaveformsOptions) {
  const found = new Map<string, Waveform>()
  const underWay = new Map<string, Promise<void>>()

  async function look({ id, location }: PlayerTrack): Promise<void> {
    try {
      const waveform = await files.analyzeWaveform(location, POINTS)
      if (trackOf(player.snapshot(), id)?.location !== location) return
      found.set(id, waveform)
      onFound()
    } catch (error) {
      console.error('[LYR2 PLAYER WAVEFORM FAILED]', id, errorMessage(error))
    }
  }

  return {
    of: (trackId: string) => found.get(trackId),
    /** Answers nothing for a file that can't be read. */
    async analyse(trackId: string): Promise<Waveform | undefined> {
      const track = trackOf(player.snapshot(), trackId)
      if (track && !isGone(track) && !found.has(trackId)) {
        const work = underWay.get(trackId) ?? look(track).finally(() => underWay.delete(trackId))
        underWay.set(trackId, work)
        await work
      }
      return found.get(trackId)
    },
    clear: () => found.clear(),
  }
}

export type TrackWaveforms = ReturnType<typeof createTrackWaveforms>
