import { keepTidy } from '../page/tidy-up.ts'
import { createExchangeFile, type ExchangeFile } from './exchange-file.ts'
import type { TextureNotice } from './frame-messages.ts'

/** Makes video frames of the pictures that native code left in a file. */
let file: ExchangeFile
/** One for all pictures of a size: each frame copies it into memory that the browser uses again. */
let pixels = new Uint8Array(0)

self.onmessage = async ({ data }: MessageEvent<TextureNotice | { readonly mark: string; readonly slotBytes: number }>) => {
  if ('mark' in data) {
    file = await createExchangeFile(data.mark, data.slotBytes)
    self.postMessage(null)
    return
  }
  const { number, width, height, timestamp, visibleRect } = data
  if (pixels.length !== width * height * 4) pixels = new Uint8Array(width * height * 4)
  file.read(number, pixels)
  const frame = new VideoFrame(pixels, {
    format: 'BGRX',
    codedWidth: width,
    codedHeight: height,
    timestamp,
    ...(visibleRect && { visibleRect }),
  })
  self.postMessage({ number, frame }, { transfer: [frame] })
}

keepTidy()
