import { expect, test, vi } from 'vitest'
import type { StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import type { SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import { combineSceneActivations } from './combine-scene-activations.ts'
import { createMediaSceneCommit } from './media-scene-commit.ts'

type Part = `${string}.${'activate' | 'commit' | 'rollback' | 'finalize' | 'assertReady' | 'state'}`

/** Two owners and a staged frame that write down what they are asked, in order. `failing` parts refuse. */
function play(...failing: Part[]) {
  const log: string[] = []
  const note = (part: Part) => {
    log.push(part)
    if (failing.includes(part)) throw new Error(part)
  }
  const owner = (name: string): SceneActivationPlan => ({
    activate: async () => note(`${name}.activate`),
    commit(commitState) {
      const result = commitState()
      note(`${name}.commit`)
      return result
    },
    rollback: async () => note(`${name}.rollback`),
    finalize: async () => note(`${name}.finalize`),
  })
  const frame: StagedFrameCommit = {
    done: Promise.resolve(),
    assertReady: () => note('frame.assertReady'),
    commit<Result>() {
      note('frame.commit')
      return { token: '1', result: undefined as Result }
    },
    finalize: async () => note('frame.finalize'),
    rollback: async () => note('frame.rollback'),
  }
  const onError = vi.fn()
  const prepareActivation = () => combineSceneActivations([owner('video'), owner('sound')])
  const media = createMediaSceneCommit({ prepareActivation, onError })
  const commit = (commitState: () => unknown = () => note('scene.state')) =>
    media.commit({ frames: [frame], changes: {}, commitState })
  return { log, onError, media, commit }
}

const READY = ['frame.assertReady', 'video.activate', 'sound.activate', 'frame.assertReady']

test('everybody gets ready, then all switch around the state, the first owner outermost', async () => {
  const { log, commit } = play()
  await commit()
  expect(log.slice(0, 8)).toStrictEqual([...READY, 'scene.state', 'sound.commit', 'video.commit', 'frame.commit'])
  expect(log.slice(8).sort()).toStrictEqual(['frame.finalize', 'sound.finalize', 'video.finalize'])
})

test.each<[Part, string[]]>([
  ['video.activate', ['video.rollback', 'frame.rollback']],
  ['sound.activate', ['sound.rollback', 'frame.rollback', 'video.rollback']],
  ['scene.state', ['sound.rollback', 'frame.rollback', 'video.rollback']],
])('when %s fails, the others go back and the state stays', async (part, undone) => {
  const { log, commit } = play(part)
  await expect(commit()).rejects.toThrow(part)
  expect(log.slice(log.indexOf(part) + 1)).toStrictEqual(undone)
})

test('a way back that fails as well names both', async () => {
  const { commit } = play('sound.activate', 'video.rollback')
  await expect(commit()).rejects.toMatchObject({
    code: 'MEDIA_SCENE_ROLLBACK_FAILED',
    message: 'Не удалось вернуть прежнюю сцену после отказа активации.',
    cause: { message: 'sound.activate' },
  })
})

test('a picture that fails after the switch leaves the scene committed and ends its stage', async () => {
  const { log, onError, commit, media } = play('frame.commit')
  await expect(commit()).rejects.toThrow('frame.commit')
  await media.dispose()
  expect(onError).toHaveBeenCalledExactlyOnceWith(expect.any(Error), { committed: true, phase: 'publication' })
  expect(log).toContain('frame.rollback')
  expect(log).toContain('video.finalize')
  expect(log).not.toContain('video.rollback')
})

test('a state that would change later is refused, and so is everything after closing', async () => {
  const { log, commit, media } = play()
  await expect(commit(async () => {})).rejects.toThrow('MEDIA_SCENE_STATE_MUST_COMMIT_SYNCHRONOUSLY')
  await media.dispose()
  await expect(commit()).rejects.toThrow('MEDIA_SCENE_COMMIT_DISPOSED')
  expect(log.at(-1)).toBe('frame.rollback')
})

test('closing also waits for pictures that come while it waits, and gives them back', async () => {
  const { log, commit, media } = play()
  const closing = await commit(() => {
    const closed = media.dispose()
    return { closed, late: expect(commit()).rejects.toThrow('MEDIA_SCENE_COMMIT_DISPOSED') }
  })
  const { closed, late } = closing as Record<'closed' | 'late', Promise<void>>
  await closed
  expect(log.at(-1)).toBe('frame.rollback')
  await late
})
