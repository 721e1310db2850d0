import type { FrameFile } from '#contracts/frame/frame-file.ts'

/** An open document. Its pages are drawn when they are asked for. */
export interface PdfDocument {
  readonly location: string
  /** The document's file lies somewhere else now. */
  relocate(location: string): void
  readonly pageCount: number
  readonly title: string
  renderPage(page: number): Promise<FrameFile>
  /** Keeps the files of exactly these pages. */
  retainPages(pages: readonly number[]): void
  dispose(): Promise<void>
}

export interface PdfDocuments {
  open(location: string): Promise<PdfDocument>
}
