import { fileExtension } from '#contracts/material/file-extensions.ts'
import { isLiveSlideShow } from '#contracts/project/normalize-catalog.ts'
import { subscribeMaterialThumbnail } from '../material/material-thumbnails.ts'
import { element, setControlTitle } from '../toolkit/element.ts'
import { appendMaterialKindLabel, type MaterialCardEntry } from './material-card.ts'
import { createMaterialCardList } from './material-card-list.ts'

const EXPORT = '[data-material-control="pdf"]'

const signOf = (card: HTMLElement, name: string) => card.querySelector<HTMLButtonElement>(`[data-material-control="${name}"]`)

/** A button that is there only while it means something. */
function offer(name: string, text: string, isOffered: boolean, card: HTMLElement, place: (button: HTMLElement) => void) {
  const present = signOf(card, name)
  if (!isOffered) {
    present?.remove()
    return undefined
  }
  if (present) return present
  const button = element(card.ownerDocument, 'button', { type: 'button', 'data-material-control': name }, text)
  place(button)
  return button
}

/** The cards of slide shows. They can be saved as documents; a show that a program runs is prepared and entered here. */
export function createDeckCardList(document: Document, signal: AbortSignal) {
  let isExporting = false

  function drawPreparation(button: HTMLButtonElement, { status, error }: MaterialCardEntry): void {
    const isReady = status === 'ready'
    const isPreparing = status === 'preparing'
    const invitation = error?.code === 'PPTX_SHOW_CLOSED' ? error.message : 'Открыть и подготовить в LibreOffice Impress'
    button.textContent = isPreparing ? 'Подготовка…' : 'Подготовить'
    button.disabled = isReady || isPreparing
    button.classList.toggle('is-prepared', isReady)
    setControlTitle(button, isReady ? 'Готово к эфиру' : invitation)
  }

  function finish(card: HTMLElement, entry: MaterialCardEntry): void {
    const { material, status } = entry
    const isLive = isLiveSlideShow(material)
    const isPptx = fileExtension(material.source?.lastKnownPath ?? '') === 'pptx'
    if (isPptx && !card.querySelector('[data-material-kind]')) appendMaterialKindLabel(card, 'presentation')

    const prepare = offer('prepare', '', isLive, card, (button) => card.prepend(button))
    if (prepare) drawPreparation(prepare, entry)

    // Both stand where other cards have signs that no slide show can have.
    const pdf = offer('pdf', 'PDF', isPptx, card, (button) => signOf(card, 'settings')?.after(button))
    if (pdf) {
      setControlTitle(pdf, 'Сохранить презентацию как PDF')
      pdf.disabled = isExporting
    }
    const enter = offer('enter', '↪', isLive && status === 'ready', card, (button) => signOf(card, 'loop')?.after(button))
    if (enter) setControlTitle(enter, 'Перейти в управление презентацией LibreOffice Impress')
    const hidden = { sound: isPptx, mixer: isPptx, loop: enter !== undefined }
    for (const [name, isHidden] of Object.entries(hidden)) signOf(card, name)?.toggleAttribute('hidden', isHidden)
  }

  const { element: list, render, repaint } = createMaterialCardList(document, '#presentationMaterials', 'presentation', finish)
  // The slide that was seen last on a stage stays the picture of a live show.
  signal.addEventListener('abort', subscribeMaterialThumbnail(document, repaint))

  return {
    element: list,
    render,
    /** One show at a time is saved as a document. */
    showExport(isRunning: boolean): void {
      isExporting = isRunning
      for (const button of list.querySelectorAll<HTMLButtonElement>(EXPORT)) button.disabled = isRunning
    },
  }
}
