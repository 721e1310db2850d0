import type { MaterialPatch } from './stream-material-actions.ts'

export interface MaterialPatchesOptions {
  readonly send: (materialId: string, patch: MaterialPatch) => Promise<unknown>
  readonly getSession: () => unknown
  readonly isListed: (materialId: string) => boolean
  readonly onError: (error: unknown) => void
  /** A change has been answered. */
  readonly onSettled: () => void
}

interface Waiting {
  readonly patch: MaterialPatch
  readonly session: unknown
}

/**
 * Brings changes of materials to their owners: one at a time for each, and what came meanwhile together. Only footage, which can
 * take minutes, holds nothing up: the film sounds on, and the next change may take the footage back.
 */
export function createMaterialPatches({ send, getSession, isListed, onError, onSettled }: MaterialPatchesOptions) {
  const waiting = new Map<string, Waiting>()
  const sending = new Set<string>()
  /** In the order in which they left. */
  const underWay = new Set<{ readonly materialId: string; readonly patch: MaterialPatch }>()
  let disposed = false

  async function deliver(materialId: string, patch: MaterialPatch): Promise<void> {
    const sent = { materialId, patch }
    underWay.add(sent)
    try {
      await send(materialId, patch)
    } catch (error) {
      waiting.delete(materialId)
      if (!disposed) onError(error)
    }
    underWay.delete(sent)
    if (!disposed) onSettled()
  }

  async function sendAll(materialId: string): Promise<void> {
    sending.add(materialId)
    for (let next = waiting.get(materialId); next; next = waiting.get(materialId)) {
      waiting.delete(materialId)
      if (next.session !== getSession() || !isListed(materialId)) break
      const answer = deliver(materialId, next.patch)
      if (!('pingPong' in next.patch)) await answer
    }
    sending.delete(materialId)
  }

  return {
    change(materialId: string, patch: MaterialPatch): void {
      if (disposed) return
      waiting.set(materialId, { patch: { ...waiting.get(materialId)?.patch, ...patch }, session: getSession() })
      if (!sending.has(materialId)) void sendAll(materialId)
    },
    /** All that the owner of a material has not answered yet. */
    unsettled(materialId: string): MaterialPatch | undefined {
      const later = waiting.get(materialId)?.patch
      const sent = [...underWay].filter((one) => one.materialId === materialId)
      return sent.length > 0 ? Object.assign({}, ...sent.map(({ patch }) => patch), later) : later
    },
    dispose(): void {
      disposed = true
      waiting.clear()
    },
  }
}
