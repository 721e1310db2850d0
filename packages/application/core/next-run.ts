import type { SerialQueue } from './serial-queue.ts'

/** Runs a task in a line. Who asks while it waits for its turn gets that very run; who asks while it is at work gets one more. */
export function createNextRun(line: Pick<SerialQueue, 'run'>, task: () => Promise<void>): () => Promise<void> {
  let next: Promise<void> | undefined

  function begin(): Promise<void> {
    next = undefined
    return task()
  }
  return () => (next ??= line.run(begin))
}
