import { isNumberFrom } from '#contracts/core/shape.ts'

const isShare = isNumberFrom(0, 1)

/** The value of a slider that stands for a controller's position between 0 and 1. */
function valueAt(share: number, least: number, most: number, step: number): number {
  const raw = least + (most - least) * share
  const stepped = step > 0 ? least + Math.floor((raw - least) / step + 0.5) * step : raw
  return Math.min(most, Math.max(least, Math.round(stepped * 1e8) / 1e8))
}

/** Moves a slider of the page as a hand would, from a controller's position. False when there is nothing to move. */
export function applyMidiRange(document: Document, root: ParentNode, selector: string, share: unknown): boolean {
  if (!isShare(share)) return false
  const range = root.querySelector<HTMLInputElement>(selector)
  if (!range || range.disabled) return false
  const least = Number(range.min || 0)
  const most = Number(range.max || 100)
  if (!(most >= least)) return false
  const step = range.step === 'any' ? 0 : Number(range.step || 1)
  range.value = String(valueAt(share, least, most, step))
  const { Event: PageEvent } = document.defaultView ?? globalThis
  for (const type of ['input', 'change']) range.dispatchEvent(new PageEvent(type, { bubbles: true }))
  return true
}
