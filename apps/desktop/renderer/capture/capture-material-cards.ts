import { errorMessage } from '#contracts/core/coded-error.ts'
import { captureSourceOf, type CaptureSourceEntry } from '#contracts/capture/capture-source.ts'
import type { Material } from '#contracts/project/project-document.ts'
import type { MaterialStatus } from '../material/paint-material-thumbnail.ts'
import { paintMaterialThumbnail } from '../material/paint-material-thumbnail.ts'
import { appendMaterialKindLabel, createMaterialCard } from '../project/material-card.ts'
import { drawFooterControl } from '../project/material-footer.ts'
import { pageElement } from '../toolkit/page-element.ts'
import { userFacingError } from '../toolkit/user-facing-error.ts'
import { isLive, type AcquiredCapture } from './acquired-capture.ts'

export interface CaptureMaterialCardsOptions {
  readonly document: Document
  readonly materials: ReadonlyMap<string, Material>
  readonly findCapture: (materialId: string) => AcquiredCapture | undefined
  readonly findEntry: (captureId: string) => CaptureSourceEntry | undefined
  /** Whether the first picture of the material is being made. */
  readonly isPreparing: (materialId: string) => boolean
  readonly remove: (materialId: string) => unknown
}

const AWAY = 'Источник отключён. Выберите доступное окно в источниках.'
const RECOVERING = 'Источник временно недоступен. Восстанавливаем изображение.'
const NO_SIGNAL = 'Нет видеосигнала.'
const DIMMED = '0.48'

/** The live sources among the materials. */
export function createCaptureMaterialCards({
  document,
  materials,
  findCapture,
  findEntry,
  isPreparing,
  remove,
}: CaptureMaterialCardsOptions) {
  const list = pageElement(document, '#captureMaterials')
  const cards = new Map<string, HTMLElement>()
  const clicks = new AbortController()

  function paintPreview(card: HTMLElement, material: Material): void {
    const area = card.querySelector<HTMLElement>('.media-preview')
    const isAway = card.classList.contains('unavailable')
    const status: MaterialStatus = isAway ? 'unavailable' : isPreparing(material.id) ? 'preparing' : 'ready'
    if (area) paintMaterialThumbnail(area, { material, frame: findEntry(captureSourceOf(material).captureId), status })
  }

  function drawHealth(card: HTMLElement, ok: boolean, title: string): void {
    card.classList.toggle('unavailable', !ok)
    card.classList.toggle('ready', ok)
    card.style.opacity = ok ? '' : DIMMED
    card.title = title
  }

  function drawText(card: HTMLElement, { id, name, settings }: Material): void {
    const title = card.querySelector('.media-title-name')
    if (title) title.textContent = name
    const sound = card.querySelector<HTMLButtonElement>("[data-material-control='sound']")
    const isMuted = settings['muted'] === true
    if (!sound) return
    drawFooterControl(sound, 'sound', {
      available: true,
      active: !isMuted,
      title: isMuted ? 'Включить звук материала' : 'Заглушить материал',
      marks: { 'data-capture-mute': id },
    })
  }

  function createCard(material: Material): HTMLElement {
    const card = createMaterialCard(document, { material, status: 'ready' })
    appendMaterialKindLabel(card, 'capture')
    if (captureSourceOf(material).captureKind === 'browser') card.classList.add('browser-material-card')
    const mixer = card.querySelector<HTMLButtonElement>("[data-material-control='mixer']")
    if (mixer) drawFooterControl(mixer, 'mixer', { available: true, marks: { 'data-material-audio-strip': material.id } })
    return card
  }

  function draw(material: Material): void {
    const card = cards.get(material.id) ?? createCard(material)
    cards.set(material.id, card)
    drawText(card, material)
    const capture = findCapture(material.id)
    const isAway = capture !== undefined && !isLive(capture)
    drawHealth(card, !isAway, capture?.noVideoSignal ? NO_SIGNAL : isAway ? AWAY : '')
    paintPreview(card, material)
  }

  list.addEventListener(
    'click',
    ({ target }) => {
      if (!(target instanceof Element)) return
      const materialId = target.closest<HTMLElement>('[data-material-id]')?.dataset['materialId']
      if (materialId !== undefined && target.closest("[data-material-control='remove']")) remove(materialId)
    },
    { signal: clicks.signal },
  )

  return Object.freeze({
    render(): void {
      for (const [id, card] of cards) {
        if (materials.has(id)) continue
        cards.delete(id)
        card.remove()
      }
      for (const material of materials.values()) draw(material)
      const wanted = [...materials.keys()].flatMap((id) => cards.get(id) ?? [])
      for (const [index, card] of wanted.entries()) {
        const present = list.children[index] ?? null
        if (present !== card) list.insertBefore(card, present)
      }
    },
    /** Its name and its sound have changed, nothing else. False when there is no such card. */
    refresh(material: Material): boolean {
      const card = cards.get(material.id)
      if (card) drawText(card, material)
      return card !== undefined
    },
    repaint(materialId: string): void {
      const [card, material] = [cards.get(materialId), materials.get(materialId)]
      if (card && material) paintPreview(card, material)
    },
    setHealth(materialId: string, ok: boolean): void {
      const card = cards.get(materialId)
      if (!card) return
      const hasSignal = !findCapture(materialId)?.noVideoSignal
      const title = hasSignal ? (ok ? '' : RECOVERING) : 'Нет видеосигнала. Показываем последний доступный кадр.'
      drawHealth(card, ok, title)
    },
    setHint(materialId: string, error: unknown): void {
      const card = cards.get(materialId)
      if (!card) return
      // Only the operator knows which of several windows is meant.
      const [, question] = /CAPTURE_SOURCE_AMBIGUOUS: (.+)/.exec(errorMessage(error)) ?? []
      card.title = question ?? userFacingError(error)
    },
    dispose(): void {
      clicks.abort()
      for (const card of cards.values()) card.remove()
      cards.clear()
    },
  })
}

export type CaptureMaterialCards = ReturnType<typeof createCaptureMaterialCards>
