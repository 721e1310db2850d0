/** Turns slide shows into PDF files, one page for each slide, hidden ones included. */
export interface DeckPrinter {
  /** The printed file. It is kept: a deck that has not changed is printed once. */
  print(location: string, wish: { readonly aspectRatio: number }): Promise<string>
  /** Puts a printed file into the place that the operator has chosen. */
  exportPdf(location: string, pdfPath: string): Promise<{ readonly pageCount: number }>
}
