/*
 * Runs two compositor instances through three shared commits and checks that both switch on the
 * same beat. In each round the commit is first refused, then both cores stage the same still
 * picture, and the commit succeeds once both have painted it. The committed outputs are then read
 * until the new token appears.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import { expect, onTestFinished, test } from 'vitest'
import { loadOutputView } from '../output-view/index.ts'
import { pngOf } from '../tests/pictures.ts'
import { loadProgramCompositor } from './index.ts'

const view = loadOutputView()
const { createInstance, commitTogether } = loadProgramCompositor()

test('several programs change with one beat, or none of them', async () => {
  const picture = view.createStaticImageFrameProvider(
    pngOf(32, 18, () => [200, 100, 0, 255]),
    32,
    18,
  )
  const cores = [createInstance(), createInstance()]
  onTestFinished(async () => {
    await Promise.all(cores.map((core) => core.stopAsync()))
  })

  for (const token of [1, 2, 3]) {
    // Tokens 1 and 2 cut directly; only token 3 goes through the 50 ms dissolve.
    const changes = cores.map((core) => ({ core, token, transition: token === 3 }))
    // Neither core has been started with this token yet, so nothing is ready to show.
    expect(() => commitTogether(changes)).toThrow('PROGRAM_COMMIT_REFUSED')
    for (const core of cores) {
      const options = { transform: { fit: 'stretch' }, frameToken: token, transactionId: token, transitionId: 'dissolve' }
      core.start(picture, null, 32, 18, 60, { ...options, durationMs: 50 })
      while (!core.getFrame().ok) await sleep(2)
    }
    const time = commitTogether(changes)
    for (const core of cores) {
      for (let last = 0; ;) {
        // Passing the last generation back lets the loop step past frames that still carry an
        // older token.
        const frame = view.acquireFrameProviderSharedTexture(core.getCommittedHandle(), last)
        frame?.release()
        if (!frame) await sleep(2)
        else if (core.frameToken((last = frame.generation)) === token) {
          expect(frame.textureInfo.timestamp).toBeGreaterThanOrEqual(time)
          break
        }
      }
    }
  }
})
