import type { Material } from '#contracts/project/project-document.ts'
import { createPatchQueue, type MaterialPatch, type PatchQueueOptions } from './patch-queue.ts'

export interface FilmChangesOptions extends Omit<PatchQueueOptions, 'onIdle'> {
  readonly filmOf: (materialId: string) => Material | undefined
  /** Another film is being made to go forth and back, or one no longer. */
  readonly onFootage: () => void
  readonly signal: AbortSignal
}

/** Changes that follow each other sooner than this leave together. */
const PAUSE_MS = 220
const FOOTAGE_SETTINGS = ['pingPong', 'trimStart', 'trimEnd']

/** Changes of how films play and sound, on their way to their owner. He may be long at work on one. */
export function createFilmChanges({ filmOf, send, onFailure, onFootage, signal }: FilmChangesOptions) {
  let pause: ReturnType<typeof setTimeout> | undefined
  /** Films that can't go forth and back yet, once for each change that waits for it. */
  const footage: string[] = []
  const queue = createPatchQueue({
    async send(materialId, patch) {
      const film = filmOf(materialId)
      if (!film) return
      const needsFootage = film.settings['pingPong'] === true && FOOTAGE_SETTINGS.some((name) => name in patch)
      if (needsFootage) footage.push(materialId)
      onFootage()
      try {
        await send(materialId, patch)
      } finally {
        if (needsFootage) footage.splice(footage.indexOf(materialId), 1)
        onFootage()
      }
    },
    onFailure,
  })
  signal.addEventListener('abort', () => clearTimeout(pause))

  return Object.freeze({
    add(materialId: string, patch: MaterialPatch): void {
      queue.add(materialId, patch)
      clearTimeout(pause)
      pause = setTimeout(() => void queue.sendTogether(), PAUSE_MS)
    },
    /** Sends what still waits, and settles when it is answered. */
    async settle(): Promise<void> {
      clearTimeout(pause)
      await queue.sendTogether()
    },
    isMakingFootage: (materialId: string | undefined) => materialId !== undefined && footage.includes(materialId),
    unsettled: queue.unsettled,
    forget: queue.forget,
  })
}
