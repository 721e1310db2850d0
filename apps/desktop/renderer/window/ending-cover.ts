import { element } from '../toolkit/element.ts'

/** Lies over the whole desk, which can't be used any more, and says what the studio still does. Nobody can take it away. */
export function createEndingCover(document: Document) {
  const words = element(document, 'p', { role: 'status' })
  const cover = element(document, 'dialog', { class: 'ending-cover', closedby: 'none' }, words)
  return {
    say(text: string): void {
      words.textContent = text
      if (cover.open) return
      document.body.append(cover)
      cover.showModal()
    },
  }
}
