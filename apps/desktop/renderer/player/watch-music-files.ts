import type { PlayerService } from '#application/player/player-service.ts'
import { errorMessage } from '#contracts/core/coded-error.ts'
import type { PlayerFileAvailability } from '#contracts/player/player-files.ts'

export interface MusicFilesOptions {
  readonly window: Window
  readonly signal: AbortSignal
  readonly player: Pick<PlayerService, 'snapshot' | 'refreshAvailability'>
  readonly files: {
    availability(paths: readonly string[]): Promise<readonly PlayerFileAvailability[]>
    subscribeChanges(listener: () => void): () => void
  }
}

const PAUSE_MS = 2_000

/** Tells the player which of its files are there: disks come and go. The answered function looks anew. */
export function watchMusicFiles({ window, signal, player, files }: MusicFilesOptions): () => void {
  let isLooking = false
  let isDue = false

  async function look(): Promise<void> {
    const locations = player.snapshot().tracks.map(({ location }) => location)
    if (locations.length === 0) return
    try {
      await player.refreshAvailability(await files.availability([...new Set(locations)]))
    } catch (error) {
      console.error('[LYR2 PLAYER AVAILABILITY FAILED]', errorMessage(error))
    }
  }

  /** One look at a time. Who needs a fresh one gets it after the one that is on its way. */
  async function run(): Promise<void> {
    if (isLooking) return
    isLooking = true
    do {
      isDue = false
      await look()
    } while (isDue)
    isLooking = false
  }

  function lookAnew(): void {
    isDue = true
    void run()
  }

  const timer = window.setInterval(() => void run(), PAUSE_MS)
  window.addEventListener('focus', lookAnew, { signal })
  const unsubscribe = files.subscribeChanges(lookAnew)
  signal.addEventListener('abort', () => {
    window.clearInterval(timer)
    unsubscribe()
  })
  lookAnew()
  return lookAnew
}
