export interface RetryPace {
  readonly retryBaseMs?: number
  readonly retryMaxMs?: number
}

/** 1, 2, 4, 8, 16, 16 ... seconds after the first, second, third ... failure of a connection. */
export const retryDelay = (failures: number, { retryBaseMs = 1_000, retryMaxMs = 16_000 }: RetryPace): number =>
  Math.min(retryMaxMs, retryBaseMs * 2 ** Math.min(failures, 16))
