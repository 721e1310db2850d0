/**
 * One less than the threads that the runtime keeps for files. The last one goes on reading what is on air, however long a
 * film takes to be copied, or a network share to say that it is gone.
 */
const LANES = 3

/**
 * Runs a task with files for each item. Stops at the first failure, but settles only when no task runs any more: the caller
 * may remove what they wrote.
 */
export async function inParallel<Item>(
  items: readonly Item[],
  task: (item: Item) => Promise<void>,
  lanes = LANES,
): Promise<void> {
  const left = items.values()
  const failures: unknown[] = []
  async function work(): Promise<void> {
    for (const item of left) {
      if (failures.length > 0) return
      await task(item).catch((error: unknown) => failures.push(error))
    }
  }
  await Promise.all(Array.from({ length: lanes }, work))
  if (failures.length > 0) throw failures[0]
}
