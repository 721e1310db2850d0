import { expect, test, vi } from 'vitest'
import { createCompositionDraft, type CompositionDraft } from './composition-draft.ts'
import { createKeptDrafts } from './kept-drafts.ts'

test('a draft is kept at once, however lately there was none', () => {
  const drafts: CompositionDraft[] = []
  const keepDrafts = vi.fn()
  const kept = createKeptDrafts(() => drafts, keepDrafts)
  kept.look()
  drafts.push(createCompositionDraft(null))
  kept.look()
  expect(keepDrafts).toHaveBeenCalledOnce()
  kept.dispose()
})
