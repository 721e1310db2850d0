import { stageAddress } from '#platform/page/media-address.ts'
import { prepareAtRest } from './card-rest.ts'
import type { MaterialCardEntry } from './material-card.ts'
import { createMaterialCardList } from './material-card-list.ts'

/** Shorter than anybody needs from reaching a card to pressing it, and long enough not to draw all that lies on the way. */
const REST = 50

/** The cards of pictures. A large one is drawn for the stages as soon as its card is pointed at. */
export function createImageCardList(document: Document, signal: AbortSignal) {
  const { element: list, render } = createMaterialCardList(document, '#imageMaterials', 'image')
  let shown: readonly MaterialCardEntry[] = []

  async function prepare(materialId: string): Promise<void> {
    const url = shown.find(({ material }) => material.id === materialId)?.frame?.url
    if (!url) return
    try {
      await (await fetch(stageAddress(url))).arrayBuffer()
    } catch {
      // Whoever really needs the picture asks again, and tells why there is none.
    }
  }
  prepareAtRest({ list, signal, rest: REST, prepare })

  return {
    element: list,
    render(entries: readonly MaterialCardEntry[]): void {
      shown = entries
      render(entries)
    },
  }
}
