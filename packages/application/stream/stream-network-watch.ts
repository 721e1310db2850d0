import type { NetworkReading } from '#ports/stream/stream-output.ts'
import { steadyNow } from '../core/steady-now.ts'

export interface StreamNetworkWatchOptions {
  readonly now?: () => number
  /** No change follows another one sooner. */
  readonly qualityCooldownMs?: number
  /** How long the network must be stable before the bit rate rises. */
  readonly stableRecoveryMs?: number
  /** The same before the picture's format comes back, which interrupts the stream. It grows while the format does not last. */
  readonly formatRecoveryMs?: number
}

export interface QualityInUse {
  /** The stream runs at less than it was set to. */
  readonly isLowered: boolean
  readonly isFormatLowered: boolean
}

/** Decides when what the servers' lines tell is reason enough to change the quality of a stream. */
export function createStreamNetworkWatch({
  now = steadyNow,
  qualityCooldownMs = 7_000,
  stableRecoveryMs = 30_000,
  formatRecoveryMs = 120_000,
}: StreamNetworkWatchOptions = {}) {
  let lastChangeAt = Number.NEGATIVE_INFINITY
  let stableSince: number | undefined
  let reading: NetworkReading = 'mixed'
  let formatPauseMs = formatRecoveryMs

  function read(next: NetworkReading, { isLowered, isFormatLowered }: QualityInUse): 'network' | 'recovery' | undefined {
    reading = next
    stableSince = next === 'stable' ? (stableSince ?? now()) : undefined
    const stableMs = stableSince === undefined ? 0 : now() - stableSince
    if (!isFormatLowered && stableMs >= formatPauseMs) formatPauseMs = formatRecoveryMs
    if (now() - lastChangeAt < qualityCooldownMs) return undefined
    if (next === 'congested') return 'network'
    const enough = isFormatLowered ? formatPauseMs : stableRecoveryMs
    return isLowered && stableMs >= enough ? 'recovery' : undefined
  }

  return Object.freeze({
    read,
    /** The network as it was told last. */
    reading: () => reading,
    /** The quality has changed, or could not be raised: the next change takes its time. */
    rest(): void {
      lastChangeAt = now()
      stableSince = undefined
    },
    /** Unless the format lasts this time, the next attempt waits twice as long: a slow machine stays slow. */
    formatTried: () => void (formatPauseMs *= 2),
  })
}

export type StreamNetworkWatch = ReturnType<typeof createStreamNetworkWatch>
