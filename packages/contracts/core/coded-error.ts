/** An error that a program recognises by `code` and an operator reads by `message`. */
export interface CodedError extends Error {
  code: string
  details?: unknown
}

export interface CodedErrorExtras {
  readonly details?: unknown
  readonly cause?: unknown
}

export function codedError(code: string, message: string, { details, cause }: CodedErrorExtras = {}): CodedError {
  const error = new Error(message, cause === undefined ? undefined : { cause }) as CodedError
  error.code = code
  if (details !== undefined) error.details = details
  return error
}

/** The `code` of any thrown value, or nothing when it carries none. */
export function errorCode(error: unknown): string | undefined {
  const code = (error as { code?: unknown } | null | undefined)?.code
  return typeof code === 'string' && code !== '' ? code : undefined
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
