import { ownField } from '#contracts/core/shape.ts'

const KEY = 'lyr2.running-queue.v1'

function read(text: string | null): unknown {
  try {
    return JSON.parse(text ?? 'null')
  } catch {
    return null
  }
}

/** Keeps the step that a queue stands at, for the page that comes after one that ended in the middle of a show. */
export function createQueueBookmark(storage: Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>) {
  let left = read(storage.getItem(KEY))

  return Object.freeze({
    keep: (projectId: string, step: string): void => storage.setItem(KEY, JSON.stringify({ projectId, step })),
    clear: (): void => storage.removeItem(KEY),
    /** The step at which the page before this one ended, told once. */
    takeLeft(projectId: string): string | undefined {
      const step = ownField(left, 'projectId') === projectId ? ownField(left, 'step') : undefined
      left = null
      return typeof step === 'string' ? step : undefined
    },
  })
}
