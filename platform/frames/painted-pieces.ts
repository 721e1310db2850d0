/**
 * Marks what can be seen of a transparent page, with the pixels around it that its shadows need. Where there are such
 * elements nothing else is painted: a title costs what a title takes, not what the whole picture would.
 */
const MARK = 'data-painted-piece'

/** A part of the page, and how far down it stands on the canvas, where the parts lie one below the other. */
export interface PaintedPiece {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly top: number
}

interface Size {
  readonly width: number
  readonly height: number
}

/** The parts of a page that have to be painted: the whole of it where that is less work. */
export function findPaintedPieces(root: HTMLElement, { width, height }: Size): readonly PaintedPiece[] {
  const pieces: PaintedPiece[] = []
  const origin = root.getBoundingClientRect()
  let top = 0
  for (const element of root.querySelectorAll(`[${MARK}]`)) {
    const margin = Number(element.getAttribute(MARK))
    const box = element.getBoundingClientRect()
    const x = Math.max(0, Math.floor(box.left - origin.left - margin))
    const y = Math.max(0, Math.floor(box.top - origin.top - margin))
    const piece = {
      x,
      y,
      width: Math.min(width, Math.ceil(box.right - origin.left + margin)) - x,
      height: Math.min(height, Math.ceil(box.bottom - origin.top + margin)) - y,
      top,
    }
    if (piece.width <= 0 || piece.height <= 0) continue
    pieces.push(piece)
    top += piece.height
  }
  const pixels = top * Math.max(0, ...pieces.map((piece) => piece.width))
  return pieces.length > 0 && pixels < width * height ? pieces : [{ x: 0, y: 0, width, height, top: 0 }]
}
