import type { PlainRecord } from '#contracts/core/shape.ts'

export interface RuntimeErrorDetail {
  /** The part of the studio that failed, as the journal groups it. */
  readonly source: string
  readonly code?: string
  readonly message: string
  /** The message is written for the operator: nobody has to translate it any more. */
  readonly isReadable?: boolean
  readonly surface?: string
  /** What else helps to find the cause. */
  readonly details?: PlainRecord
}

/** Tells the event journal of a failure that a controller has handled itself. */
export function reportRuntimeError(document: Document, detail: RuntimeErrorDetail): void {
  document.dispatchEvent(new CustomEvent('lyr-runtime-error', { detail }))
}
