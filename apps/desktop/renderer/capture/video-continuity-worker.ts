import { errorMessage } from '#contracts/core/coded-error.ts'
import type { ContinuityInput, ContinuityOrder, ContinuityReport } from './capture-video-continuity.ts'
import { isUsbVideoSignalBars, USB_SIGNAL_SAMPLE } from './usb-video-signal.ts'

const { width, height } = USB_SIGNAL_SAMPLE
const canvas = new OffscreenCanvas(width, height)
const context = canvas.getContext('2d', { willReadFrequently: true, alpha: false })
if (context) context.imageSmoothingEnabled = false

let writer: WritableStreamDefaultWriter<VideoFrame> | undefined
let reader: ReadableStreamDefaultReader<VideoFrame> | undefined
let current = 0
let told: boolean | undefined

const send = (report: ContinuityReport) => self.postMessage(report)

function tell(generation: number, lost: boolean): void {
  if (generation !== current || lost === told) return
  told = lost
  send({ type: 'input-signal', generation, lost })
}

function showsBars(frame: VideoFrame): boolean {
  context?.drawImage(frame, 0, 0, width, height)
  return context !== null && isUsbVideoSignalBars(context.getImageData(0, 0, width, height).data)
}

/** Lets real pictures through, and holds back the bars that the card makes itself. */
async function pass({ generation, readable, expectedSize }: ContinuityInput): Promise<void> {
  if (!readable) return tell(generation, true)
  const own = (reader = readable.getReader())
  try {
    while (generation === current) {
      const { value: frame } = await own.read()
      if (!frame) break
      try {
        const { displayWidth, displayHeight } = frame
        if (generation !== current) break
        if (expectedSize && (displayWidth !== expectedSize.width || displayHeight !== expectedSize.height)) continue
        if (showsBars(frame)) tell(generation, true)
        else {
          await writer?.write(frame.clone())
          tell(generation, false)
        }
      } finally {
        frame.close()
      }
    }
  } catch (error) {
    if (generation === current) send({ type: 'input-error', generation, message: errorMessage(error) })
  }
  tell(generation, true)
}

self.onmessage = ({ data }: MessageEvent<ContinuityOrder>) => {
  if (data.type === 'start') {
    writer = data.writable.getWriter()
    return
  }
  current = data.generation
  told = undefined
  reader?.cancel().catch(() => undefined)
  reader = undefined
  void pass(data)
}
