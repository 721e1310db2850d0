import { codedError } from '#contracts/core/coded-error.ts'

export interface DeadlineOptions {
  readonly timeoutMs?: number
  readonly schedule?: (run: () => void, ms: number) => unknown
  readonly cancel?: (timer: never) => void
}

/** A system prompt may stay open for ever; the page does not wait that long. A late answer is dropped. */
export function requestPermissionWithDeadline<Argument, Answer>(
  call: (argument: Argument) => Promise<Answer>,
  argument: Argument,
  { timeoutMs = 30_000, schedule = setTimeout, cancel = clearTimeout as (timer: never) => void }: DeadlineOptions = {},
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    const timer = schedule(
      () =>
        reject(
          codedError(
            'PERMISSION_REQUEST_TIMEOUT',
            'Проверка разрешения заняла слишком много времени. Подтвердите запрос macOS и нажмите «Перепроверить».',
          ),
        ),
      timeoutMs,
    )
    Promise.resolve()
      .then(() => call(argument))
      .then(resolve, reject)
      .finally(() => cancel(timer as never))
  })
}
