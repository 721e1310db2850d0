import type { SceneActivationPlan } from '#contracts/scene/scene-activation.ts'
import { settleOwners } from '../core/settle-owners.ts'

/** Makes one plan of several: they get ready one after another and switch together, the first around all others. */
export function combineSceneActivations(plans: readonly SceneActivationPlan[]): SceneActivationPlan {
  const activated: SceneActivationPlan[] = []

  return Object.freeze({
    async activate() {
      for (const plan of plans) {
        // Noted first: a plan that fails halfway has something to undo as well.
        activated.unshift(plan)
        await plan.activate()
      }
    },
    commit<Result>(commitState: () => Result): Result {
      return plans.reduceRight((inner, plan) => () => plan.commit(inner), commitState)()
    },
    async rollback() {
      const failures: unknown[] = []
      for (const plan of activated) {
        try {
          await plan.rollback()
        } catch (error) {
          failures.push(error)
        }
      }
      if (failures.length > 0) throw new AggregateError(failures, 'Не все владельцы медиа вернули прежнее состояние.')
    },
    async finalize() {
      await settleOwners(
        plans.map((plan) => () => plan.finalize?.()),
        'Не все владельцы медиа освободили прежние ресурсы.',
      )
    },
  })
}
