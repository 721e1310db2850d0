import { imageUrl } from '#contracts/material/image-event.ts'
import { LARGE_PICTURE } from '#domain/presentation/stage-copy.ts'
import { stageAddress } from '#platform/page/media-address.ts'
import { prepareAtRest } from './card-rest.ts'
import type { MaterialCardEntry, MaterialFrame } from './material-card.ts'
import { createMaterialCardList } from './material-card-list.ts'

/** Shorter than anybody needs from reaching a card to pressing it, and long enough not to draw all that lies on the way. */
const REST = 50
/** Between two that nobody has asked for yet: a show needs the machine more. */
const PAUSE = 200

const isLarge = ({ width = 0, height = 0 }: MaterialFrame) => width * height >= LARGE_PICTURE

async function drawForStages(materialId: string): Promise<void> {
  try {
    await (await fetch(stageAddress(imageUrl(materialId)))).arrayBuffer()
  } catch {
    // Whoever really needs the picture asks again, and tells why there is none.
  }
}

/**
 * The cards of pictures. Large ones are drawn for the stages before they are pressed: those in sight one after another, and the
 * one that is pointed at without waiting for its turn.
 */
export function createImageCardList(document: Document, signal: AbortSignal) {
  const entries = new WeakMap<Element, MaterialCardEntry>()
  const inSight = new Set<Element>()
  const drawn = new WeakSet<MaterialFrame>()
  let timer: ReturnType<typeof setTimeout> | undefined

  const sight = new IntersectionObserver((changes) => {
    for (const { target, isIntersecting } of changes) {
      if (isIntersecting) inSight.add(target)
      else inSight.delete(target)
    }
    drawSoon()
  })

  function drawSoon(): void {
    if (!signal.aborted) timer ??= setTimeout(() => void drawNext(), PAUSE)
  }

  async function drawNext(): Promise<void> {
    for (const card of inSight) {
      const { material, frame } = entries.get(card) ?? {}
      if (!material || !frame || !isLarge(frame) || drawn.has(frame)) continue
      drawn.add(frame)
      await drawForStages(material.id)
      timer = undefined
      return drawSoon()
    }
    timer = undefined
  }

  const list = createMaterialCardList(document, '#imageMaterials', 'image', (card, entry) => {
    entries.set(card, entry)
    sight.observe(card)
    if (inSight.has(card)) drawSoon()
  })
  prepareAtRest({ list: list.element, signal, rest: REST, prepare: drawForStages })
  signal.addEventListener('abort', () => {
    sight.disconnect()
    clearTimeout(timer)
  })
  return list
}
