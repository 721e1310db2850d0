import { createPacedTask } from '#application/core/paced-task.ts'
import type { CompositionDraft, UnsavedDraft } from './composition-draft.ts'

const PAUSE_MS = 500

/** Tells of the drafts that would be lost with the page, each time they are others than before; null stands for none. */
export function createKeptDrafts(
  unsaved: () => readonly CompositionDraft[],
  keepDrafts: (drafts: readonly UnsavedDraft[] | null) => void,
) {
  let told = 'null'
  const telling = createPacedTask(() => {
    const drafts = unsaved().map(({ id, name, composition }): UnsavedDraft => ({ id, name, composition }))
    const kept = drafts.length > 0 ? drafts : null
    const content = JSON.stringify(kept)
    if (content === told) return
    told = content
    keepDrafts(kept)
  }, PAUSE_MS)

  return Object.freeze({
    look: telling.ask,
    /** Whoever keeps them has others than were told here. */
    tellAgain: () => void (told = ''),
    dispose: telling.dispose,
  })
}
