export type ReportError = (error: unknown, context: Readonly<Record<string, unknown>>) => void

/** Whoever can't be told of a failure must not hold up the frames as well. */
export const safeReport =
  (onError: ReportError): ReportError =>
  (error, context) => {
    try {
      onError(error, context)
    } catch {
      // There is nobody left to tell.
    }
  }
