import { keepTidy } from '../page/tidy-up.ts'
import { createExchangeFile, strideOf, type ExchangeFile, type PictureSize } from './exchange-file.ts'

interface Opening {
  readonly mark: string
  readonly slotBytes: number
}

interface Input {
  readonly readable: ReadableStream<VideoFrame> | null
  /** Pictures of another size still come from the mode that the camera had before. */
  readonly expectedSize: PictureSize | null
}

/** One picture may fail. When so many in a row do, the others will, too. */
const MOST_FAILURES = 30

let file: Promise<ExchangeFile>
let reader: ReadableStreamDefaultReader<VideoFrame> | undefined
let pixels = new Uint8Array(0)

async function write(frame: VideoFrame): Promise<void> {
  const { width, height } = frame.visibleRect ?? { width: frame.displayWidth, height: frame.displayHeight }
  const stride = strideOf(width)
  if (pixels.length !== stride * height) pixels = new Uint8Array(stride * height)
  await frame.copyTo(pixels, { format: 'BGRA', layout: [{ offset: 0, stride }] })
  ;(await file).write(pixels, { width, height })
}

/** Leaves every picture of a track where native code reads it. */
async function follow({ readable, expectedSize }: Input): Promise<void> {
  const former = reader
  const own = (reader = readable?.getReader())
  await former?.cancel().catch(() => undefined)
  let failures = 0
  while (own && reader === own) {
    const { value: frame } = await own.read()
    if (!frame) return
    const { displayWidth, displayHeight } = frame
    const fits = !expectedSize || (displayWidth === expectedSize.width && displayHeight === expectedSize.height)
    try {
      if (fits && reader === own) await write(frame)
      failures = 0
    } catch (error) {
      if (++failures === MOST_FAILURES) throw error
    } finally {
      frame.close()
    }
  }
}

self.onmessage = ({ data }: MessageEvent<Opening | Input>) => {
  if ('mark' in data) {
    file = createExchangeFile(data.mark, data.slotBytes)
    file.then(() => self.postMessage(null)).catch(reportError)
  } else follow(data).catch(reportError)
}

keepTidy()
