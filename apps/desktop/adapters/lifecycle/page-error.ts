import { codedError, errorCode, errorMessage, type CodedError } from '#contracts/core/coded-error.ts'
import { isFilledText, isRecord } from '#contracts/core/shape.ts'

/** An error as a page described it. What it left out reads as given here. */
export function pageError(failure: unknown, code: string, message: string): CodedError {
  const text = isRecord(failure) ? errorMessage(failure) : ''
  return codedError(errorCode(failure) ?? code, isFilledText(text) ? text : message)
}
