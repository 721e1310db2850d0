import { setTimeout } from 'node:timers/promises'
import { codedError } from '#contracts/core/coded-error.ts'

const LOOK_MS = 4

/** A core calls nobody back: it is asked until it is done. Whatever `isDone` throws ends the wait. */
export async function waitForCore(isDone: () => boolean, limitMs: number, code: string): Promise<void> {
  for (const deadline = performance.now() + limitMs; !isDone(); await setTimeout(LOOK_MS))
    if (performance.now() > deadline) throw codedError(code, code)
}
