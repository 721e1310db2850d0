import { codedError, type CodedError } from './coded-error.ts'

export type RefuseWith = (
  code: string,
  message: string,
  details?: Readonly<Record<string, unknown>>,
  cause?: unknown,
) => CodedError

/** Makes the errors of one contract. They carry its name, and details even when there is nothing to tell. */
export function namedErrors(name: string): RefuseWith {
  return (code, message, details = {}, cause) => Object.assign(codedError(code, message, { details, cause }), { name })
}
