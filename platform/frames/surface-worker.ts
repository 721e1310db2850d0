import { createExchangeFile } from './exchange-file.ts'
import { createSteadyPace } from './steady-pace.ts'

interface Opening {
  readonly mark: string
  readonly slotBytes: number
  readonly canvas: OffscreenCanvas
}

/**
 * After so many beats of the screen without a new picture nothing seems to move. Each beat wakes half of the browser, a look at
 * the file only this thread.
 */
const QUIET_BEATS = 30
const LOOK_MS = 8

/** Puts a file's pictures on a canvas, at the pace of the screen. */
self.onmessage = async ({ data: { mark, slotBytes, canvas } }: MessageEvent<Opening>) => {
  const file = await createExchangeFile(mark, slotBytes)
  const context = canvas.getContext('2d', { alpha: false })
  let picture = new ImageData(1, 1)
  let last = 0
  const pace = createSteadyPace()

  let quiet = 0

  function show(): void {
    const step = pace(file.waiting(last))
    quiet = step === 0 ? quiet + 1 : 0
    if (quiet > QUIET_BEATS) setTimeout(show, LOOK_MS)
    else requestAnimationFrame(show)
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
