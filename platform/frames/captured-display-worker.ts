import { keepTidy } from '../page/tidy-up.ts'
import { createExchangeFile } from './exchange-file.ts'

interface Opening {
  readonly mark: string
  readonly slotBytes: number
  readonly writable: WritableStream<VideoFrame>
}

const LOOK_EVERY_MS = 5
/** Whoever begins to watch a display on which nothing moves has to see something, too. */
const REPEAT_AFTER_MS = 200

let writer: WritableStreamDefaultWriter<VideoFrame> | undefined

/** Makes a video track of the pictures that native code leaves in a file. */
async function begin({ mark, slotBytes, writable }: Opening): Promise<void> {
  const file = await createExchangeFile(mark, slotBytes)
  const own = (writer = writable.getWriter())
  /** One for all pictures of a size: each frame copies it into memory that the browser uses again. */
  let pixels = new Uint8Array(0)
  let last = 0
  let shownAt = 0
  let shown: VideoFrame | undefined

  function nextFrame(timestamp: number): VideoFrame | undefined {
    const waiting = file.waiting(last)
    if (waiting <= 0)
      return shown && timestamp - shownAt >= REPEAT_AFTER_MS * 1000 ? new VideoFrame(shown, { timestamp }) : undefined
    const number = last + waiting
    const { width, height } = file.sizeOf(number)
    if (pixels.length !== width * height * 4) pixels = new Uint8Array(width * height * 4)
    if (!file.read(number, pixels)) return undefined
    last = number
    file.taken(number)
    shown?.close()
    shown = new VideoFrame(pixels, {
      format: 'RGBX',
      codedWidth: width,
      codedHeight: height,
      timestamp,
    })
    return shown.clone()
  }

  async function look(): Promise<void> {
    if (writer !== own) return shown?.close()
    const timestamp = Math.round(performance.now() * 1000)
    const frame = nextFrame(timestamp)
    if (frame) {
      shownAt = timestamp
      await own.write(frame)
    }
    setTimeout(() => void look().catch(() => undefined), LOOK_EVERY_MS)
  }
  void look().catch(() => undefined)
  self.postMessage(null)
}

/** Null: the display is gone. */
self.onmessage = ({ data }: MessageEvent<Opening | null>) => {
  // By itself a broken promise stays in here, and the page would wait for ever.
  if (data) return void begin(data).catch(reportError)
  const ended = writer
  writer = undefined
  void ended?.close().finally(() => self.close())
}

keepTidy()
