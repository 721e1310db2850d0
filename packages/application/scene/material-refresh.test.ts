import { expect, test, vi } from 'vitest'
import { testMaterial, testProject } from '#contracts/project/test-project.ts'
import { createMaterialRefresh } from './material-refresh.ts'

test('a composition that could not follow a change because a camera in it was away does so once that is back', async () => {
  const composition = { backgroundId: 'camera', backgroundGainDb: 0, loopBackground: false, frameId: null, windows: [] }
  const project = testProject([testMaterial('camera', 'capture'), testMaterial('both', 'composition', { composition })])
  let bringEarlier = () => {}
  const refreshMaterial = vi
    .fn(async (_materialId: string) => {})
    .mockReturnValueOnce(new Promise((resolve) => (bringEarlier = resolve)))
    .mockRejectedValueOnce(new Error('The camera is away.'))
  const { refreshOneMaterial, reviveLate } = createMaterialRefresh({
    getProject: () => project,
    scenes: () => [{ refreshMaterial }],
  })
  const earlier = refreshOneMaterial('both')
  await expect(refreshOneMaterial('both')).rejects.toThrow('away')
  bringEarlier()
  await earlier
  reviveLate('camera')
  await vi.waitFor(() => expect(refreshMaterial.mock.calls).toEqual([['both'], ['both'], ['both']]))
})
