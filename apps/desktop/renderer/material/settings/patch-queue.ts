import { createSerialQueue } from '#application/core/serial-queue.ts'

export type MaterialPatch = Readonly<Record<string, unknown>>

export interface PatchQueueOptions {
  readonly send: (materialId: string, patch: MaterialPatch) => Promise<unknown>
  readonly onFailure: (materialId: string, error: unknown) => void
  /** Nothing is under way any more; changes may wait. */
  readonly onIdle?: () => void
}

/**
 * Changes of materials on their way to their owner: merged while they wait, sent one after another, the material that was touched
 * first before the others.
 */
export function createPatchQueue({ send, onFailure, onIdle = () => {} }: PatchQueueOptions) {
  const waiting = new Map<string, MaterialPatch>()
  const line = createSerialQueue()
  let sending: { readonly materialId: string; readonly patch: MaterialPatch } | undefined
  let jobs = 0

  async function inTurn(job: () => Promise<unknown>): Promise<void> {
    jobs += 1
    try {
      await line.run(job)
    } finally {
      jobs -= 1
      if (jobs === 0) onIdle()
    }
  }

  async function sendFirst(): Promise<void> {
    const [first] = waiting
    if (!first) return
    const [materialId, patch] = first
    waiting.delete(materialId)
    sending = { materialId, patch }
    const failure = await send(materialId, patch).then(
      () => undefined,
      (error: unknown) => ({ error }),
    )
    sending = undefined
    if (failure) onFailure(materialId, failure.error)
  }

  return Object.freeze({
    add: (materialId: string, patch: MaterialPatch) => void waiting.set(materialId, { ...waiting.get(materialId), ...patch }),
    forget: (materialId: string) => void waiting.delete(materialId),
    isWaiting: () => waiting.size > 0,
    isBusy: () => jobs > 0,
    /** All that the owner of a material has not answered yet. */
    unsettled(materialId: string): MaterialPatch | undefined {
      const later = waiting.get(materialId)
      return sending?.materialId === materialId ? { ...sending.patch, ...later } : later
    },
    sendOne: () => inTurn(sendFirst),
    /** Settles when everything given so far is answered, whatever the answers are. */
    async sendAll(): Promise<void> {
      do await inTurn(sendFirst)
      while (waiting.size > 0)
    },
    /** Other work on the same materials, with no change of this queue beside it. */
    inTurn,
  })
}

export type PatchQueue = ReturnType<typeof createPatchQueue>
