import { keepTidy } from '../page/tidy-up.ts'
import { createExchangeFile, type ExchangeFile } from './exchange-file.ts'
import type { TextureNotice } from './frame-messages.ts'

/** Makes video frames of the pictures that native code left in a file. */
let file: ExchangeFile

self.onmessage = async ({ data }: MessageEvent<TextureNotice | { readonly mark: string; readonly slotBytes: number }>) => {
  if ('mark' in data) {
    file = await createExchangeFile(data.mark, data.slotBytes)
    self.postMessage(null)
    return
  }
  const { number, width, height, timestamp, visibleRect } = data
  const pixels = new Uint8Array(width * height * 4)
  file.read(number, pixels)
  const frame = new VideoFrame(pixels, {
    format: 'BGRX',
    codedWidth: width,
    codedHeight: height,
    timestamp,
    ...(visibleRect && { visibleRect }),
    transfer: [pixels.buffer],
  } as VideoFrameBufferInit)
  self.postMessage({ number, frame }, { transfer: [frame] })
}

keepTidy()
