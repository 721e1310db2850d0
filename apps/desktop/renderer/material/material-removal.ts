import { codedError } from '#contracts/core/coded-error.ts'
import { ALL_MATERIALS, type Material } from '#contracts/project/project-document.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { showStudioDialog } from '../toolkit/studio-dialog.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'

interface CommandPort {
  handle(command: object): Promise<unknown>
}

/** Each kind of material belongs to a service of its own, and that one removes it. */
const REMOVALS = {
  image: { group: 'imageCommands', type: 'material.image.remove.v1' },
  pdf: { group: 'pdfCommands', type: 'material.pdf.remove.v1' },
  video: { group: 'videoCommands', type: 'material.video.remove.v1' },
  audio: { group: 'audioMaterialCommands', type: 'material.audio.remove.v1' },
  'image-folder': { group: 'imageFolderCommands', type: 'material.image-folder.remove.v1' },
  presentation: { group: 'presentationCommands', type: 'material.pptx.remove.v1' },
  capture: { group: 'captureCommands', type: 'capture.source.remove.v1' },
} as const

type RemovalGroup = (typeof REMOVALS)[keyof typeof REMOVALS]['group']

export type RemovalPorts = Readonly<Record<RemovalGroup | 'projectCommands', CommandPort>>

export interface MaterialRemovalOptions {
  readonly document: Document
  readonly ports: RemovalPorts
  readonly activePageId: () => string
  readonly findMaterial: (id: string) => Material | undefined
}

/** Tells the operator that what he wanted did not happen. */
export function showActionFailure(document: Document, error: unknown): void {
  void showStudioDialog(document, {
    title: 'Действие не выполнено',
    text: userFacingError(error),
    notice: true,
    acceptLabel: 'Понятно',
  })
}

const stamp = () => ({
  commandId: crypto.randomUUID(),
  correlationId: crypto.randomUUID(),
  createdAt: new Date().toISOString(),
})

/** Asks what the cross on a card shall mean: off this page, or out of the project. Answers what ends it. */
export function bindMaterialRemoval({ document, ports, activePageId, findMaterial }: MaterialRemovalOptions): () => void {
  const tray = pageElement(document, '.media-tray')

  async function removeFromProject(materialId: string): Promise<void> {
    const kind = findMaterial(materialId)?.kind ?? ''
    if (!Object.hasOwn(REMOVALS, kind)) throw codedError('MATERIAL_KIND_UNKNOWN', 'Тип материала не определён.')
    const { group, type } = REMOVALS[kind as keyof typeof REMOVALS]
    await ports[group].handle({ type, version: 1, ...stamp(), payload: { materialId } })
  }

  /** The focus would be lost with the card: it goes on to the next one. */
  function leaveCard(materialId: string): void {
    const order = (card: HTMLElement) => Number(card.dataset['materialOrder'])
    const cards = [...tray.querySelectorAll<HTMLElement>('.media-item:not([hidden])')].toSorted((a, b) => order(a) - order(b))
    const present = cards.findIndex((card) => card.dataset['materialId'] === materialId)
    if (!cards[present]?.contains(document.activeElement)) return
    const next = cards[present + 1] ?? cards[present - 1] ?? pageElement(document, '#imageAdd')
    next.focus({ preventScroll: true })
  }

  async function remove(materialId: string): Promise<void> {
    const pageId = activePageId()
    const isOnPage = pageId !== ALL_MATERIALS
    const answer = await showStudioDialog(document, {
      title: 'Удаление материала',
      cancelLabel: 'Отмена',
      ...(isOnPage
        ? {
            text: 'Убрать материал только с этой страницы или удалить из проекта?',
            acceptLabel: 'Убрать со страницы',
            discardLabel: 'Удалить из проекта',
          }
        : { text: 'Удалить материал из проекта и со всех страниц?', acceptLabel: 'Удалить из проекта', danger: true }),
    })
    if (answer === false) return
    leaveCard(materialId)
    if (answer === 'discard' || !isOnPage) return removeFromProject(materialId)
    await ports.projectCommands.handle({ type: 'catalog.material.unlink.v1', ...stamp(), payload: { pageId, materialId } })
  }

  /** Hears the click before the lists do: the question belongs to the page, not to a kind of material. */
  function onClick(event: MouseEvent): void {
    const button = event.target instanceof Element ? event.target.closest('[data-material-control="remove"]') : null
    const card = button?.closest<HTMLElement>('.media-item[data-material-id]')
    const materialId = card?.dataset['materialId']
    if (materialId === undefined || card?.classList.contains('composition-material-card')) return
    event.stopImmediatePropagation()
    remove(materialId).catch((error: unknown) => showActionFailure(document, error))
  }

  tray.addEventListener('click', onClick, { capture: true })
  return () => tray.removeEventListener('click', onClick, { capture: true })
}
