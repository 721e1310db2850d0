import { failureOf } from '#contracts/core/coded-error.ts'
import type { ProjectDocument } from '#contracts/project/project-document.ts'
import { createOperationBoundary } from '../core/operation-boundary.ts'

export interface RestoreFailure {
  readonly block: string
  readonly code: string
  readonly message: string
  readonly details?: unknown
}

export interface RestoreContext {
  readonly isCurrent: () => boolean
  readonly signal: AbortSignal
}

/** One owner of running things: sources of a kind of material, or a scene. Its name is what the operator reads. */
export interface RestoreBlock {
  readonly name: string
  restore(project: ProjectDocument, context: RestoreContext): unknown
}

export interface RestoreProjectRuntimeOptions {
  readonly project: ProjectDocument
  readonly isCurrent?: () => boolean
  /** Restored side by side. */
  readonly owners?: readonly RestoreBlock[]
  /** Restored one after another when all owners are done. */
  readonly scenes?: readonly RestoreBlock[]
  readonly signal?: AbortSignal | undefined
  readonly timeoutMs?: number
}

export interface RestoreOutcome {
  readonly cancelled: boolean
  readonly failures: readonly RestoreFailure[]
}

const CANCELLED: RestoreOutcome = Object.freeze({ cancelled: true, failures: [] })

/** Brings a project's sources and scenes back. A block that fails or hangs is reported and holds up nobody else. */
export async function restoreProjectRuntime({
  project,
  isCurrent = () => true,
  owners = [],
  scenes = [],
  signal,
  timeoutMs = 45_000,
}: RestoreProjectRuntimeOptions): Promise<RestoreOutcome> {
  const boundary = createOperationBoundary({ timeoutMs })
  const failures: RestoreFailure[] = []

  async function restoreBlock(block: RestoreBlock): Promise<void> {
    if (!isCurrent()) return
    try {
      await boundary.run(
        (own) => block.restore(project, { isCurrent: () => isCurrent() && !own.signal.aborted, signal: own.signal }),
        {
          signal,
          code: 'PROJECT_BLOCK_RESTORE_TIMEOUT',
          message: `Блок «${block.name}» не завершил восстановление вовремя.`,
        },
      )
    } catch (error) {
      if (!isCurrent()) return
      failures.push({ block: block.name, ...failureOf(error, 'PROJECT_BLOCK_RESTORE_FAILED') })
    }
  }

  try {
    await Promise.all(owners.map(restoreBlock))
    for (const scene of scenes) {
      if (!isCurrent()) return CANCELLED
      await restoreBlock(scene)
    }
    return isCurrent() ? { cancelled: false, failures } : CANCELLED
  } finally {
    boundary.dispose()
  }
}
