import { createExchangeFile } from './exchange-file.ts'

interface Opening {
  readonly mark: string
  readonly slotBytes: number
  readonly canvas: OffscreenCanvas
}

/** A picture kept in reserve for so many beats of the screen was not needed. */
const LONGEST_RESERVE = 120

/**
 * Puts a file's pictures on a canvas, at the pace of the screen. That pace and the pictures' own drift past each other: when they
 * meet, two pictures come between two beats and then none. So of two the older one is shown first, and the other kept for the
 * beat without one. When that beat doesn't come, the reserve is given up, since it makes everything late.
 */
self.onmessage = async ({ data: { mark, slotBytes, canvas } }: MessageEvent<Opening>) => {
  const file = await createExchangeFile(mark, slotBytes)
  const context = canvas.getContext('2d', { alpha: false })
  let picture = new ImageData(1, 1)
  let last = 0
  let reserved = 0

  function show(): void {
    requestAnimationFrame(show)
    const waiting = file.waiting(last)
    reserved = waiting > 1 ? reserved + 1 : 0
    if (waiting === 0) return
    const newest = last + waiting
    const number = reserved > 0 && reserved < LONGEST_RESERVE ? newest - 1 : newest
    const { width, height } = file.sizeOf(number)
    if (picture.width !== width || picture.height !== height) picture = new ImageData(width, height)
    if (!file.read(number, picture.data)) return
    if (canvas.width !== width) canvas.width = width
    if (canvas.height !== height) canvas.height = height
    context?.putImageData(picture, 0, 0)
    last = number
    file.taken(number)
  }
  show()
  self.postMessage(null)
}
