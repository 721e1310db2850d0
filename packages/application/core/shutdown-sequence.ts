import { codedError, failureOf } from '#contracts/core/coded-error.ts'

export interface ShutdownStep {
  readonly name: string
  readonly run: () => unknown
  /** Cuts the wait for the step, not its work. Without it the step is awaited however long it takes. */
  readonly timeoutMs?: number
}

export interface ShutdownFailure {
  readonly step: string
  readonly code: string
  readonly message: string
}

export interface ShutdownResult {
  readonly ok: boolean
  readonly failures: readonly ShutdownFailure[]
}

export interface ShutdownSequenceOptions {
  readonly steps: readonly ShutdownStep[]
  readonly onError?: (error: unknown, failure: ShutdownFailure) => void
}

/** Closes one thing after another. A step that fails or hangs is recorded and the next one still runs. */
export function createShutdownSequence({ steps, onError = () => {} }: ShutdownSequenceOptions) {
  let result: Promise<ShutdownResult> | undefined

  async function runSteps(): Promise<ShutdownResult> {
    const failures: ShutdownFailure[] = []
    for (const step of steps) {
      try {
        await runStep(step)
      } catch (error) {
        const failure = { step: step.name, ...failureOf(error, 'SHUTDOWN_STEP_FAILED') }
        failures.push(failure)
        try {
          onError(error, failure)
        } catch {
          // Closing goes on even when the report fails.
        }
      }
    }
    return { ok: failures.length === 0, failures }
  }

  // The result stands before the first step starts, so a step that asks for the shutdown again does not begin a second one.
  return Object.freeze({ run: (): Promise<ShutdownResult> => (result ??= Promise.resolve().then(runSteps)) })
}

async function runStep({ name, run, timeoutMs }: ShutdownStep): Promise<void> {
  const completion = run()
  if (timeoutMs === undefined || !Number.isFinite(timeoutMs) || timeoutMs <= 0) {
    await completion
    return
  }
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise((_, reject) => {
    const message = `Не завершён этап закрытия «${name}» за ${timeoutMs} мс.`
    const cut = () => reject(Object.assign(codedError('SHUTDOWN_STEP_TIMEOUT', message), { step: name, timeoutMs }))
    timer = setTimeout(cut, timeoutMs)
  })
  try {
    await Promise.race([completion, limit])
  } finally {
    clearTimeout(timer)
  }
}

export type ShutdownSequence = ReturnType<typeof createShutdownSequence>
