import { createExchangeFile } from './exchange-file.ts'
import { createSteadyPace } from './steady-pace.ts'

interface Opening {
  readonly mark: string
  readonly slotBytes: number
  readonly canvas: OffscreenCanvas
}

/** Puts a file's pictures on a canvas, at the pace of the screen. */
self.onmessage = async ({ data: { mark, slotBytes, canvas } }: MessageEvent<Opening>) => {
  const file = await createExchangeFile(mark, slotBytes)
  const context = canvas.getContext('2d', { alpha: false })
  let picture = new ImageData(1, 1)
  let last = 0
  const pace = createSteadyPace()

  function show(): void {
    requestAnimationFrame(show)
    const step = pace(file.waiting(last))
    if (step === 0) return
    const number = last + step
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
