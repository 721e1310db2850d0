import { ownField } from '#contracts/core/shape.ts'

/**
 * Files are added also when the page that asked for them has ended. The page that comes in its place asks again, so that it knows
 * of them, and gets the answer to the first request: no file is added twice. `getSession` names the open project.
 */
export function createImportsUnderWay(getSession: () => unknown) {
  const running = new Map<string, Promise<unknown>>()
  const left = new Map<string, Promise<unknown>>()

  return Object.freeze({
    answer(command: unknown, run: () => Promise<unknown>): Promise<unknown> {
      const type = String(ownField(command, 'type'))
      if (!type.endsWith('.import.v1')) return run()
      const key = JSON.stringify([getSession(), type, ownField(command, 'payload')])
      // Its last request may arrive after the page has ended. A page itself never asks for two alike at once.
      const answer = left.get(key) ?? running.get(key) ?? run()
      left.delete(key)
      running.set(key, answer)
      const end = () => void running.delete(key)
      answer.then(end, end)
      return answer
    },
    /** The page that asked for them will not hear of them any more. */
    leave(): void {
      for (const [key, answer] of running) left.set(key, answer)
      running.clear()
    },
  })
}
