import type { ChildProcess } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'

const LIMIT_MS = 30_000

/** How long the threads of a process have stood ready while the machine was busy with others. */
function waitedForCore({ pid }: ChildProcess): number {
  try {
    const threads = readdirSync(`/proc/${pid}/task`)
    const waits = threads.map((thread) => Number(readFileSync(`/proc/${pid}/task/${thread}/schedstat`, 'utf8').split(' ')[1]))
    return waits.reduce((sum, nanoseconds) => sum + nanoseconds, 0) / 1e6
  } catch {
    // It has ended, or nobody counts that here.
    return 0
  }
}

/**
 * Ends a process that works on one picture for too long. Behind the studio's own work it may get its turn late: that does
 * not count, or a busy machine would make good pictures bad ones. The answer takes the limit away.
 */
export function limitWork(child: ChildProcess): () => void {
  const startedAt = performance.now()
  const before = waitedForCore(child)
  let timer = setTimeout(look, LIMIT_MS)
  function look(): void {
    const left = LIMIT_MS - (performance.now() - startedAt) + waitedForCore(child) - before
    if (left > 0) timer = setTimeout(look, left)
    else child.kill('SIGKILL')
  }
  return () => clearTimeout(timer)
}
