import { keepTidy } from '../page/tidy-up.ts'
import { createExchangeFile } from './exchange-file.ts'
import { createSteadyPace } from './steady-pace.ts'

interface Opening {
  readonly mark: string
  readonly slotBytes: number
  readonly canvas: OffscreenCanvas
}

/**
 * After so many beats of the screen without a new picture nothing seems to move, and each beat wakes half of the browser. Whoever
 * paints tells of the next picture; a look now and then finds it when that word is held up.
 */
const QUIET_BEATS = 30
const LOOK_MS = 50
/** So long it looks with every beat once it was told that a picture may come. */
const AWAITING_BEATS = 60

let wake = () => {}

/** Puts a file's pictures on a canvas, at the pace of the screen. */
async function begin({ mark, slotBytes, canvas }: Opening): Promise<void> {
  const file = await createExchangeFile(mark, slotBytes)
  const context = canvas.getContext('2d', { alpha: false })
  let picture = new ImageData(1, 1)
  let last = 0
  const pace = createSteadyPace()

  let quiet = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  function show(): void {
    timer = undefined
    const step = pace(file.waiting(last))
    quiet = step === 0 ? quiet + 1 : 0
    if (quiet > QUIET_BEATS) timer = setTimeout(show, LOOK_MS)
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
  wake = () => {
    quiet = QUIET_BEATS - AWAITING_BEATS
    if (timer === undefined) return
    clearTimeout(timer)
    show()
  }
  show()
  self.postMessage(null)
}

/** Null: there is a new picture after a rest, or there may be one soon. */
self.onmessage = ({ data }: MessageEvent<Opening | null>) => {
  if (data) void begin(data)
  else wake()
}

keepTidy()
