import type { DirectionStage } from '#contracts/output/directions.ts'
import type { PageRoot } from '../page-root.ts'
import { reportRuntimeError, type RuntimeErrorDetail } from '../toolkit/runtime-error.ts'

/** A page that does not come is told beside its stage: there the operator waits for it. */
export const reportMissingPage =
  (root: PageRoot) =>
  (failure: RuntimeErrorDetail, stage: DirectionStage): void => {
    root.need('projectView').renderFailure(stage, failure.message)
    reportRuntimeError(root.document, failure)
  }
