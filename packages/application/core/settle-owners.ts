/** Disposes several owners at once. All of them finish before their failures are reported together. */
export async function settleOwners(
  disposers: readonly (() => unknown)[],
  message = 'Не все ресурсы завершились штатно.',
): Promise<void> {
  const outcomes = await Promise.allSettled(disposers.map((dispose) => Promise.resolve().then(dispose)))
  const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason as unknown] : []))
  if (failures.length > 0) throw new AggregateError(failures, message)
}
