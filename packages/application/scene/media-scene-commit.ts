import type { PrepareSceneActivation, SceneActivationContext, SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import type { StagedFrameCommit } from '#contracts/scene/program-compositor.ts'
import type { PresentationChanges } from '#contracts/scene/scene-source.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import { settleOwners } from '../core/settle-owners.ts'

export interface MediaSceneCommitOptions {
  /** Gives the plan of everybody who plays or captures something for these surfaces. */
  readonly prepareActivation: PrepareSceneActivation
  /** Hears of failures after the scene has switched. */
  readonly onError?: (error: unknown, info: { readonly committed: true; readonly phase: 'publication' | 'finalize' }) => void
}

export interface MediaSceneChange<Result> {
  readonly frames?: readonly StagedFrameCommit[]
  readonly changes: PresentationChanges
  readonly context?: SceneActivationContext
  readonly commitState: () => Result
}

/**
 * Switches picture, sound and scene in one moment, for all directions and the stream one after another. Until that moment
 * everything can be taken back, and is when anything fails; afterwards the change stands.
 */
export function createMediaSceneCommit({ prepareActivation, onError = () => {} }: MediaSceneCommitOptions) {
  if (typeof prepareActivation !== 'function') throw new TypeError('Нужен владелец активации подготовленных медиа.')
  const commits = createSerialQueue()
  /** Pictures on their way out, while a transition plays. */
  const outgoing = new Set<Promise<void>>()
  let disposed = false

  const release = (owners: readonly (() => unknown)[]): Promise<void> =>
    settleOwners(owners, 'Не все прежние ресурсы кадра освободились.').catch((error: unknown) =>
      onError(error, { committed: true, phase: 'finalize' }),
    )

  /** The failure to hand on when everything has been taken back. */
  async function rollBack(failure: unknown, frames: readonly StagedFrameCommit[], plan: SceneActivationPlan | undefined) {
    try {
      await settleOwners([() => plan?.rollback(), ...frames.map((frame) => () => frame.rollback())])
      return failure
    } catch (error) {
      const message = 'Не удалось вернуть прежнюю сцену после отказа активации.'
      const all = new AggregateError([failure, ...(error as AggregateError).errors], message, { cause: failure })
      return Object.assign(all, { code: 'MEDIA_SCENE_ROLLBACK_FAILED' })
    }
  }

  async function run<Result>(
    frames: readonly StagedFrameCommit[],
    changes: PresentationChanges,
    context: SceneActivationContext,
    commitState: () => Result,
  ): Promise<Result> {
    let plan: SceneActivationPlan | undefined
    let result: Result
    try {
      if (disposed) throw new Error('MEDIA_SCENE_COMMIT_DISPOSED')
      for (const frame of frames) frame.assertReady()
      plan = await prepareActivation(changes, context)
      await plan.activate()
      // A frame may have been lost while the others got ready.
      for (const frame of frames) frame.assertReady()
      result = plan.commit(() => requireSynchronous(commitState()))
    } catch (error) {
      throw await rollBack(error, frames, plan)
    }

    const lost = new Map<StagedFrameCommit, unknown>()
    for (const frame of frames) {
      try {
        frame.commit()
      } catch (error) {
        lost.set(frame, error)
        onError(error, { committed: true, phase: 'publication' })
      }
    }
    // A frame that was not shown still has to end its stage: the compositor's next one waits for that.
    const playing = release(frames.map((frame) => () => (lost.has(frame) ? frame.rollback() : frame.finalize())))
    outgoing.add(playing)
    void playing.finally(() => outgoing.delete(playing))
    await release([() => plan.finalize?.()])
    for (const error of lost.values()) throw error
    return result
  }

  async function commit<Result>({ frames = [], changes, context = {}, commitState }: MediaSceneChange<Result>): Promise<Result> {
    const [ownChanges, ownContext] = structuredClone([changes, context] as const)
    return commits.run(() => run(frames, ownChanges, ownContext, commitState))
  }

  async function dispose(): Promise<void> {
    disposed = true
    // A commit asked for meanwhile is refused, and its pictures go back.
    await commits.whenEmpty()
    await Promise.allSettled(outgoing)
  }

  return Object.freeze({ commit, dispose })
}

/** A state that changes later would leave picture and scene apart. */
function requireSynchronous<Result>(result: Result): Result {
  if (typeof (result as { then?: unknown } | null | undefined)?.then === 'function')
    throw new TypeError('MEDIA_SCENE_STATE_MUST_COMMIT_SYNCHRONOUSLY')
  return result
}

export type MediaSceneCommit = ReturnType<typeof createMediaSceneCommit>
