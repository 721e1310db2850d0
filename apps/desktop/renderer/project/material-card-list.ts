import { pageElement } from '../toolkit/page-element.ts'
import { createCardOf, drawMaterialCard, type CardKind, type MaterialCardEntry } from './material-card.ts'

/** Without its source a video element gives its decoder back at once, not when it is collected. */
function releaseVideos(card: HTMLElement): void {
  for (const video of card.querySelectorAll('video')) {
    video.pause()
    video.removeAttribute('src')
    video.load()
  }
}

/**
 * The cards of one kind of material. A card lives as long as its material, so its picture, an open level strip and the
 * focus survive every change around it.
 */
export function createMaterialCardList(document: Document, listSelector: string, kind: CardKind) {
  const list = pageElement(document, listSelector)
  const cards = new Map<string, HTMLElement>()
  /** What each card shows: thousands are handed in again when one of them has changed. */
  const drawn = new WeakMap<HTMLElement, MaterialCardEntry>()

  return {
    element: list,
    render(entries: readonly MaterialCardEntry[]): void {
      const listed = new Set(entries.map(({ material }) => material.id))
      for (const [id, card] of cards) {
        if (listed.has(id)) continue
        cards.delete(id)
        releaseVideos(card)
        card.remove()
      }
      let next = list.firstElementChild
      for (const entry of entries) {
        const { id } = entry.material
        const present = cards.get(id)
        if (present && drawn.get(present) !== entry) drawMaterialCard(present, entry, kind)
        const card = present ?? createCardOf(document, entry, kind)
        cards.set(id, card)
        drawn.set(card, entry)
        if (card === next) next = card.nextElementSibling
        else list.insertBefore(card, next)
      }
    },
  }
}
