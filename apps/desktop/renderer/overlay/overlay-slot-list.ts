import { element, setControlActive, setControlTitle } from '../toolkit/element.ts'
import type { OverlayEditorSlot } from './overlay-editor-model.ts'
import { givenOverlayName } from './overlay-names.ts'
import { overlayPictureAddress } from './overlay-picture.ts'
import { capturePreview, clipPreview } from './overlay-stage.ts'

export interface OverlaySlotListOptions {
  readonly document: Document
  /** The line of slots above the editor. */
  readonly strip: HTMLElement
  /** The cards over the materials, where there are some. */
  readonly gallery?: HTMLElement | null
  readonly galleryCardClass: string
  readonly slotCount: number
}

/** All slots of a set by number and name, as a line and as cards: chosen, on air, taken or free. */
export function createOverlaySlotList({ document, strip, gallery, galleryCardClass, slotCount }: OverlaySlotListOptions) {
  const numbers = Array.from({ length: slotCount }, (_, index) => index + 1)

  const buttons = numbers.map((slot) => {
    const name = element(document, 'span')
    const button = element(
      document,
      'button',
      { type: 'button', 'data-overlay-slot': slot },
      element(document, 'b', {}, String(slot)),
      name,
    )
    setControlTitle(button, `Открыть настройки слота ${slot}`)
    return { button, name }
  })
  const cards = numbers.map((slot) => {
    const name = element(document, 'span')
    const picture = element(document, 'span', { class: 'overlay-card-picture' })
    const label = element(document, 'span', { class: 'overlay-card-name' }, element(document, 'b', {}, String(slot)), name)
    const button = element(
      document,
      'button',
      { type: 'button', class: galleryCardClass, 'data-overlay-gallery-slot': slot },
      picture,
      label,
    )
    setControlTitle(button, `Открыть настройки слота ${slot}`)
    return { button, name, picture, content: '' }
  })
  strip.replaceChildren(...buttons.map(({ button }) => button))
  gallery?.replaceChildren(...cards.map(({ button }) => button))

  function pictureOf(overlay: OverlayEditorSlot | null): Node {
    if (!overlay) return element(document, 'span', { class: 'overlay-preview-note' }, 'Свободный слот')
    const { kind, text, name } = overlay
    if (kind === 'capture') return capturePreview(document, overlay)
    const address = overlayPictureAddress(overlay)
    if (kind === 'video' && address !== '') return clipPreview(document, overlay, address)
    if (kind === 'image' && address !== '') return element(document, 'img', { src: address, alt: '', draggable: 'false' })
    return element(document, 'span', { class: 'overlay-preview-note', translate: 'no' }, text || name)
  }

  function showName(place: HTMLElement, overlay: OverlayEditorSlot | null): void {
    const given = overlay ? givenOverlayName(overlay) : ''
    place.textContent = given || (overlay?.name ?? 'Свободно')
    place.translate = given === ''
  }

  function mark(button: HTMLElement, overlay: OverlayEditorSlot | null, isSelected: boolean): void {
    setControlActive(button, isSelected)
    button.classList.toggle('is-visible', overlay?.visible ?? false)
    button.classList.toggle('is-free', overlay === null)
  }

  return Object.freeze({
    paint(slots: readonly (OverlayEditorSlot | null)[], selected: number): void {
      for (const [index, { button, name }] of buttons.entries()) {
        const overlay = slots[index] ?? null
        showName(name, overlay)
        mark(button, overlay, index + 1 === selected)
      }
      // Nobody looks at the cards while their panel is closed: its films must not load then.
      if (!gallery || gallery.closest('[hidden]')) return
      for (const [index, card] of cards.entries()) {
        const overlay = slots[index] ?? null
        showName(card.name, overlay)
        mark(card.button, overlay, index + 1 === selected)
        const { kind, source, sourceUrl, sourceAvailable, trimStart, text, name } = overlay ?? {}
        const content = JSON.stringify([kind, source, sourceUrl, sourceAvailable, trimStart, text, name])
        if (content === card.content) continue
        card.content = content
        card.picture.replaceChildren(pictureOf(overlay))
      }
    },
    /** The pictures of live sources have changed. */
    refreshCaptures(): void {
      for (const card of cards) card.content = ''
    },
  })
}
