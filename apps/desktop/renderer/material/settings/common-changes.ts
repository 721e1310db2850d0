import { createPatchQueue, type MaterialPatch, type PatchQueueOptions } from './patch-queue.ts'
import type { SendTiming } from './settings-section.ts'

export interface CommonChangesOptions extends Omit<PatchQueueOptions, 'onIdle'> {
  readonly window: Window
  readonly signal: AbortSignal
}

/** Changes of what every kind of material has, on their way to its owner: one at a time, and none while a slider still moves. */
export function createCommonChanges({ window, signal, ...options }: CommonChangesOptions) {
  let pause: ReturnType<typeof setTimeout> | undefined
  let frame: number | undefined
  const queue = createPatchQueue({ ...options, onIdle: sendSoon })

  function hold(): void {
    clearTimeout(pause)
    pause = undefined
    if (frame !== undefined) window.cancelAnimationFrame(frame)
    frame = undefined
  }
  signal.addEventListener('abort', hold)

  function sendSoon(): void {
    if (signal.aborted || frame !== undefined || queue.isBusy() || !queue.isWaiting()) return
    frame = window.requestAnimationFrame(() => {
      frame = undefined
      void queue.sendOne()
    })
  }

  return Object.freeze({
    add(materialId: string, patch: MaterialPatch, { final = false, deferMs = 0 }: SendTiming = {}): void {
      queue.add(materialId, patch)
      clearTimeout(pause)
      if (final) {
        hold()
        if (!queue.isBusy()) void queue.sendOne()
      } else if (deferMs > 0) pause = setTimeout(sendSoon, deferMs)
      else sendSoon()
    },
    /** Sends what still waits, and settles when it is answered. */
    async settle(): Promise<void> {
      hold()
      await queue.sendAll()
    },
    inTurn: queue.inTurn,
    unsettled: queue.unsettled,
    forget: queue.forget,
  })
}
