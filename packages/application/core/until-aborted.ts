/** The result, unless the caller gives up first. `failure`: what he hears then. */
export function untilAborted<Result>(
  result: Promise<Result>,
  signal?: AbortSignal,
  failure: () => Error = () => signal?.reason as Error,
): Promise<Result> {
  if (!signal) return result
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(failure())
    signal.addEventListener('abort', onAbort, { once: true })
    if (signal.aborted) onAbort()
    result.then(resolve, reject).finally(() => signal.removeEventListener('abort', onAbort))
  })
}
