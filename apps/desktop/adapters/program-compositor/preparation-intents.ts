import { codedError } from '#contracts/core/coded-error.ts'
import { SCENE_SUPERSEDED } from '#contracts/scene/scene-event.ts'
import { createOperationBoundary } from '#application/core/operation-boundary.ts'
import type { ReportError } from '../frame/safe-report.ts'

/** One step of a preparation. What it answers too late, or for nobody any more, goes to `release`. */
export type PreparationStep = <Value>(
  code: string,
  work: () => Promise<Value>,
  release?: (value: Value) => unknown,
  message?: string,
) => Promise<Value>

/** On whose behalf a picture is prepared. */
export interface PreparationIntent {
  isWanted(): boolean
  /** Throws what ended the wish for this picture. */
  assertWanted(): void
  readonly step: PreparationStep
}

export interface PreparationIntentsOptions {
  readonly timeoutMs: number
  readonly report: ReportError
}

/** Tells preparations that still matter from those that a newer command has replaced, and ends the latter at once. */
export function createPreparationIntents({ timeoutMs, report }: PreparationIntentsOptions) {
  const boundary = createOperationBoundary({ timeoutMs, onError: (error) => report(error, { operation: 'late-release' }) })
  let epoch = 0
  let superseded: unknown = codedError(SCENE_SUPERSEDED, 'Подготовка Program заменена новой командой.')
  let closed: { readonly reason: unknown } | undefined

  /** `own`: null when no command replaces it. */
  function createIntent(own: number | null, signal?: AbortSignal): PreparationIntent {
    const isWanted = () => !closed && !signal?.aborted && (own === null || own === epoch)
    function assertWanted(): void {
      if (closed) throw closed.reason
      signal?.throwIfAborted()
      if (!isWanted()) throw superseded
    }
    return Object.freeze({
      isWanted,
      assertWanted,
      async step(code, work, release, message = code) {
        assertWanted()
        const late = release && { onLateValue: release }
        const value = await boundary.run(work, { code, message, preemptible: own !== null, ...late, ...(signal && { signal }) })
        if (!isWanted()) await release?.(value)
        assertWanted()
        return value
      },
    } satisfies PreparationIntent)
  }

  return Object.freeze({
    /** For the operator's present command: a newer one ends it. */
    ofCommand: () => createIntent(epoch),
    /** For what no command replaces. */
    lasting: createIntent(null),
    /** For what only its own signal ends. */
    until: (signal: AbortSignal) => createIntent(null, signal),
    cancel(error: unknown = superseded): void {
      epoch++
      superseded = error
      boundary.cancelPending(error, { preemptibleOnly: true })
    },
    dispose(reason: unknown): void {
      closed ??= { reason }
      boundary.dispose(reason)
    },
  })
}

export type PreparationIntents = ReturnType<typeof createPreparationIntents>
