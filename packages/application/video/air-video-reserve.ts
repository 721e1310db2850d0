import { codedError, errorCode } from '#contracts/core/coded-error.ts'
import type { NativeVideoWorkerPool } from './decoder-pool.ts'

export interface AirVideoReserveOptions {
  readonly pool: Pick<NativeVideoWorkerPool, 'ensureReady' | 'diagnostics'>
  /** Whether the main output shows pictures that few decoders can make at once. */
  readonly isNeeded: () => boolean
  /** Whether anybody watches already: no decoder may take the processor from a show. */
  readonly isOnAir: () => boolean
  readonly log: (tag: string, details: string) => void
}

const IDLE = 6
const WORKERS = 14

/** Has decoders in reserve before an output begins, so that no take of the show has to wait for one. */
export function createAirVideoReserve({ pool, isNeeded, isOnAir, log }: AirVideoReserveOptions) {
  function tell(outcome: 'SKIPPED' | 'READY' | 'FAILED', destination: string): void {
    const details = { destination, requiredIdle: IDLE, requiredWorkers: WORKERS, ...pool.diagnostics() }
    log(`[LYR2 VIDEO POOL PREAIR ${outcome}]`, JSON.stringify(details))
  }

  async function fill(): Promise<void> {
    await pool.ensureReady(IDLE, { minimumWorkers: WORKERS, canWarm: () => !isOnAir() })
    const { workers, ready } = pool.diagnostics()
    if (workers < WORKERS || ready < IDLE) throw new Error('VIDEO_POOL_RESERVE_CONSUMED')
  }

  /** `destination`: "stream", "record", or "HDMI:" and the direction. */
  return async function prepareAirVideoReserve(destination: string): Promise<void> {
    if (!isNeeded()) return
    if (isOnAir()) return tell('SKIPPED', destination)
    try {
      await fill()
    } catch (error) {
      if (errorCode(error) === 'VIDEO_POOL_RESERVE_ON_AIR' && isOnAir()) return tell('SKIPPED', destination)
      tell('FAILED', destination)
      const { workers, ready } = pool.diagnostics()
      const counts = `Прогрето видеодекодеров для 4K: ${workers} из ${WORKERS}, свободно: ${ready} из ${IDLE}.`
      const advice = 'Дождитесь освобождения видеоматериалов или выберите 1080p и повторите запуск.'
      throw codedError('VIDEO_POOL_RESERVE_UNAVAILABLE', `${counts} ${advice}`, { cause: error })
    }
    tell('READY', destination)
  }
}

export type PrepareAirVideoReserve = ReturnType<typeof createAirVideoReserve>
