import { codedError, failureOf, type Failure } from '#contracts/core/coded-error.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createOperationBoundary, type OperationBoundary } from '../core/operation-boundary.ts'
import { createSerialQueue } from '../core/serial-queue.ts'
import type { ProjectStateCoordinator } from './project-state-coordinator.ts'
import type { RestoreContext, RestoreFailure } from './restore-project-runtime.ts'

export interface ProjectRestorationsOptions {
  readonly coordinator: Pick<ProjectStateCoordinator, 'unresolvedPaths'>
  readonly restoreRuntime: (
    project: ProjectDocument,
    context: RestoreContext,
  ) => Promise<{ readonly failures: readonly RestoreFailure[] } | void>
  readonly timeoutMs: number
  /** The project is open all the same. */
  readonly onFailed: (error: Failure, failures: readonly RestoreFailure[]) => void
}

/** Brings back the sources of whatever project has been opened. A newer one cuts the restoration in progress short. */
export function createProjectRestorations({ coordinator, restoreRuntime, timeoutMs, onFailed }: ProjectRestorationsOptions) {
  const queue = createSerialQueue()
  let running: OperationBoundary | undefined

  async function run(project: ProjectDocument, boundary: OperationBoundary, isCurrent: () => boolean) {
    if (!isCurrent()) return 'cancelled'
    const failures: RestoreFailure[] = []
    try {
      const outcome = await boundary.run(({ signal }) => restoreRuntime(project, { isCurrent, signal }), {
        code: 'PROJECT_RUNTIME_RESTORE_TIMEOUT',
        message: 'Истекло время восстановления источников проекта.',
      })
      failures.push(...(outcome?.failures ?? []))
    } catch (error) {
      failures.push({ block: 'Восстановление источников', ...failureOf(error, 'PROJECT_RUNTIME_RESTORE_FAILED') })
    }
    if (!isCurrent()) return 'cancelled'
    const unresolved = coordinator.unresolvedPaths()
    if (unresolved.length > 0)
      failures.push({
        block: 'Файлы проекта',
        code: 'PROJECT_FILES_UNAVAILABLE',
        message: `Недоступные материалы: ${unresolved.length}.`,
        details: unresolved,
      })
    if (failures.length === 0) return 'ready'
    const told = failures.map(({ block, message }) => `${block}: ${message}`).join('; ')
    const message = `Проект открыт. Ошибки восстановления: ${told}`
    onFailed({ code: 'PROJECT_RUNTIME_RESTORE_FAILED', message }, failures)
    return 'degraded'
  }

  return Object.freeze({
    async restore(project: ProjectDocument, isCurrent: () => boolean) {
      running?.dispose(codedError('PROJECT_RUNTIME_REPLACED', 'Открыт другой проект.'))
      const boundary = createOperationBoundary({ timeoutMs })
      running = boundary
      try {
        return await queue.run(() => run(project, boundary, isCurrent))
      } finally {
        boundary.dispose()
        if (running === boundary) running = undefined
      }
    },
    cancel: () => running?.dispose(),
    whenIdle: queue.whenIdle,
  })
}
