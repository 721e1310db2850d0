import type { PrepareSceneActivation, SceneActivationContext, SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import type { PresentationChanges } from '#contracts/scene/scene-source.ts'

export interface SceneActivationProjectionOptions {
  /** Gives the plan of the owner who is to be spared. */
  readonly prepare: PrepareSceneActivation
  /** All that the owner cares about, as it will be after the change. */
  readonly project: (changes: PresentationChanges, context: SceneActivationContext) => unknown
}

/** Asks an owner to take part in a scene change only when something changes for him. */
export function createSceneActivationProjection({ prepare, project }: SceneActivationProjectionOptions) {
  // An owner who was never asked has nothing to do for empty surfaces.
  let committedKey = JSON.stringify(project({}, {}))

  return (changes: PresentationChanges, context: SceneActivationContext): SceneActivationPlan => {
    const key = JSON.stringify(project(changes, context))
    const previousKey = committedKey
    let plan: SceneActivationPlan | undefined
    let committed = false

    return Object.freeze({
      async activate() {
        if (key === committedKey) return
        plan = await prepare(changes, context)
        await plan.activate()
      },
      commit<Result>(commitState: () => Result): Result {
        const result = plan ? plan.commit(commitState) : commitState()
        if (typeof (result as { then?: unknown } | null | undefined)?.then === 'function')
          throw new TypeError('SCENE_ACTIVATION_COMMIT_MUST_BE_SYNCHRONOUS')
        committed = true
        committedKey = key
        return result
      },
      async rollback() {
        if (committed) throw new Error('SCENE_ACTIVATION_ALREADY_COMMITTED')
        committedKey = previousKey
        await plan?.rollback()
      },
      async finalize() {
        await plan?.finalize?.()
      },
    })
  }
}
