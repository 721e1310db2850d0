import { createPacedTask } from '#application/core/paced-task.ts'
import type { CompositionDraft, UnsavedDraft } from './composition-draft.ts'

const PAUSE_MS = 500

/** Tells of the drafts that would be lost with the page, each time they are others than before; null stands for none. */
export function createKeptDrafts(
  unsaved: () => readonly CompositionDraft[],
  keepDrafts: (drafts: readonly UnsavedDraft[] | null) => void,
) {
  const present = () => unsaved().map(({ id, name, composition }): UnsavedDraft => ({ id, name, composition }))
  let told = '[]'
  const telling = createPacedTask(() => {
    const drafts = present()
    told = JSON.stringify(drafts)
    keepDrafts(drafts.length > 0 ? drafts : null)
  }, PAUSE_MS)

  return Object.freeze({
    /** Called with every drawing of the pane: only what is told makes the next change wait. */
    look(): void {
      if (JSON.stringify(present()) !== told) telling.ask()
    },
    /** Whoever keeps them has others than were told here. */
    tellAgain: () => void (told = ''),
    dispose: telling.dispose,
  })
}
