const FIRST_IN_FLIGHT = 8
/** Ten seconds of sound: four megabytes. */
const MOST_IN_FLIGHT = 512
const PATIENCE_MS = 3_000
const LAST_PATIENCE_MS = 2_000

export interface SoundCreditOptions {
  /** How long the output may take until its first answer. */
  readonly preparationMs: number
  /** Asks for the last answer again: it may have got lost. */
  readonly query: () => void
  /** Whether an output that stands still is given up. It is asked again and again as long as it is not. */
  readonly mayGiveUp: () => boolean
}

/**
 * Lets no more packets out than the output can take. On a busy machine an answer may be on its way for longer than the sound in
 * those packets lasts: then more of them go ahead, or a recording would fall behind until it breaks off. A failure ends every wait.
 */
export function createSoundCredit({ preparationMs, query, mayGiveUp }: SoundCreditOptions) {
  let sent = 0
  let acknowledged = -1
  let mostInFlight = FIRST_IN_FLIGHT
  let failure: Error | undefined
  let waiting: (() => void)[] = []
  const inFlight = () => sent - acknowledged - 1

  function wake(): void {
    const woken = waiting
    waiting = []
    for (const resume of woken) resume()
  }

  /** Whether it came true in time. */
  async function cameTrue(isTrue: () => boolean, limitMs: number): Promise<boolean> {
    const end = performance.now() + limitMs
    for (;;) {
      if (failure) throw failure
      if (isTrue()) return true
      const leftMs = end - performance.now()
      if (leftMs <= 0) return false
      await new Promise<void>((resolve) => {
        const timer = setTimeout(resolve, leftMs)
        waiting.push(() => {
          clearTimeout(timer)
          resolve()
        })
      })
    }
  }

  async function insist(isTrue: () => boolean, lastMs: number): Promise<void> {
    while (!(await cameTrue(isTrue, PATIENCE_MS))) {
      query()
      if (await cameTrue(isTrue, lastMs)) return
      if (mayGiveUp()) throw new Error('AUDIO_OUTPUT_BACKPRESSURE_TIMEOUT')
    }
  }

  return {
    /** Resolves when one more packet may go out, or when `isOver` says that nobody wants to know any more. */
    async room(isOver = () => false): Promise<void> {
      const hasRoom = () => isOver() || inFlight() < mostInFlight
      if (acknowledged >= 0 || preparationMs <= PATIENCE_MS) return insist(hasRoom, PATIENCE_MS)
      if (!(await cameTrue(hasRoom, preparationMs))) throw new Error('AUDIO_OUTPUT_PREPARATION_TIMEOUT')
    },
    /** Resolves when the output has everything. */
    settled: () => insist(() => inFlight() === 0, LAST_PATIENCE_MS),
    /** The number of the packet that goes out now. */
    take: () => sent++,
    acknowledge(sequence: number | undefined) {
      if (sequence === undefined || !Number.isSafeInteger(sequence) || sequence <= acknowledged || sequence >= sent) return
      // The first answer comes when the output begins, and says nothing about the way.
      if (acknowledged >= 0 && inFlight() >= mostInFlight) mostInFlight = Math.min(2 * mostInFlight, MOST_IN_FLIGHT)
      acknowledged = sequence
      wake()
    },
    fail(error: Error) {
      failure ??= error
      wake()
    },
    wake,
    counts: () => ({ packets: sent, acknowledged: acknowledged + 1 }),
  }
}
