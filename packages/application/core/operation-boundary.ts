import { codedError } from '#contracts/core/coded-error.ts'

export interface OperationBoundaryOptions {
  readonly timeoutMs?: number
  /** Hears of late values that could not be released. */
  readonly onError?: (error: unknown) => void
}

export interface OperationOptions<Value> {
  /** Code and message of the time-out. */
  readonly code?: string
  readonly message?: string
  /** Releases what a value holds that came after the caller had his answer. */
  readonly onLateValue?: (value: Value) => unknown
  readonly signal?: AbortSignal
  /** Whether a newer command of the operator may cancel this run. */
  readonly preemptible?: boolean
}

type Cancel = (reason: unknown) => void

/**
 * Guards calls into ports that may hang. A run settles exactly once: with the call's outcome, at the time limit, or when
 * it is cancelled by its parent signal, by a newer command or by disposal.
 */
export function createOperationBoundary({ timeoutMs = 20_000, onError = () => {} }: OperationBoundaryOptions = {}) {
  if (!Number.isFinite(timeoutMs) || timeoutMs <= 0) throw new TypeError('OPERATION_TIMEOUT_INVALID')
  /** How each pending run is cancelled, and whether a newer command may do so. */
  const pending = new Map<Cancel, boolean>()
  let closed = false

  async function run<Value>(
    call: (context: { readonly signal: AbortSignal }) => Value | PromiseLike<Value>,
    {
      code = 'OPERATION_TIMEOUT',
      message = 'Источник не ответил вовремя.',
      onLateValue,
      signal: parent,
      preemptible = false,
    }: OperationOptions<Value> = {},
  ): Promise<Value> {
    if (closed) throw codedError('OPERATION_DISPOSED', 'Операция уже закрыта.')
    const controller = new AbortController()
    const { signal } = controller

    return new Promise((resolve, reject) => {
      /** True for the first outcome only. */
      const settle = (): boolean => {
        if (!pending.delete(cancel)) return false
        clearTimeout(timer)
        parent?.removeEventListener('abort', cancelWithParent)
        return true
      }
      const cancel: Cancel = (reason) => {
        if (!settle()) return
        reject(reason)
        controller.abort(reason)
      }
      const cancelWithParent = () => cancel(reasonOf(parent) ?? codedError('OPERATION_CANCELLED', 'Операция отменена.'))
      const timer = setTimeout(() => cancel(codedError(code, message)), timeoutMs)
      pending.set(cancel, preemptible)
      if (parent?.aborted) cancelWithParent()
      else parent?.addEventListener('abort', cancelWithParent)

      const work = async () => {
        if (signal.aborted) return
        try {
          const value = await call({ signal })
          if (settle()) resolve(value)
          else await releaseLate(value, onLateValue)
        } catch (error) {
          if (settle()) reject(error)
        }
      }
      // The call never runs inside the caller's own call, and not at all when it was cancelled meanwhile.
      queueMicrotask(() => void work())
    })
  }

  async function releaseLate<Value>(value: Value, release: OperationOptions<Value>['onLateValue']): Promise<void> {
    try {
      await release?.(value)
    } catch (error) {
      onError(error)
    }
  }

  function cancelPending(reason: unknown, { preemptibleOnly = false } = {}): void {
    // Runs that are started by a cancellation are not part of it.
    const runs = [...pending]
    for (const [cancel, preemptible] of runs) if (preemptible || !preemptibleOnly) cancel(reason)
  }

  function dispose(reason: unknown = codedError('OPERATION_DISPOSED', 'Операция отменена при закрытии.')): void {
    if (closed) return
    closed = true
    cancelPending(reason)
  }

  return Object.freeze({ run, cancelPending, dispose, diagnostics: () => ({ pending: pending.size, closed }) })
}

/** The reason somebody gave. A signal cancelled without one carries the platform's own AbortError, which tells an operator nothing. */
function reasonOf(signal: AbortSignal | undefined): unknown {
  const reason: unknown = signal?.reason
  return reason instanceof DOMException && reason.name === 'AbortError' ? undefined : reason
}

export type OperationBoundary = ReturnType<typeof createOperationBoundary>
