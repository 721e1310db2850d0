import type { MaterialPatch } from './stream-material-actions.ts'

export interface MaterialPatchesOptions {
  readonly send: (materialId: string, patch: MaterialPatch) => Promise<unknown>
  readonly getSession: () => unknown
  readonly isListed: (materialId: string) => boolean
  readonly onError: (error: unknown) => void
  /** A material has no change under way any more. */
  readonly onSettled: () => void
}

interface Waiting {
  readonly patch: MaterialPatch
  readonly session: unknown
}

/** Brings changes of materials to their owners: one at a time for each, and what came meanwhile together. */
export function createMaterialPatches({ send, getSession, isListed, onError, onSettled }: MaterialPatchesOptions) {
  const waiting = new Map<string, Waiting>()
  const sending = new Set<string>()
  let disposed = false

  async function sendAll(materialId: string): Promise<void> {
    sending.add(materialId)
    for (let next = waiting.get(materialId); next; next = waiting.get(materialId)) {
      waiting.delete(materialId)
      if (next.session !== getSession() || !isListed(materialId)) break
      try {
        await send(materialId, next.patch)
      } catch (error) {
        waiting.delete(materialId)
        if (!disposed) onError(error)
      }
    }
    sending.delete(materialId)
    if (!disposed) onSettled()
  }

  return {
    change(materialId: string, patch: MaterialPatch): void {
      if (disposed) return
      waiting.set(materialId, { patch: { ...waiting.get(materialId)?.patch, ...patch }, session: getSession() })
      if (!sending.has(materialId)) void sendAll(materialId)
    },
    isChanging: (materialId: string): boolean => waiting.has(materialId) || sending.has(materialId),
    dispose(): void {
      disposed = true
      waiting.clear()
    },
  }
}
