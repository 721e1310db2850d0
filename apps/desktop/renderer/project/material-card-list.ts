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

/** How many entries stand unchanged before the first and behind the last difference. */
function unchangedEnds(before: readonly MaterialCardEntry[], after: readonly MaterialCardEntry[]) {
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && before[head] === after[head]) head += 1
  let tail = 0
  while (tail < shorter - head && before.at(-1 - tail) === after.at(-1 - tail)) tail += 1
  return { head, tail }
}

/**
 * The cards of one kind of material. A card lives as long as its material, so its picture, an open level strip and the
 * focus survive every change around it. `finish` adds what only this kind has.
 */
export function createMaterialCardList(
  document: Document,
  listSelector: string,
  kind: CardKind,
  finish: (card: HTMLElement, entry: MaterialCardEntry) => void = () => {},
) {
  const list = pageElement(document, listSelector)
  const cards = new Map<string, HTMLElement>()
  let shown: readonly MaterialCardEntry[] = []

  return {
    element: list,
    /** After a change of what its material looks like elsewhere. */
    repaint(materialId: string): void {
      const card = cards.get(materialId)
      const entry = card && shown.find(({ material }) => material.id === materialId)
      if (card && entry) drawMaterialCard(card, entry, kind)
    },
    /** Thousands of entries are handed in again when one of them has changed: only what lies between differences is touched. */
    render(entries: readonly MaterialCardEntry[]): void {
      const { head, tail } = unchangedEnds(shown, entries)
      const changed = entries.slice(head, entries.length - tail)
      const listed = new Set(changed.map(({ material }) => material.id))
      for (const { material } of shown.slice(head, shown.length - tail)) {
        const card = cards.get(material.id)
        if (!card || listed.has(material.id)) continue
        cards.delete(material.id)
        releaseVideos(card)
        card.remove()
      }
      shown = entries
      let next = list.children[head] ?? null
      for (const entry of changed) {
        const { id } = entry.material
        const present = cards.get(id)
        if (present) drawMaterialCard(present, entry, kind)
        const card = present ?? createCardOf(document, entry, kind)
        finish(card, entry)
        cards.set(id, card)
        if (card === next) next = card.nextElementSibling
        else list.insertBefore(card, next)
      }
    },
  }
}
