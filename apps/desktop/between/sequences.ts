import fc from 'fast-check'
import { vi } from 'vitest'
import { errorMessage } from '#contracts/core/coded-error.ts'

/** Time passes until the work is done. What takes minutes waits for ever. */
export async function settled<Result>(work: Promise<Result>, step = 10): Promise<Result> {
  let isOver = false
  const noted = work.finally(() => (isOver = true))
  noted.catch(() => {})
  for (let waited = 0; !isOver; waited += step) {
    if (waited > 120_000) throw new Error('waits for ever')
    await vi.advanceTimersByTimeAsync(step)
  }
  return noted
}

/** How quickly the machine answers: at once, or as uneven as the number has it, and each time the same for the same number. */
export function createPace() {
  let state = 0
  function chance(): number {
    if (state === 0) return 0
    state = (state + 0x6d2b79f5) >>> 0 || 1
    let mixed = Math.imul(state ^ (state >>> 15), state | 1)
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61)
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }
  return {
    set: (pace: number) => void (state = pace),
    /** On the way between the studio and its page. */
    delay: () => chance() * 3,
    /** Most answers are quick, some take a while, a few take long. */
    async lag(): Promise<void> {
      const luck = chance()
      const ms = luck < 0.6 ? 0 : luck < 0.9 ? (luck - 0.6) * 100 : (luck - 0.9) * 5_000
      if (ms > 0) await new Promise((resolve) => setTimeout(resolve, ms))
    },
  }
}

export const sequenceOf = <Step>(step: fc.Arbitrary<Step>, maxLength = 40) =>
  fc.noBias(fc.array(step, { maxLength, size: 'max' }))

const MINUTES = Number(process.env['BETWEEN_MINUTES'] ?? 0)
/** Whoever tests a change waits no longer for it, also on a busy machine. */
const TEST_MS = 15_000
const SHRINKING_MS = MINUTES > 0 ? 60_000 : 15_000
export const PATIENCE_MS = MINUTES * 60_000 + 180_000

/**
 * Takes sequences of steps after which nothing may be wrong, and tells of the fewest steps that still show a fault: always the
 * same sequences, or for `BETWEEN_MINUTES` ever new ones.
 */
export async function expectNoFault<Step>(
  sequence: fc.Arbitrary<readonly Step[]>,
  faultsAfter: (steps: readonly Step[]) => Promise<readonly string[]>,
): Promise<void> {
  const end = Date.now() + (MINUTES * 60_000 || TEST_MS)
  const found: string[] = []
  let sequences = 0

  async function lookFrom(seed: number): Promise<void> {
    let until = end
    const property = fc.asyncProperty(sequence, async (steps) => {
      if (Date.now() > until) return
      sequences += 1
      const faults = await faultsAfter(steps)
      if (faults.length === 0) return
      if (until === end) until = Date.now() + SHRINKING_MS
      throw new Error(faults.join('\n'))
    })
    const { errorInstance } = await fc.check(property, { seed })
    if (!errorInstance) return
    found.push(`Seed ${seed}:\n${errorMessage(errorInstance)}`)
    if (MINUTES > 0) console.info(found.at(-1))
  }

  let seed = Number(process.env['BETWEEN_SEED'] ?? (MINUTES > 0 ? Date.now() % 2 ** 31 : 1))
  do await lookFrom(seed++)
  while (MINUTES > 0 && Date.now() < end)
  if (MINUTES > 0) console.info(`${sequences} sequences, ${found.length} faults`)
  if (found.length > 0) throw new Error(found.join('\n\n'))
}
