import { ownField } from '../core/shape.ts'
import { toNumber } from '../core/to-number.ts'

export const PAGE_INTERVAL_MIN_MS = 250
export const PAGE_INTERVAL_MAX_MS = 3_600_000
const DEFAULT_MS = 5_000

/** How long a playing show stands on one page, by the settings of the material. */
export function pageInterval(settings: unknown): number {
  const interval = toNumber(ownField(settings, 'intervalMs')) || DEFAULT_MS
  return Math.min(PAGE_INTERVAL_MAX_MS, Math.max(PAGE_INTERVAL_MIN_MS, interval))
}
