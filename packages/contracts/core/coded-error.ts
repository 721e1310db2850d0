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

/** Whether something took too long. That says nothing about the thing itself: the machine may only have been busy. */
export const isTimeout = (error: unknown): boolean => errorCode(error)?.endsWith('_TIMEOUT') === true

/** Its message, also when it is a plain record of one, or the thrown value as text. */
export function errorMessage(error: unknown): string {
  const message = (error as { message?: unknown } | null | undefined)?.message
  return typeof message === 'string' ? message : String(error)
}

/** The thrown value itself when it is an error, else one with its text. */
export const toError = (thrown: unknown): Error => (thrown instanceof Error ? thrown : new Error(errorMessage(thrown)))

/** What a program and an operator are told of an error that stays behind. */
export interface Failure {
  readonly code: string
  readonly message: string
}

export const failureOf = (error: unknown, defaultCode: string): Failure => ({
  code: errorCode(error) ?? defaultCode,
  message: errorMessage(error),
})
