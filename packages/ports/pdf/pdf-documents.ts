import type { FrameFile } from '#contracts/frame/frame-file.ts'

/** An open document. Its pages are drawn when they are asked for, from the file as it is then. */
export interface PdfDocument {
  readonly location: string
  /** The document's file lies somewhere else now. */
  relocate(location: string): void
  /** Becomes another when somebody has saved the file anew. */
  readonly pageCount: number
  readonly title: string
  renderPage(page: number): Promise<FrameFile>
  /** Somebody may soon ask for the page. It holds up nobody who waits for another. */
  drawAhead(page: number): void
  /** Keeps the files of exactly these pages. */
  retainPages(pages: readonly number[]): void
  dispose(): Promise<void>
}

export interface PdfDocuments {
  open(location: string): Promise<PdfDocument>
}
