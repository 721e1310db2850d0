import { errorCode, errorMessage } from '#contracts/core/coded-error.ts'
import { namedErrors } from '#contracts/core/named-errors.ts'
import type { SceneFailure } from '#contracts/scene/scene-event.ts'

export const sceneError = namedErrors('SceneCoordinatorError')

/** What the operator is told: the failure, and what lies at its bottom. */
export function describeSceneFailure(error: unknown, defaultCode: string): SceneFailure {
  const describe = (fault: unknown) => ({ code: errorCode(fault) ?? defaultCode, message: errorMessage(fault) })
  let origin = error
  for (let step = 0; step < 5; step++) {
    const cause = (origin as { cause?: unknown } | null | undefined)?.cause
    if (!cause || cause === error) break
    origin = cause
  }
  return { ...describe(error), ...(origin !== error && { cause: describe(origin) }) }
}
