import { createSerialQueue } from '#application/core/serial-queue.ts'

export type MaterialPatch = Readonly<Record<string, unknown>>

export interface PatchQueueOptions {
  readonly send: (materialId: string, patch: MaterialPatch) => Promise<unknown>
  readonly onFailure: (materialId: string, error: unknown, refused: MaterialPatch) => void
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
  /** In the order in which they left. */
  const underWay = new Map<{ readonly materialId: string; readonly patch: MaterialPatch }, Promise<unknown>>()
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
    const sent = { materialId, patch }
    const answer = send(materialId, patch).then(
      () => undefined,
      (error: unknown) => ({ error }),
    )
    underWay.set(sent, answer)
    const failure = await answer
    underWay.delete(sent)
    if (failure) onFailure(materialId, failure.error, patch)
  }

  return Object.freeze({
    add: (materialId: string, patch: MaterialPatch) => void waiting.set(materialId, { ...waiting.get(materialId), ...patch }),
    forget: (materialId: string) => void waiting.delete(materialId),
    isWaiting: () => waiting.size > 0,
    isBusy: () => jobs > 0,
    /** All that the owner of a material has not answered yet. */
    unsettled(materialId: string): MaterialPatch | undefined {
      const later = waiting.get(materialId)
      const sent = [...underWay.keys()].filter((one) => one.materialId === materialId)
      return sent.length > 0 ? Object.assign({}, ...sent.map(({ patch }) => patch), later) : later
    },
    sendOne: () => inTurn(sendFirst),
    /** Settles when everything given so far is answered, whatever the answers are. */
    async sendAll(): Promise<void> {
      do await inTurn(sendFirst)
      while (waiting.size > 0)
    },
    /** As above, but no change waits for the answer to another: a newer one may end the long work that an older one began. */
    async sendTogether(): Promise<void> {
      while (waiting.size > 0) void sendFirst()
      await Promise.all(underWay.values())
    },
    /** Other work on the same materials, with no change of this queue beside it. */
    inTurn,
  })
}

export type PatchQueue = ReturnType<typeof createPatchQueue>
