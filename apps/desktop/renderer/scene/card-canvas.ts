import type { DirectionStage } from '#contracts/output/directions.ts'

const WIDTH = 256
const HEIGHT = 144

/** The place on a card where a moving picture takes that of the still one. */
export function createCardCanvas(card: HTMLElement, stage: DirectionStage) {
  const area = card.querySelector<HTMLElement>(':scope > .media-preview')
  const canvas = card.ownerDocument.createElement('canvas')
  canvas.width = WIDTH
  canvas.height = HEIGHT
  canvas.dataset['liveVideoCard'] = stage
  canvas.ariaHidden = 'true'

  return Object.freeze({
    canvas,
    /** False when it lies there already. */
    mount(): boolean {
      if (!area || canvas.parentElement === area) return false
      area.append(canvas)
      area.dataset['liveCardMounted'] = ''
      return true
    },
    remove(): void {
      canvas.remove()
      // The other stage may show its own live picture on the same card.
      if (!area?.querySelector('[data-live-video-card]')) delete area?.dataset['liveCardMounted']
    },
  })
}
