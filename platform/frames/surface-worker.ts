import { createExchangeFile } from './exchange-file.ts'

interface Opening {
  readonly mark: string
  readonly slotBytes: number
  readonly canvas: OffscreenCanvas
}

/** Puts the newest picture of a file on a canvas, at the pace of the screen. */
self.onmessage = async ({ data: { mark, slotBytes, canvas } }: MessageEvent<Opening>) => {
  const file = await createExchangeFile(mark, slotBytes)
  const context = canvas.getContext('2d', { alpha: false })
  let picture = new ImageData(1, 1)
  let last = 0

  function show(): void {
    requestAnimationFrame(show)
    const newest = file.look(last)
    if (!newest) return
    const { number, width, height } = newest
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
