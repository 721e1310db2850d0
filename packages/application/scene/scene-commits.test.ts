import { afterEach, expect, test, vi } from 'vitest'
import { CUT } from '#contracts/scene/scene-event.ts'
import { createPlayedCompositor } from './played-studio.ts'
import { createSceneCommits } from './scene-commits.ts'

afterEach(() => vi.restoreAllMocks())

test.each([
  ['can not be painted', () => Promise.reject(new Error('broken'))],
  ['are never ready', () => new Promise<boolean>(() => {})],
])('a take goes on when its overlays %s', async (_, paintOverlays) => {
  const complaints = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { compositor } = createPlayedCompositor()
  const { programCommit } = createSceneCommits({
    directionId: 'main',
    mediaSceneCommit: { commit: async ({ commitState }) => commitState() },
    getCompositor: () => ({ ...compositor, paintOverlays }),
    sessionToken: () => 1,
    getOverlays: () => ({ revision: 7, sessionGeneration: 1, slots: [] }),
  })
  const shown = { revision: 1, presentationChanges: {}, materialId: null, presentation: null, transition: CUT }
  const request = { ...shown, signal: new AbortController().signal, awaitTurn: async () => {} }
  expect(await programCommit(request, () => 'taken')).toBe('taken')
  expect(complaints).toHaveBeenCalled()
})
