import type { Failure } from '../core/coded-error.ts'

/** What the page that draws documents is asked, one job at a time. */
export interface PdfJobs {
  /** From an address that the page can read. */
  open(documentId: string, url: string): { readonly pageCount: number; readonly title: string }
  /** As large as fits the box. The stage of an operator has use for a smaller picture, which is there much sooner. */
  render(
    documentId: string,
    page: number,
    boxWidth: number,
    boxHeight: number,
  ): { readonly width: number; readonly height: number; readonly png: Uint8Array; readonly stage: Uint8Array }
  close(documentId: string): undefined
}

export type PdfJobName = keyof PdfJobs

export interface PdfJobRequest<Name extends PdfJobName = PdfJobName> {
  readonly id: number
  readonly name: Name
  readonly args: Parameters<PdfJobs[Name]>
}

export type PdfJobAnswer =
  | { readonly id: number; readonly ok: true; readonly result: unknown }
  | { readonly id: number; readonly ok: false; readonly error: Failure }
