import { element } from '../toolkit/element.ts'
import { cardMotionEnabled } from './card-visibility.ts'

/** In seconds. */
export interface AudioCardProgress {
  readonly duration?: number
  readonly position?: number
  readonly playing?: boolean
}

const STRIP = '[data-audio-card-progress]'
const PROPERTY = '--audio-card-progress'

/** The line on an audio card that shows how far its sound has come. While it plays it moves in half seconds. */
export function paintAudioCardProgress(area: HTMLElement, state?: AudioCardProgress | null): void {
  const document = area.ownerDocument
  const strip = area.querySelector<HTMLElement>(STRIP)
  const shown = state?.duration && cardMotionEnabled(document) && !document.hidden && area.getClientRects().length > 0
  if (!shown) {
    strip?.remove()
    return
  }
  const { duration = 0, position = 0, playing = false } = state
  const reached = playing ? Math.floor(Math.max(0, position) * 2) / 2 : position
  const value = String(Math.min(1, Math.max(0, reached / duration)))
  const line = strip ?? element(document, 'i', { 'data-audio-card-progress': true, 'aria-hidden': 'true' })
  if (line.style.getPropertyValue(PROPERTY) !== value) line.style.setProperty(PROPERTY, value)
  if (!strip) area.append(line)
}
