import type { PresentationControllerPort } from '#ports/presentation/presentation-controller.ts'

export interface PresentationPdfExportOptions {
  readonly controller: Pick<PresentationControllerPort, 'exportPdf'>
  readonly findFile: (materialId: string) => string | undefined
  readonly isClosing: () => boolean
}

export interface PdfExportWish {
  readonly materialId: string
  /** Null when the operator thought better of it. */
  readonly chooseDestination: (deckPath: string) => Promise<string | null>
}

/** Saves slide shows as PDF, one at a time. */
export function createPresentationPdfExport({ controller, findFile, isClosing }: PresentationPdfExportOptions) {
  let running = false

  return async function exportPdf({
    materialId,
    chooseDestination,
  }: PdfExportWish): Promise<{ readonly pageCount: number } | null> {
    if (isClosing()) throw new Error('Проект закрывается.')
    if (running) throw new Error('Дождитесь завершения текущего экспорта PDF.')
    const path = findFile(materialId)
    if (!path?.toLowerCase().endsWith('.pptx')) throw new Error('Презентация PPTX отсутствует в проекте.')
    if (!controller.exportPdf) throw new Error('Экспорт PPTX в PDF недоступен.')
    running = true
    try {
      const destination = await chooseDestination(path)
      if (destination === null) return null
      if (findFile(materialId) !== path) throw new Error('Презентация была удалена или заменена.')
      return await controller.exportPdf(path, destination)
    } finally {
      running = false
    }
  }
}
